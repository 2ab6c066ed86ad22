import { expect, it } from 'vitest'
import { joined } from './absent.ts'

it('takes the answers of all parts, but no second one to the same question', () => {
  const groups: Partial<Record<string, number>> = { allMyGroups: 1 }
  const media = { fetchLinkPreview: 2 }
  expect(joined([groups, undefined, media])).toEqual({ ...groups, ...media })
  expect(() => joined([groups, media, groups])).toThrow('allMyGroups')
})

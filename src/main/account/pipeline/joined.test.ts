import { expect, it } from 'vitest'
import { joined } from './joined.ts'

it('takes the answers of all parts, but no second one to the same question', () => {
  const groups = { allMyGroups: 1 }
  const media = { fetchLinkPreview: 2 }
  expect(joined(groups, media)).toEqual({ ...groups, ...media })
  expect(() => joined(groups, media, groups)).toThrow('allMyGroups')
})

/*
 * Checks that parts are joined into one object, that a name given twice is refused, and that
 * leaving it out of one part makes room for the other's.
 */
import { expect, it } from 'vitest'
import { joined, without } from './joined.ts'

const groups = { allMyGroups: 'groups' }
const media = { fetchLinkPreview: 'media' }

it('takes what all parts give, but no name twice', () => {
  expect(joined(groups, media)).toEqual({ ...groups, ...media })

  // @ts-expect-error: the compiler refuses it too
  expect(() => joined(groups, media, { allMyGroups: 'media' })).toThrow('allMyGroups')
  // Typed as a bare object, the part shows the compiler no names, so only the check at run time
  // can find the double.
  const hidden: object = groups
  expect(() => joined(groups, media, hidden)).toThrow('allMyGroups')
})

it('lets one part replace what another one gives, where that is said', () => {
  const both = { ...groups, ...media }
  expect(joined({ allMyGroups: 'own' }, without(both, 'allMyGroups'))).toEqual({
    allMyGroups: 'own',
    fetchLinkPreview: 'media',
  })
})

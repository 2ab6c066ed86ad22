/*
 * Pins exact palette indexes, so a change to the hash or the palette's length that moves these
 * groups' colours fails here.
 */
import { expect, it } from 'vitest'
import { groupAvatarColorIndex } from './group-avatar.ts'

// An empty id leaves the hash at its start value: 2166136261 % 6 is 1.
it.each([
  ['no id', '', 1],
  ['letters', 'abc', 5],
  ['a group id', '0'.repeat(32), 3],
  ['a unit above 127 enters whole', '\u00e9', 4],
  ['so does a Chinese character', '\u7fa4', 5],
])('gives a group the same colour everywhere: %s', (_, id, index) => {
  expect(groupAvatarColorIndex(id)).toBe(index)
})

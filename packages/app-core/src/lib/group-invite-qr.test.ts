/*
 * Checks that a positive whole count goes in before the first "#", and that the link otherwise
 * stays as it was.
 */
import { expect, it } from 'vitest'
import { groupInviteQrValue } from './group-invite-qr.ts'

it.each([
  ['quorl://group/1#a#b', 3, 'quorl://group/1?count=3#a#b'],
  ['quorl://group/1#a', 0, 'quorl://group/1#a'],
  ['quorl://group/1#a', 1.5, 'quorl://group/1#a'],
  ['quorl://group/1', 3, 'quorl://group/1'],
])('puts into %s the count %d', (link, count, value) => {
  expect(groupInviteQrValue(link, count)).toBe(value)
})

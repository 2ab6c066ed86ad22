/*
 * Checks the mute rules at their exact limits, with a server clock that stands still at NOW so
 * that each result can be worked out by hand.
 */
import { expect, it } from 'vitest'
import { PERMANENT_UNTIL } from '../membership.ts'
import { createGroupMuteRules } from './mute-rules.ts'

const NOW = 1_000_000
const CENTURY = 100 * 365 * 86_400_000
const rules = createGroupMuteRules({ serverTimeNow: () => NOW })

// Being the owner lifts only the mute of the whole group, not a personal one. An end equal to NOW
// is already over.
it.each([
  ['nobody is muted', false, 0, 0, true],
  ['a member in a muted group', false, NOW + 1, 0, false],
  ['the owner of a muted group', true, NOW + 1, 0, true],
  ['an owner who is muted', true, 0, NOW + 1, false],
  ['a mute that ends now', false, NOW, NOW, true],
])('lets speak: %s', (_, isOwner, muteAllUntil, myMuteUntil, may) => {
  expect(rules.canSpeak({ isOwner, muteAllUntil, myMuteUntil })).toBe(may)
})

it('takes what lasts beyond a century for endless', () => {
  const ends = [0, NOW + CENTURY, NOW + CENTURY + 1, PERMANENT_UNTIL]
  expect(ends.map((end) => rules.isPermanent(end))).toEqual([false, false, true, true])
  expect(rules.untilFromDuration(5)).toBe(NOW + 5)
  // Two endless mutes set a millisecond apart must differ in their end, since members recognise a
  // mute by it.
  const endless = [NOW, NOW + 1].map((now) => rules.untilFromDuration(0, now))
  expect([endless.every((end) => rules.isPermanent(end)), new Set(endless).size]).toEqual([true, 2])
})

/*
 * Checks that the devices of one account agree on which of them answered a meeting first, and that
 * the record outlives a restart. Each case builds a device with a fixed clock and a Map for a
 * disk; a second device on the same Map plays the restarted one.
 */
import { expect, it } from 'vitest'
import { ALICE, BOB } from '../message/testing/account.ts'
import { createMeetingAnswers } from './meeting-answers.ts'

const [A, B] = ['a', 'b'].map((digit) => digit.repeat(32))

function deviceA(disk = new Map<string, unknown>(), now = 10_000) {
  const answers = createMeetingAnswers({ serverTimeNow: () => now })
  answers.bindMeetingAnswers(ALICE, A)
  const store = {
    get: async (key: string) => disk.get(key),
    set: async (key: string, rows: unknown) => void disk.set(key, rows),
  }
  return { ...answers, disk, restore: () => answers.restoreMeetingAnswers(store) }
}

// With the clock at 10,000 an answer may date from -50,000 to 15,000, so -50,001 and 15,001 each
// miss by one millisecond.
it.each([
  ['the earlier answer', [10_000, A], [9000, B], B],
  ['at the same time the smaller id', [10_000, B], [10_000, A], A],
  ['none that is late', [10_000, B], [-50_001, A], B],
  ['none of the future', [10_000, B], [15_001, A], B],
  ['none of a stranger', [10_000, B], [9000, 'stranger'], B],
] as const)('lets %s count, in whatever order they come', (_, one, other, winner) => {
  for (const order of [
    [one, other],
    [other, one],
  ]) {
    const { rememberMeetingAnswer, answeredOnOtherDevice, meetingAnswer } = deviceA()
    for (const [ts, deviceId] of order) rememberMeetingAnswer({ meetingId: 'm', ts, deviceId })
    expect(meetingAnswer('m', 0)?.deviceId).toBe(winner)
    expect(answeredOnOtherDevice('m', 0)).toBe(winner !== A)
    expect(meetingAnswer('m', 10_001)).toBeNull()
  }
})

it('knows after a restart who has answered, and believes only the device itself', async () => {
  const before = deviceA()
  await before.restore()
  const answer = { meetingId: 'm', ts: 9000, deviceId: B }
  // Refused because the sender is another account; the next one because device A speaks for device
  // B.
  before.rememberAuthenticatedMeetingAnswer(answer, BOB, B)
  before.rememberAuthenticatedMeetingAnswer(answer, ALICE, A)
  expect(before.meetingAnswer('m', 0)).toBeNull()
  before.rememberAuthenticatedMeetingAnswer(answer, ALICE, B)
  // Writing runs in the background, so the rows must be awaited before a second device reads the
  // Map.
  await before.flushMeetingAnswers()

  const after = deviceA(before.disk)
  await after.restore()
  expect(after.meetingAnswer('m', 0)).toEqual(answer)
  // Binding another account empties the memory.
  after.bindMeetingAnswers(BOB, A)
  expect(after.meetingAnswer('m', 0)).toBeNull()
})

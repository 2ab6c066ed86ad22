/*
 * Checks a meeting that has begun, one that lasted a second less than an hour, and one of more
 * than ten hours.
 */
import { expect, it } from 'vitest'
import { meetingSummary } from './meeting-summary.ts'

const meeting = { hostDid: 'did:vq:ab', participants: 3 }

it.each([
  [{ ...meeting, kind: 'started' }, 'Ada 发起了群会议'],
  [{ ...meeting, kind: 'ended', durationSec: 3599 }, '59:59 · 3 人参与'],
  [{ ...meeting, kind: 'ended', durationSec: 36_065 }, '群会议已结束 · Ada 发起 · 时长 10:01:05'],
])('sums up a meeting: %j', (record, summary) => {
  expect(meetingSummary(record, () => 'Ada')).toContain(summary)
})

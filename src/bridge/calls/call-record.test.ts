/*
 * Checks the line that sums up a finished call, and whether it is an alert, once for the caller
 * and once for the called.
 */
import { expect, it } from 'vitest'
import { callRecordSummary, projectCallRecord } from './index.ts'

const MINUTE = 60_000

// Seconds are rounded: 65,499 ms gives 01:05, and 5,999,500 ms gives 6,000 seconds, hence 100:00.
// `constructor` stands for results that are not known.
it.each([
  ['answered', 'audio', 65_499, '语音通话 · 通话时长 01:05', '语音通话 · 通话时长 01:05'],
  ['answered', 'audio', 99.5 * MINUTE + 29_500, '语音通话 · 通话时长 100:00', undefined],
  ['answered', 'video', undefined, '视频通话 · 通话时长 00:00', undefined],
  ['answered', 'audio', Number.NaN, '语音通话 · 通话时长 00:00', undefined],
  ['missed', 'video', 0, '视频通话 · 无人接听', '视频通话 · 未接来电!'],
  ['rejected', 'audio', 0, '语音通话 · 对方已拒绝!', '语音通话 · 已拒接!'],
  ['failed', 'audio', 0, '语音通话 · 呼叫失败', '语音通话 · 未接通'],
  ['transferred', 'audio', 0, '语音通话 · 未接通', undefined],
  ['constructor', 'audio', 0, '语音通话 · 未接通', undefined],
] as const)(
  'words a call that was %s, to both sides',
  (result, mediaType, durationMs, own, theirs) => {
    const [outgoing, incoming] = [true, false].map((fromMe) => {
      const record = { result, mediaType, durationMs, fromMe }
      return `${callRecordSummary(record)}${projectCallRecord(record).alert ? '!' : ''}`
    })
    // Where the last column is undefined, both sides must read the same.
    expect([outgoing, incoming]).toEqual([own, theirs ?? own])
  },
)

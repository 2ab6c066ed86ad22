/*
 * Checks which rows count as unread and which watermark makes a conversation unread again. The
 * table uses a watermark of 100 throughout, so a row at 101 counts while one at exactly 100 has
 * been read.
 */
import { expect, it } from 'vitest'
import type { ChatMessage } from './message.ts'
import { unreadCountOf, watermarkForMarkUnread } from './unread.ts'

const at = (ts: number, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: `${ts}`,
  fromMe: false,
  text: 'hi',
  ts,
  ...more,
})

it.each([
  ['a message', at(101), 1],
  ['one that was read', at(100), 0],
  ['an own one', at(200, { fromMe: true }), 0],
  ['a notice', at(200, { system: true }), 0],
  ['a placeholder', at(200, { undecryptable: true }), 1],
  ['a meeting', at(200, { meeting: {} }), 1],
  ['a missed call', at(200, { call: { result: 'missed' } }), 1],
  ['a missed call that was dealt with', at(200, { call: { result: 'missed', handled: true } }), 0],
  ['a call that another device took', at(200, { call: { result: 'answered_elsewhere' } }), 0],
])('counts %s', (_, row, count) => {
  expect(unreadCountOf([row], 100)).toBe(count)
})

it('marks the newest messages as unread, and nothing where there is none', () => {
  const own = at(900, { fromMe: true })
  const rows = [at(400), at(500), at(500), own]
  // The own row at 900 is filtered out first, which leaves 500 as the latest and 500 - 1 = 499 as
  // the watermark. Both rows at 500 lie above it, the one at 400 below.
  expect(watermarkForMarkUnread(rows)).toBe(499)
  expect(unreadCountOf(rows, 499)).toBe(2)
  expect(watermarkForMarkUnread([own])).toBeUndefined()
})

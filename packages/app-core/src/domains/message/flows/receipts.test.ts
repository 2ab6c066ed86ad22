/*
 * Checks which own texts in a group turn to read when a receipt up to number 8 of one device
 * arrives. Each case fills a fresh state, applies the same mark and looks at the first row. The
 * own rows have number 7, below the mark, so the outcome hangs on device, status, shared anchor or
 * reference.
 */
import { describe, expect, it } from 'vitest'
import {
  type ChatMessage,
  type Conversation,
  MessageState,
  privacyReadReference,
} from '../timeline/index.ts'
import { createReceiptApplication } from './receipts.ts'

const KEY = 'ab'.repeat(32)
/**
 * Bears the very number of the mark. No own row has number 8, so isOfOthers drops the mark and
 * nothing is applied.
 */
const FORGED = { l: 1, c: 0, dev: KEY, seq: 8 }

describe('in a group', () => {
  const own = (id: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
    id,
    fromMe: true,
    text: 'hi',
    ts: 1,
    status: 'sent',
    sentSeq: 7,
    sentDev: KEY,
    ...more,
  })
  const reference = privacyReadReference(own(`${KEY}:7`)) ?? ''

  // Rows 7 and 7~0 share one anchor, so without references neither is confirmed. Half a key is
  // completed from the row id.
  it.each<[string, Conversation['kind'], ChatMessage[], string[] | undefined, string]>([
    ['a text of another device', 'group', [own('d0:7', { sentDev: 'd0' })], undefined, 'sent'],
    [
      'a text that knows no device',
      'group',
      [own('m1', { sentDev: undefined })],
      undefined,
      'sent',
    ],
    ['a failed text', 'group', [own('m1', { status: 'failed' })], undefined, 'failed'],
    [
      "a text before another member's, who claims its device",
      'group',
      [own(`${KEY}:7`), { id: `${KEY}:8`, fromMe: false, text: '', ts: 1, order: FORGED }],
      undefined,
      'sent',
    ],
    ['an anonymous text', 'privacy', [own(`${KEY}:7`)], undefined, 'read'],
    ['half a key', 'privacy', [own(`${KEY}:7`, { sentDev: KEY.slice(32) })], undefined, 'read'],
    ['one of two texts', 'privacy', [own(`${KEY}:7`), own(`${KEY}:7~0`)], undefined, 'sent'],
    [
      'the text that was read',
      'privacy',
      [own(`${KEY}:7`), own(`${KEY}:7~0`)],
      [reference],
      'read',
    ],
    ['another text', 'privacy', [own(`${KEY}:7`, { text: 'yes' })], [reference], 'sent'],
  ])('%s', (_, kind, messages, references, status) => {
    const state = new MessageState({ serverTimeNow: Date.now })
    state.conversations = [{ id: 'c1', did: '', groupId: 'g', kind, messages, unread: 0 }]
    const ports = { writeMessage() {}, changeStoredRows() {}, noteReceiptState() {} }
    // The rows hold the key in lower case, so a match needs both sides lowered.
    const marks = [{ deviceHex: KEY.toUpperCase(), seq: 8 }]
    createReceiptApplication(state, ports).markGroupSentRead('g', marks, references)
    expect(state.snapshot()[0].messages[0].status).toBe(status)
  })
})

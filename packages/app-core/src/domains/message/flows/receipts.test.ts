import { describe, expect, it, vi } from 'vitest'
import { BOB } from '../testing/account.ts'
import { chat } from '../testing/chat.ts'
import { OWN_DEVICE } from '../testing/messenger.ts'
import {
  type ChatMessage,
  type Conversation,
  MessageState,
  privacyReadReference,
} from '../timeline/index.ts'
import { createReceiptApplication } from './receipts.ts'

const KEY = 'ab'.repeat(32)

describe('a receipt', () => {
  it('confirms all texts up to its number but those that were refused', async () => {
    const { sent, markSentDelivered, markSentRead, lines, leave, installation } = await chat()
    for (const seq of [4, 5, 6, 7]) await sent(seq)
    const statuses = () => lines().map(([, , status]) => status)

    markSentDelivered(BOB, [{ deviceHex: OWN_DEVICE, seq: 6 }], { [OWN_DEVICE]: [[5, 5]] })
    expect(statuses()).toEqual(['delivered', 'sent', 'delivered', 'sent'])
    markSentRead(BOB, [{ deviceHex: OWN_DEVICE, seq: 4 }])
    markSentDelivered(BOB, [{ deviceHex: OWN_DEVICE, seq: 6 }])
    const after = ['read', 'delivered', 'delivered', 'sent']
    expect(statuses()).toEqual(after)
    await leave()
    expect((await chat(installation)).lines().map(([, , status]) => status)).toEqual(after)
  })

  it('that is faster than the acknowledgement holds', async () => {
    const { sendMessage, markSentRead, markSendFailed, attempts, lines, rows, convId } =
      await chat()
    sendMessage(convId, 'hello')
    const [row] = rows(convId)
    await attempts[0].options.rememberSeq?.(7)
    markSentRead(BOB, [{ deviceHex: OWN_DEVICE, seq: 7 }])
    markSendFailed(convId, row.id, 'ERR_TIMEOUT')
    expect(lines()).toEqual([[row.id, 'hello', 'read']])
    attempts[0].ack(7)
    await vi.waitFor(() => expect(lines()).toEqual([[`${OWN_DEVICE}:7`, 'hello', 'read']]))
  })

  it('for a later text does not confirm one that is being sent again', async () => {
    const { sendMessage, markSentRead, attempts, lines, rows, convId, sent, resend } = await chat()
    sendMessage(convId, 'hello')
    const [{ id }] = rows(convId)
    await attempts[0].options.rememberSeq?.(7)
    attempts[0].fail(new Error('ERR_CALL_NOT_ALLOWED'))
    await vi.waitUntil(() => lines()[0][2] === 'failed')
    await sent(8)

    void resend(convId, id)
    markSentRead(BOB, [{ deviceHex: OWN_DEVICE, seq: 8 }])
    expect(lines().map(([, , status]) => status)).toEqual(['sending', 'read'])
  })
})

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
    const marks = [{ deviceHex: KEY.toUpperCase(), seq: 8 }]
    createReceiptApplication(state, ports).markGroupSentRead('g', marks, references)
    expect(state.snapshot()[0].messages[0].status).toBe(status)
  })
})

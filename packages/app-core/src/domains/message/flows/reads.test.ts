import { describe, expect, it, vi } from 'vitest'
import { DEFAULT_PRIVACY_PREFS } from '../../../gateways/index.ts'
import { BOB } from '../testing/account.ts'
import { BOBS_DEVICE, chat, fromBob } from '../testing/chat.ts'
import { type ChatMessage, MessageState } from '../timeline/index.ts'
import { createMessageReads, type ReadPorts } from './reads.ts'

const SECOND_DEVICE = 'b1'.repeat(16)

/** Three messages that wait for Alice, and what Bob hears of her. */
async function unread() {
  const here = await chat()
  const readSender = vi.fn()
  here.far.read = readSender
  for (const seq of [1, 2, 3]) here.appendIncomingMessage(BOB, fromBob(seq))
  return {
    ...here,
    readSender,
    told: () => readSender.mock.calls.splice(0).map(([, marks]) => marks),
  }
}

describe('a conversation', () => {
  it('that is opened is read, and each device of the peer hears of it once', async () => {
    const { setActiveConversation, appendIncomingMessage, convId, conversation, told } =
      await unread()
    setActiveConversation(convId)
    setActiveConversation(convId)
    expect(conversation()).toMatchObject({ unread: 0, lastReadTs: 1003 })
    expect(told()).toEqual([[{ deviceHex: BOBS_DEVICE, seq: 3 }]])
    const order = { l: 2000, c: 0, dev: SECOND_DEVICE, seq: 1 }
    appendIncomingMessage(BOB, { id: `${SECOND_DEVICE}:1`, text: 'hi', ts: 2000, order })
    expect(told()).toEqual([[{ deviceHex: SECOND_DEVICE, seq: 1 }]])
  })

  it('can be read in silence, and be marked as unread again', async () => {
    const { markRead, markUnread, convId, conversation, told, app } = await unread()
    markRead(convId, { sendReceipt: false })
    expect(conversation()).toMatchObject({ unread: 0 })
    expect(markUnread(convId)).toBe(true)
    expect(conversation()).toMatchObject({ unread: 1, lastReadTs: 1002 })
    app.privacy = { ...DEFAULT_PRIVACY_PREFS, hideReadReceipt: true }
    markRead(convId)
    expect([conversation()?.unread, told()]).toEqual([0, []])
  })

  it('that is read while nobody can be told is confirmed later, as far as it was read', async () => {
    const { markRead, appendIncomingMessage, sendHeldReadReceipts, convId, far, ...here } =
      await unread()
    far.read = null
    markRead(convId)
    appendIncomingMessage(BOB, fromBob(4))
    sendHeldReadReceipts()
    far.read = here.readSender
    sendHeldReadReceipts()
    sendHeldReadReceipts()
    expect(here.told()).toEqual([[{ deviceHex: BOBS_DEVICE, seq: 3 }]])
  })

  it('that is not there leaves none that is looked at', async () => {
    const { setActiveConversation, appendIncomingMessage, convId, conversation, state } =
      await unread()
    setActiveConversation(convId)
    setActiveConversation('gone')
    expect(state.activeConversationId).toBeNull()
    appendIncomingMessage(BOB, fromBob(4))
    expect(conversation()?.unread).toBe(1)
  })
})

function readsOf(ports: Partial<ReadPorts>) {
  const unused = () => {
    throw new Error('not expected')
  }
  return createMessageReads(new MessageState({ serverTimeNow: Date.now }), {
    accountDid: () => 'did:vq:a',
    blockListReady: () => true,
    isBlocked: () => false,
    isContact: () => false,
    privacy: () => DEFAULT_PRIVACY_PREFS,
    readSender: unused,
    groupReadSender: unused,
    privacyReadSender: unused,
    pullConversation: unused,
    advanceReadWatermark: unused,
    ...ports,
  })
}

const only = (whoCanMsg: 'contacts' | 'allowlist') => () => ({
  ...DEFAULT_PRIVACY_PREFS,
  whoCanMsg,
  msgAllowlist: [BOB.replace('vq', 'vorlink').toUpperCase()],
})

it.each<[string, Partial<ReadPorts>, boolean]>([
  ['anybody', {}, true],
  ['before the block list is there', { blockListReady: () => false }, false],
  ['who is blocked', { isBlocked: () => true }, false],
  ['a stranger, of contacts', { privacy: only('contacts') }, false],
  ['a contact', { privacy: only('contacts'), isContact: () => true }, true],
  ['who is on the list', { privacy: only('allowlist') }, true],
])('decides whose messages come in: %s', (_, ports, allowed) => {
  expect(readsOf(ports).allowsIncomingMsg(BOB)).toBe(allowed)
})

it('tells an anonymous group again what could not be told', async () => {
  const key = 'ab'.repeat(32)
  const row = (seq: number): ChatMessage => ({
    id: `${key}:${seq}`,
    fromMe: false,
    text: 'hi',
    ts: seq,
    senderSignPub: key,
    order: { l: seq, c: 0, dev: key.slice(32), seq },
  })
  const send = vi.fn(async () => {})
  const { fireReadReceipt } = readsOf({ privacyReadSender: () => send })
  const group = { id: 'c1', kind: 'privacy', did: '', groupId: 'g', unread: 0 } as const
  const read = async (...seqs: number[]) => {
    fireReadReceipt({ ...group, messages: seqs.map(row) })
    await Promise.resolve()
    return send.mock.calls.splice(0).map((call: unknown[]) => [call[1], (call[2] as []).length])
  }
  send.mockRejectedValueOnce(new Error('offline'))
  expect(await read(1, 2)).toEqual([[[{ signPubHex: key, seq: 2 }], 2]])
  expect(await read(1, 2)).toEqual([[[{ signPubHex: key, seq: 2 }], 2]])
  expect(await read(1, 2)).toEqual([])
  expect(await read(1, 2, 3)).toEqual([[[{ signPubHex: key, seq: 3 }], 1]])
})

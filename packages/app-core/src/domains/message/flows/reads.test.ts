/*
 * Checks who may write to the account and which read receipts go out, with fake ports around a
 * fresh message state. The receipt tests hand conversations over directly and compare what reaches
 * the sender. What was already told is kept inside the reads object, so a test calls one object
 * several times and each result depends on the calls before it. A failed send must settle before
 * the next step, or its marks still count as told.
 */
import { expect, it, vi } from 'vitest'
import { DEFAULT_PRIVACY_PREFS } from '../../../gateways/index.ts'
import { BOB } from '../testing/account.ts'
import { type ChatMessage, MessageState } from '../timeline/index.ts'
import { createMessageReads, type ReadPorts, type ReadReceiptSender } from './reads.ts'

/**
 * The senders, the pull and the watermark throw unless a test passes its own, so a receipt through
 * the wrong kind of sender fails. The given ports come last and win over the defaults.
 */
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

/**
 * The entry is BOB in upper case with 'vorlink' for 'vq', so it matches only through didKey. It is
 * there for 'contacts' too, where it must not let a stranger in.
 */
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

it('tells a group what could not be told as soon as there is a connection again', async () => {
  const row = { id: 'd1:5', fromMe: false, text: 'hi', ts: 5, senderDid: BOB }
  const read = { ...row, order: { l: 5, c: 0, dev: 'd1', seq: 5 } }
  const send = vi.fn(async () => {})
  const { fireReadReceipt, sendHeldReadReceipts } = readsOf({ groupReadSender: () => send })
  send.mockRejectedValueOnce(new Error('offline'))
  fireReadReceipt({ id: 'c1', kind: 'group', did: '', groupId: 'g', unread: 0, messages: [read] })
  // Lets the rejection reach followGroup, which forgets the told marks and holds the conversation.
  // Without this turn nothing would be held yet.
  await Promise.resolve()
  sendHeldReadReceipts()
  // The call before took the conversation out of the held ones, so no third send follows.
  sendHeldReadReceipts()
  expect(send.mock.calls).toEqual(Array(2).fill(['g', [{ deviceHex: 'd1', seq: 5 }]]))
})

it('tells once of a message that is sent again after later ones, under its old number', () => {
  const row = (seq: number, ts = seq): ChatMessage => ({
    id: `d1:${seq}`,
    fromMe: false,
    text: 'hi',
    ts,
    senderDid: BOB,
    order: { l: ts, c: 0, dev: 'd1', seq },
  })
  const send = vi.fn(async () => {})
  const { fireReadReceipt } = readsOf({ groupReadSender: () => send })
  const group = {
    id: 'c1',
    kind: 'group',
    did: '',
    groupId: 'g',
    unread: 0,
    hasMore: true,
  } as const
  const read = (...messages: ChatMessage[]) => fireReadReceipt({ ...group, messages })
  read(row(5), row(6))
  // Row 3 was not known, but it lies above what the conversation held then, so it gets no mark.
  read(row(3), row(5), row(6)) // an older page
  // Number 4 is below the told 6, but with ts 7 it comes after the known rows, so the mark is 4.
  read(row(3), row(5), row(6), row(4, 7))
  read(row(3), row(5), row(6), row(4, 7))
  const marks = [6, 4].map((seq) => ['g', [{ deviceHex: 'd1', seq }]])
  expect(send.mock.calls).toEqual(marks)
})

it('tells once of a message that was overtaken, and of one that opened late', () => {
  const row = (seq: number, undecryptable?: true): ChatMessage => ({
    id: `d1:${seq}`,
    fromMe: false,
    text: 'hi',
    ts: seq,
    order: { l: seq, c: 0, dev: 'd1', seq },
    undecryptable,
  })
  const send = vi.fn<ReadReceiptSender>()
  const { fireReadReceipt } = readsOf({ readSender: () => send })
  const chat = { id: 'c1', kind: 'direct', did: BOB, unread: 0 } as const
  const read = (...messages: ChatMessage[]) => {
    fireReadReceipt({ ...chat, messages })
    return send.mock.calls.splice(0).flatMap(([, marks]) => marks.map(({ seq }) => seq))
  }
  expect(read(row(8))).toEqual([8])
  expect(read(row(5), row(8))).toEqual([5])
  // Row 6 is filtered out before the marks are made and is not remembered as known, so the next
  // call can tell of it once it opens.
  expect(read(row(5), row(6, true), row(7), row(8))).toEqual([7])
  expect(read(row(5), row(6), row(7), row(8))).toEqual([6])
  expect(read(row(5), row(6), row(7), row(8))).toEqual([])
})

it('tells again of a message that comes again, unless an earlier number is not read yet', () => {
  const row = (seq: number, ts: number): ChatMessage => ({
    id: `d1:${seq}`,
    fromMe: false,
    text: 'hi',
    ts,
    order: { l: ts, c: 0, dev: 'd1', seq },
  })
  const send = vi.fn()
  const { sendReadReceipt } = readsOf({ readSender: () => send })
  const chat = { id: 'c1', kind: 'direct', did: BOB, unread: 1, lastReadTs: 7 } as const
  const comeAgain = (...messages: ChatMessage[]) =>
    sendReadReceipt({ ...chat, messages }, row(7, 7))
  // Row 6 has ts 8, past the lastReadTs of 7, so it is unread. A receipt for 7 would speak for it
  // as well.
  comeAgain(row(7, 7), row(6, 8))
  expect(send).not.toHaveBeenCalled()
  comeAgain(row(7, 7), row(8, 8))
  expect(send.mock.calls).toEqual([[BOB, [{ deviceHex: 'd1', seq: 7 }]]])
})

it('tells an anonymous group again what could not be told', async () => {
  const key = 'ab'.repeat(32)
  // The dev is just the second half of the key. The expected marks carry the whole one, from
  // senderSignPub.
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
  // The failure deleted the told references, so both are fresh again. After this success only new
  // ones go out: row 3 brings mark 3 with one reference.
  expect(await read(1, 2)).toEqual([[[{ signPubHex: key, seq: 2 }], 2]])
  expect(await read(1, 2)).toEqual([])
  expect(await read(1, 2, 3)).toEqual([[[{ signPubHex: key, seq: 3 }], 1]])
})

it('tells each member of a group, although another one writes under their device id', () => {
  const row = (senderDid: string, seq: number): ChatMessage => ({
    id: `d1:${seq}`,
    fromMe: false,
    text: 'hi',
    ts: seq,
    senderDid,
    order: { l: seq, c: 0, dev: 'd1', seq },
  })
  const send = vi.fn(async () => {})
  const { fireReadReceipt } = readsOf({ groupReadSender: () => send })
  const group = { id: 'c1', kind: 'group', did: '', groupId: 'g', unread: 0 } as const
  fireReadReceipt({ ...group, messages: [row('did:vq:baad', 1000)] })
  // What was told is kept by author and device, so the 1000 does not count for BOB: his 5 is
  // compared with -1.
  fireReadReceipt({ ...group, messages: [row('did:vq:baad', 1000), row(BOB, 5)] })
  expect(send).toHaveBeenLastCalledWith('g', [{ deviceHex: 'd1', seq: 5 }])
})

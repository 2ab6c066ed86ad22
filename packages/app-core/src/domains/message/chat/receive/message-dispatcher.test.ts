/*
 * Drives `mergeDecrypted` with hand-made messages and checks which port receives what. `message`
 * builds a text from PEER to ME, and each case overrides the fields that matter to it.
 * `dispatcher` supplies mocked ports that come into being on first use, so a case sets up only the
 * answers it depends on. The two tables cover messages that reach a port and messages that reach
 * none; the tests after them cover clocks, group notices and call answers.
 */
import { AccountSyncNotice } from '@quorl/protocol-ts'
import { beforeEach, expect, it, type Mock, vi } from 'vitest'
import { hexToBytes, utf8 } from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import { encodeReceipt } from '../receipts/index.ts'
import { CALL_MSG_TYPE, encodeCallSignal, encodeEnvelope, REACTION_OP } from '../wire/index.ts'
import { createMessageDispatcher, type DispatcherPorts } from './message-dispatcher.ts'
import type { ReceivedMessage } from './parsed-message.ts'
import { quiet } from './testing/scenes.ts'

beforeEach(quiet)

const NOW = 1_800_000_000_000
/**
 * Accounts are 16 bytes: a pair of hex digits repeated 16 times gives 32 digits. The DIDs below
 * carry the same digits, so bytes and text name the same account.
 */
const [ME, PEER] = ['aa', 'bb'].map((pair) => hexToBytes(pair.repeat(16)))
const [ME_DID, PEER_DID] = ['aa', 'bb'].map((pair) => `did:vq:${pair.repeat(16)}`)
const DEVICE = 'd1'.repeat(16)

const message = (fields: Partial<ReceivedMessage>): ReceivedMessage => ({
  id: `${DEVICE}:7`,
  sender: PEER,
  receiver: ME,
  deviceId: hexToBytes(DEVICE),
  seq: 7,
  hlc: { l: NOW, c: 1 },
  timestamp: NOW,
  serverTimestamp: 0,
  messageType: MSG_TYPE.MESSAGE,
  bundle: { senderId: PEER, body: utf8(''), wraps: [], sigSigner: utf8('') },
  plaintext: utf8('hello'),
  ...fields,
})

const fromMe = { sender: ME, receiver: PEER }
const noteToSelf = { sender: ME, receiver: ME }

/**
 * Keeps the signature of each port on its mock, so that return values and expected arguments are
 * type-checked.
 */
type Ports = { [Name in keyof DispatcherPorts]: Mock<DispatcherPorts[Name]> }

/** Every port answers nothing, unless the test says otherwise. */
function dispatcher() {
  const made = new Map<string, Mock>()
  const ports = new Proxy({} as Ports, {
    get(_, name: string) {
      // The same name must give the same mock each time, or a test would inspect another function
      // than the one the dispatcher called.
      const port = made.get(name) ?? vi.fn()
      made.set(name, port)
      return port
    },
  })
  ports.serverTimeNow.mockReturnValue(NOW)
  // `mergeContent` calls `.catch` on this result at once, so the bare mock's undefined would throw
  // there.
  ports.advanceRecvHlc.mockResolvedValue({ l: 0, c: 0 })
  const { mergeDecrypted } = createMessageDispatcher(ports)
  // Reading a port is enough to create its mock, as the dispatcher does with `chatDiag` on
  // creation. Names therefore count only once the mock has been called.
  const called = () =>
    [...made].filter(([, port]) => port.mock.calls.length > 0).map(([name]) => name)
  return { ports, called, mergeDecrypted }
}

const order = { l: NOW, c: 1, dev: DEVICE, seq: 7 }
const row = { id: `${DEVICE}:7`, text: 'hello', ts: NOW, order }
const reaction = (op: number) =>
  encodeEnvelope({
    reaction: { targetMsgId: utf8('x:1'), reactorDid: PEER, emoji: '👍', op },
  })
/**
 * Points at sequence number 3, while the message that carries the edit has 7. The expected target
 * `${DEVICE}:3` thus shows that the anchor decides, not the carrier.
 */
const edit = encodeEnvelope({
  anchorMsgId: { senderDeviceId: hexToBytes(DEVICE), senderSeq: 3 },
  bodyInline: 'better',
})
const receipt = encodeReceipt([{ deviceHex: DEVICE, seq: 5 }], {})
const notice = (...scopes: (0 | 1 | 2 | 3 | 4 | 5)[]) =>
  AccountSyncNotice.encode({ scopes }).finish()
const { REACTION, EDIT, READ, DELIVERED, ACCOUNT_SYNC, GROUP_KEY_DIST } = MSG_TYPE

// Each row gives a name, the fields to override, the port that must be called and its exact
// arguments.
it.each<[string, Partial<ReceivedMessage>, keyof DispatcherPorts, unknown[]]>([
  ['a text', {}, 'appendIncomingMessage', [PEER_DID, expect.objectContaining(row)]],
  ['a copy of an own text', fromMe, 'appendSyncedSent', [PEER_DID, { ...row, seq: 7 }]],
  [
    'a reaction',
    { messageType: REACTION, plaintext: reaction(0) },
    'applyIncomingReaction',
    [PEER_DID, 'x:1', PEER_DID, '👍', 'add', order],
  ],
  [
    'an own reaction, taken back',
    { ...fromMe, messageType: REACTION, plaintext: reaction(REACTION_OP.REMOVE) },
    'applyIncomingReaction',
    [PEER_DID, 'x:1', 'me', '👍', 'remove', order],
  ],
  [
    'an edit',
    { messageType: EDIT, plaintext: edit },
    'applyIncomingEditByPeer',
    [PEER_DID, `${DEVICE}:3`, 'better', NOW, { did: PEER_DID, deviceHex: DEVICE }, undefined],
  ],
  [
    'a receipt',
    { messageType: READ, plaintext: receipt },
    'markSentRead',
    [PEER_DID, [{ deviceHex: DEVICE, seq: 5 }], {}],
  ],
  [
    'a key of a group',
    { messageType: GROUP_KEY_DIST, plaintext: utf8('key') },
    'ingestGroupKey',
    [PEER, utf8('key')],
  ],
  [
    'a call that did not open',
    { messageType: CALL_MSG_TYPE.RINGING, plaintext: null },
    'handleCall',
    [expect.objectContaining({ peerDid: PEER_DID, fromSelf: false, plaintext: null })],
  ],
  [
    'news of the contacts, which cover the blocks',
    { ...noteToSelf, messageType: ACCOUNT_SYNC, plaintext: notice(1, 4) },
    'refreshAfterContactChange',
    [ME_DID],
  ],
  [
    'news of the privacy settings',
    { ...noteToSelf, messageType: ACCOUNT_SYNC, plaintext: notice(2) },
    'refreshAfterPrivacyChange',
    [],
  ],
])('takes %s to where it belongs', async (_, fields, port, args) => {
  const { ports, mergeDecrypted } = dispatcher()
  await mergeDecrypted(message(fields), ME)
  // Compares the whole list of calls, so a second call to the same port fails the case too.
  expect(ports[port].mock.calls).toEqual([args])
  // Matters for the notice with scopes 1 and 4: the contact refresh must not be followed by a
  // separate one for the blocks.
  expect(ports.refreshBlocksFromStore).not.toHaveBeenCalled()
})

// These stop at different points: the foreign order and the own receipt by who sent them, the
// unopened text for want of a body, the senseless reaction after decoding.
it.each<[string, Partial<ReceivedMessage>]>([
  ['an order from somebody else', { messageType: ACCOUNT_SYNC, plaintext: notice(1) }],
  ['a receipt of the own account', { ...fromMe, messageType: DELIVERED, plaintext: receipt }],
  ['a text that did not open', { plaintext: null }],
  ['a type of the future', { messageType: -1 }],
  ['a reaction that makes no sense', { messageType: REACTION, plaintext: utf8('\x0b') }],
])('takes %s nowhere', async (_, fields) => {
  const { called, mergeDecrypted } = dispatcher()
  await mergeDecrypted(message(fields), ME)
  // The push reference is noted before the body and most types are looked at, so that call is
  // expected even for messages that are dropped.
  expect(called().filter((name) => name !== 'notePushedRefDecoded')).toEqual([])
})

it('shows a text although the clock of its sender is far ahead', async () => {
  const { ports, mergeDecrypted } = dispatcher()
  // The rejected clock must neither fail the merge nor keep the row from being appended; the
  // ledger call at the end proves that both went on.
  ports.advanceRecvHlc.mockRejectedValue(new Error('HLC: 领先物理时钟过多'))
  ports.appendIncomingMessage.mockReturnValue('rejected')
  await mergeDecrypted(message({}), ME)
  expect(ports.recordRejected.mock.calls).toEqual([[PEER_DID, DEVICE, 7]])
})

// Server time is NOW. A notice 59 seconds old keeps its own time, while one 61 seconds old, or one
// with time 0, is replaced by NOW.
it.each([
  [NOW - 59_000, NOW - 59_000],
  [NOW - 61_000, NOW],
  [0, NOW],
])('reads the groups anew from the time of the notice, if clocks agree: %d', async (ts, since) => {
  const { ports, mergeDecrypted } = dispatcher()
  const read = vi.fn(async () => {})
  ports.myGroupsSyncHandler.mockReturnValue(read)
  const fields = { ...noteToSelf, messageType: ACCOUNT_SYNC, plaintext: notice(3) }
  await mergeDecrypted(message({ ...fields, timestamp: ts }), ME)
  expect(read.mock.calls).toEqual([[ME_DID, since]])
})

it('remembers the answer that another own device gave to a call, and no other', async () => {
  const { ports, mergeDecrypted } = dispatcher()
  const meetingId = 'AAAAAAAAAAAAAAAAAAAAAA'
  // The first signal names the device that sent the message, the second names `ee…` although the
  // same device sent it. Only the first is remembered, yet both reach `handleCall`.
  for (const device of [DEVICE, 'ee'.repeat(16)]) {
    const plaintext = encodeCallSignal({ meetingId, ts: 5, deviceId: hexToBytes(device) })
    await mergeDecrypted(message({ ...fromMe, messageType: CALL_MSG_TYPE.ACCEPT, plaintext }), ME)
  }
  const answer = { meetingId, ts: 5, deviceId: DEVICE }
  expect(ports.rememberAuthenticatedMeetingAnswer.mock.calls).toEqual([[answer, ME_DID, DEVICE]])
  expect(ports.handleCall).toHaveBeenCalledTimes(2)
})

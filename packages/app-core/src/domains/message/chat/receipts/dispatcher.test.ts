/*
 * Runs the dispatcher on fake timers with a mocked send, and checks what goes out, how often and
 * under which number. `dispatcher()` builds it around ports that a test can replace; the test
 * queues failures with `fails`, sends receipts, moves the clock and reads the decoded bodies back
 * with `sent`. Resends start from timers inside the owed receipts, so the clock has to be moved
 * with the async call, which also lets the promises between two timers finish.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { hexToBytes } from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import { SentFailure } from '../send/index.ts'
import { createReceiptDispatcher, type ReceiptDispatcherPorts } from './dispatcher.ts'
import { decodeReceipt, type Exclusions } from './receipt-body.ts'

const PEER = `did:vq:${'ab'.repeat(16)}`
const SELF = { did: `did:vq:${'cc'.repeat(16)}`, deviceId: '5e'.repeat(16) }
const A = 'aa'.repeat(16)
const B = 'bb'.repeat(16)
const mark = (deviceHex: string, seq: number) => ({ deviceHex, seq })

beforeEach(() => {
  vi.useFakeTimers()
  const spies = [vi.spyOn(console, 'log'), vi.spyOn(console, 'warn')]
  for (const spy of spies) spy.mockImplementation(() => {})
  onTestFinished(() => {
    vi.useRealTimers()
    for (const spy of spies) spy.mockRestore()
  })
})

function dispatcher() {
  const sendPlaintext = vi.fn<ReceiptDispatcherPorts['sendPlaintext']>(async () => 1)
  const ports = {
    session: (): typeof SELF | null => SELF,
    connected: () => true,
    exclusionsFor: async (): Promise<Exclusions> => ({}),
    receiptTrace: () => () => {},
    sendPlaintext,
  }
  // The three ports wrapped in arrows are looked up on `ports` at each call, so a test can
  // reassign them after the dispatcher exists. Passed directly, the functions of this moment would
  // stay in use.
  return {
    ports,
    ...createReceiptDispatcher({
      ...ports,
      session: () => ports.session(),
      connected: () => ports.connected(),
      exclusionsFor: () => ports.exclusionsFor(),
    }),
    // Queues one failure only; the send after it resolves to 1 again unless more is queued.
    fails: (sentSeq: number) =>
      sendPlaintext.mockRejectedValueOnce(new SentFailure(new Error('ERR_WAKU_TIMEOUT'), sentSeq)),
    sent: () =>
      sendPlaintext.mock.calls.map(([, body, options]) => ({
        marks: decodeReceipt(body).marks,
        reuseSeq: options?.reuseSeq,
      })),
  }
}

it('says the same to the store and to the peer, who also learns what is left out', async () => {
  const { ports, sendReceipt } = dispatcher()
  ports.exclusionsFor = async () => ({ [A]: [[3, 4]] })
  await sendReceipt(PEER, [mark(A, 5)], 'read')
  // A receipt without marks returns before it reaches the port, hence the single call below.
  await sendReceipt(PEER, [], 'read')

  expect(ports.sendPlaintext).toHaveBeenCalledOnce()
  const [peer, body, options] = ports.sendPlaintext.mock.calls[0]
  expect([peer, options?.messageType]).toEqual([PEER, MSG_TYPE.READ])
  // The ack carries the same marks as the body but no exclusions; those are only in the encoded
  // body.
  expect(options?.ack).toEqual({
    marks: [{ senderDeviceId: hexToBytes(A), watermarkSeq: 5 }],
    device: hexToBytes(SELF.deviceId),
  })
  expect(decodeReceipt(body)).toEqual({ marks: [mark(A, 5)], exclusions: { [A]: [[3, 4]] } })
})

// The second failure finds A 5 and B 3 owed and raises A to 6, without starting a second timer.
// One resend therefore carries A 6 and B 3, and takes number 8 because the later failure replaced
// 7.
it('sends what failed again, joined to one receipt under the last number', async () => {
  const { sendReceipt, fails, sent } = dispatcher()
  fails(7)
  await sendReceipt(PEER, [mark(A, 5), mark(B, 3)], 'delivered')
  fails(8)
  await sendReceipt(PEER, [mark(A, 6)], 'delivered')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(sent().slice(2)).toEqual([{ marks: [mark(A, 6), mark(B, 3)], reuseSeq: 8 }])
})

// An owed receipt is dropped only if each of its marks is reached: A 7 ≥ 5 and B 3 ≥ 3 leave two
// sends. Without B, or under the other kind's key, it stays owed and its timer makes a third.
it.each([
  ['a receipt that confirms all of it', 'delivered', [mark(A, 7), mark(B, 3)], 2],
  ['a receipt that leaves a device out', 'delivered', [mark(A, 7)], 3],
  ['a receipt of the other kind', 'read', [mark(A, 7), mark(B, 3)], 3],
] as const)('knows what is still owed after %s', async (_, kind, marks, sends) => {
  const { ports, sendReceipt, fails } = dispatcher()
  fails(1)
  await sendReceipt(PEER, [mark(A, 5), mark(B, 3)], 'delivered')
  await sendReceipt(PEER, marks, kind)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(ports.sendPlaintext).toHaveBeenCalledTimes(sends)
})

// A resend held open carries A 5 while A 9 fails and joins the same owed receipt. Its success
// covers only 5, so 9 must go out again. In the last round all three tries are used up by then,
// and only the reset of the count after a success leaves room for another.
it.each([
  ['first', []],
  ['last', [2_000, 8_000]],
])('loses nothing that comes to be owed during the %s resend', async (_, failed) => {
  const { ports, sendReceipt, fails, sent } = dispatcher()
  fails(1)
  await sendReceipt(PEER, [mark(A, 5)], 'delivered')
  for (const delay of failed) {
    fails(1)
    await vi.advanceTimersByTimeAsync(delay)
  }
  const resend = Promise.withResolvers<number>()
  ports.sendPlaintext.mockReturnValueOnce(resend.promise)
  await vi.advanceTimersByTimeAsync(30_000)
  fails(2)
  await sendReceipt(PEER, [mark(A, 9)], 'delivered')
  resend.resolve(1)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(sent().at(-1)?.marks).toEqual([mark(A, 9)])
  // The four are the first send, the held resend, the failed A 9 and its resend; each earlier
  // failed round adds one.
  expect(ports.sendPlaintext).toHaveBeenCalledTimes(4 + failed.length)
})

// One send and three resends make four. With another account's did in the session, the first timer
// drops the receipt without an attempt.
it.each([
  ['after three tries', () => {}, 4],
  [
    'when another account runs',
    (ports: { session(): typeof SELF | null }) => {
      ports.session = () => ({ ...SELF, did: PEER })
    },
    1,
  ],
])('gives a receipt up %s', async (_, change, sends) => {
  const { ports, sendReceipt } = dispatcher()
  ports.sendPlaintext.mockRejectedValue(new Error('ERR_WAKU_TIMEOUT'))
  await sendReceipt(PEER, [mark(A, 5)], 'delivered')
  change(ports)
  await vi.advanceTimersByTimeAsync(600_000)
  expect(ports.sendPlaintext).toHaveBeenCalledTimes(sends)
})

// Being offline costs no tries: the timer looks again every 10 seconds until there is a
// connection. The first send does not ask for one, which is why a single call is already there.
it('sends what is owed once there is a connection again, however late', async () => {
  const { ports, sendReceipt, fails, sent } = dispatcher()
  ports.connected = () => false
  fails(7)
  await sendReceipt(PEER, [mark(A, 5)], 'read')
  await vi.advanceTimersByTimeAsync(600_000)
  expect(sent()).toHaveLength(1)
  ports.connected = () => true
  await vi.advanceTimersByTimeAsync(10_000)
  expect(sent().slice(1)).toEqual([{ marks: [mark(A, 5)], reuseSeq: 7 }])
})

// Without the exclusions a receipt could confirm a refused message, so it is skipped. A skipped
// receipt is not recorded as owed either, so no timer sends it later.
it('sends nothing while it cannot tell what was refused', async () => {
  const { ports, sendReceipt } = dispatcher()
  ports.exclusionsFor = async () => {
    throw new Error('account library not open')
  }
  await sendReceipt(PEER, [mark(A, 5)], 'delivered')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(ports.sendPlaintext).not.toHaveBeenCalled()
})

it('waits for the receipts on their way, but not forever', async () => {
  const { ports, sendReceipt, settleReceipts } = dispatcher()
  await settleReceipts(1_000)
  const sending = Promise.withResolvers<number>()
  ports.sendPlaintext.mockReturnValueOnce(sending.promise)
  void sendReceipt(PEER, [mark(A, 5)], 'read')
  // Both waits see the receipt, although its send is not awaited, because it joins the set in
  // flight before `sendReceipt` first yields.
  const [given, patient] = [settleReceipts(1_000), settleReceipts(600_000)]
  await vi.advanceTimersByTimeAsync(1_000)
  await given
  sending.resolve(1)
  await patient
  // The longer wait must also have cleared its own timeout once the receipt was through.
  expect(vi.getTimerCount()).toBe(0)
})

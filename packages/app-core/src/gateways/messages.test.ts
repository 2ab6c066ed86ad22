/*
 * Checks how pages of stored messages are pulled and their fields read, and how slow pulls share
 * the line with other reads. Some tests talk to a test network; others replace `fetch` or
 * `postProto`, to control the clock or to count the calls that got past the lanes. The parsing
 * tests take only the parser from the gateway and send no request.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { hexToB64 as b64, hexToBytes as bytes, utf8 } from '../lib/index.ts'
import { createExchange, createLanes } from './http/index.ts'
import { createMessageGateway, encodeCursor } from './messages.ts'
import { createStoreTransport } from './store/index.ts'
import { testNetwork } from './testing/network.ts'
import { signIn } from './testing/signed-in.ts'
import { watchWarnings } from './testing/spies.ts'

async function messagesOnNetwork() {
  const net = await testNetwork()
  const { store, session } = signIn(net)
  const sessionId = b64('ab'.repeat(32))
  // `slice(7)` cuts off `did:vq:`, which leaves the hex digits that become base64.
  const request = { did: b64(session.did.slice(7)), deviceId: b64(session.deviceId), sessionId }
  return { ...createMessageGateway(store), net, base: net.services.storeSwarm0Url, request }
}

it('goes on where the last page ended, with the place as the store gave it', async () => {
  const { net, base, pullMessages, request } = await messagesOnNetwork()
  const behind = encodeCursor(bytes('07'.repeat(10)), bytes('08'.repeat(16)), 7)
  expect(behind).toMatchObject({ hlc: b64('07'.repeat(10)), senderSeq: '7' })
  // `encodeCursor` knows no `arrival`. It stands for whatever else the store puts into a place,
  // which has to come back unchanged.
  const place = { ...behind, arrival: '3' }
  const reply = await pullMessages(base, { ...request, startToPullIndex: place, limit: 50 })
  expect(reply).toEqual({ messages: [], maxPullIndex: place, reachedEnd: true })

  // An empty answer has no fields: no place is reported, and the end counts as not reached, so
  // that a caller does not take it for the last page.
  net.faults.on({ path: '/v1/messages' }, { body: '' })
  const empty = await pullMessages(base, { ...request, limit: 50 })
  expect(empty).toEqual({ messages: [], reachedEnd: false })
})

describe('a line on which every byte takes some seconds', () => {
  const BYTE_MS = 15_000

  function gatewayOver(body: Iterable<number>) {
    // The timers are faked before the transport exists, so that its time limits run on the clock
    // that the stream moves.
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const fetch = vi.fn<typeof globalThis.fetch>(async (_, init) => {
      const bytes = body[Symbol.iterator]()
      // Each pull hands over one byte and then moves the clock on by 15 seconds. A limit that
      // falls due in that time aborts the signal, and the check after it makes the body fail as a
      // real one would.
      const drip = new ReadableStream({
        async pull(line) {
          const { done, value } = bytes.next()
          if (done) return line.close()
          line.enqueue(Uint8Array.of(value))
          await vi.advanceTimersByTimeAsync(BYTE_MS)
          init?.signal?.throwIfAborted()
        },
      })
      return new Response(drip)
    })
    const { postProto } = createStoreTransport(createExchange({ observeServerDate() {} }, fetch))
    return createMessageGateway({ postProto, inBackgroundLane: createLanes() })
  }
  // These are 26 bytes, as `ü` takes two, so the page needs 26 × 15 = 390 seconds. The two bytes
  // of `ü` arrive in separate chunks, which a decoder that treats each chunk alone would garble.
  const answer = utf8('{"messages":[{"id":"ü"}]}')
  const request = { did: '', deviceId: '', sessionId: '', limit: 50 }

  it('brings a page nevertheless, and nothing else', async () => {
    const { pullMessages, listReactions } = gatewayOver(answer)
    expect((await pullMessages('http://store', request)).messages).toEqual([{ id: 'ü' }])
    // Every fetch walks through the bytes from the start, so this read gets the same slow answer.
    // It is not sent with `isLong`, and so it runs into the time limit.
    const reactions = listReactions('http://store', { targetMsgId: '', addr: '', scope: 's' })
    await expect(reactions).rejects.toMatchObject({ code: 'ERR_TIMEOUT' })
  })

  it('keeps nobody waiting for a page without an end', async () => {
    // 10,000 spaces at 15 seconds each would take over 41 hours: a steady trickle of bytes must
    // not be enough to keep a page alive.
    const { pullMessages } = gatewayOver(Array(10_000).fill(0x20))
    const page = pullMessages('http://store', request)
    await expect(page).rejects.toMatchObject({ code: 'ERR_TIMEOUT' })
  })
})

it('leaves room for other reads and accounts while pages take long', async () => {
  const inBackgroundLane = createLanes()
  // The promise never settles, so each pull that has started keeps its slot until the test ends.
  const postProto = vi.fn(() => new Promise<never>(() => {}))
  const { pullMessages } = createMessageGateway({ postProto, inBackgroundLane })
  const pull = (did: string) =>
    void pullMessages('http://store', { did, deviceId: '', sessionId: '', limit: 50 })
  for (let page = 0; page < 4; page++) pull('alice')
  // The fourth pull of the same account waits, as its lane has three slots for the host.
  await vi.waitFor(() => expect(postProto).toHaveBeenCalledTimes(3))

  pull('bob')
  const read = vi.fn()
  void inBackgroundLane('http://store', read)
  // `bob` has lanes of his own, which makes four calls, and the other read uses the shared
  // background lane, where no pull takes a slot.
  await vi.waitFor(() =>
    expect([postProto, read].map(({ mock }) => mock.calls.length)).toEqual([4, 1]),
  )
})

it('asks for the reactions to one message', async () => {
  const { base, listReactions, request } = await messagesOnNetwork()
  // 16 bytes of device id and 8 bytes of message number make up the 24 bytes of a target.
  const target = { targetMsgId: b64(`${'08'.repeat(16)}0000000000000001`), addr: request.sessionId }
  expect(await listReactions(base, { ...target, scope: 's' })).toEqual({ reactions: [] })
})

it('reads a message in the words of the store', async () => {
  const { parsePulled } = await messagesOnNetwork()
  const message = {
    sender: b64('01'.repeat(16)),
    receiver: b64('02'.repeat(16)),
    messageId: { senderDeviceId: b64('03'.repeat(16)), senderSeq: '300' },
    hlc: { physicalTime: '1767225600000', logicalCounter: 2 },
    timestamp: '1767225600001',
    serverTimestamp: '1767225600002',
    messageType: 'MESSAGE_TYPE_CALL_HANGUP',
    helloParams: { ik: b64('04') },
    messageHash: b64('05'),
    ackMarks: [{ senderDeviceId: b64('06'), watermarkSeq: '9' }],
    messageContent: b64('0a01aa' + '1201bb'),
  }
  expect(parsePulled(message)).toEqual({
    sender: bytes('01'.repeat(16)),
    receiver: bytes('02'.repeat(16)),
    deviceId: bytes('03'.repeat(16)),
    seq: 300,
    hlc: { l: 1_767_225_600_000, c: 2 },
    timestamp: 1_767_225_600_001,
    serverTimestamp: 1_767_225_600_002,
    messageType: 25,
    helloParams: { ik: bytes('04') },
    messageHash: bytes('05'),
    ackMarks: [{ senderDeviceId: bytes('06'), watermarkSeq: 9 }],
    bundle: expect.objectContaining({ senderId: bytes('aa'), body: bytes('bb') }),
  })
  // Missing fields are read as zeros and empty bytes instead of failing, and an empty list of
  // marks becomes undefined.
  expect(parsePulled({ ackMarks: [] })).toMatchObject({
    deviceId: bytes(''),
    seq: 0,
    hlc: { l: 0, c: 0 },
    messageType: 0,
    ackMarks: undefined,
  })
})

it('knows message types by name and number, and warns of others once', async () => {
  const warn = watchWarnings()
  const { parseMsgType } = await messagesOnNetwork()
  // `toString` is inherited by every plain object, so a lookup without `Object.hasOwn` would find
  // a function. It stands here twice to show that one unknown name warns only once.
  const names = [
    'CALL_HANGUP',
    'MESSAGE_TYPE_TEXT',
    '17',
    31,
    undefined,
    '',
    'toString',
    'toString',
  ]
  expect(names.map(parseMsgType)).toEqual([25, 5, 17, 31, 0, 0, -1, -1])
  expect(warn).toHaveBeenCalledOnce()
})

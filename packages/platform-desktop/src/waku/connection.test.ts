/*
 * Runs the connection against scripted relays, which a test can question, make refuse, or hold up
 * behind a gate. `setUp` begins the start of a client and collects the messages and losses it
 * tells its owner about. `atOneRelay` waits until that client has started, and `atTwoRelays` until
 * it has also moved to the preferred relay. The tests then compare both sides: the requests that a
 * relay received, and the errors and calls that reached the owner.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { createConnection, type DesktopWakuOptions } from './connection.ts'
import { eventually, memorySecrets } from './testing/clients.ts'
import {
  type Answer,
  filterAnswer,
  pushAnswer,
  pushOf,
  startScriptedRelay,
} from './testing/scripted-relay.ts'

const PAYLOAD = new Uint8Array([1])
/**
 * Cluster 57180 and shard 0, the same two that the metadata has to name.
 */
const PUBSUB_TOPIC = '/waku/2/rs/57180/0'

function setUp(options: Partial<DesktopWakuOptions>) {
  const got: string[] = []
  const lost = vi.fn()
  const reportPeerFailure = vi.fn()
  const connection = createConnection(
    { secureStorage: memorySecrets(), reportPeerFailure, ...options },
    { message: (_, payload) => got.push(Buffer.from(payload).toString()), lost },
  )
  const controller = new AbortController()
  // Aborts the signal as well, to end a start that is still under way. It runs again when the test
  // finishes, so a second stop must do no harm.
  function stop(): Promise<void> {
    controller.abort()
    return connection.stop()
  }
  onTestFinished(stop)
  // Handed out without waiting, so that a test can act during the start.
  const started = connection.start(controller.signal)
  return { connection, started, stop, got, lost, reportPeerFailure }
}

async function atOneRelay(options: Partial<DesktopWakuOptions> = {}) {
  const relay = await startScriptedRelay()
  const client = setUp({ peer: relay.address, ...options })
  await client.started
  return { relay, ...client }
}

/** Subscribed at one relay at first, and now at the preferred one, which was reached later. */
async function atTwoRelays(options: Partial<DesktopWakuOptions> = {}) {
  const [first, preferred] = [await startScriptedRelay(), await startScriptedRelay()]
  // The gate keeps the client from the preferred relay until the first one has its subscription.
  const gate = await preferred.gated()
  // The first relay is named twice on purpose: it must still get one connection only.
  const addresses = [gate.address, first.address, first.address]
  const client = setUp({
    peers: async () => ({ addresses, preferred: preferred.peerId }),
    ...options,
  })
  await client.started
  await client.connection.subscribe('a', true)
  gate.open()
  await eventually(() => expect(client.lost).toHaveBeenCalledExactlyOnceWith(false, true))
  // The move itself counts as a loss. Cleared, so that the tests see only what comes later.
  client.lost.mockClear()
  return { first, preferred, ...client }
}

describe('towards its relay, the node', () => {
  it('names the network, its topics and the time', async () => {
    const { relay, connection } = await atOneRelay()
    const before = BigInt(Date.now() - 1)
    await connection.subscribe('a', true)
    await connection.unsubscribe('a')
    await connection.publish('b', PAYLOAD, { ephemeral: true, version: 3 })

    expect(await relay.askMetadata()).toEqual({ clusterId: 57180, shards: [0] })
    // The types follow the calls: 1 for the subscription, 2 for its end.
    expect(relay.filterRequests()).toMatchObject([
      { type: 1, pubsubTopic: PUBSUB_TOPIC, contentTopics: ['a'] },
      { type: 2, pubsubTopic: PUBSUB_TOPIC, contentTopics: ['a'] },
    ])
    const [request] = relay.pushRequests()
    expect(request).toMatchObject({
      pubsubTopic: PUBSUB_TOPIC,
      message: { contentTopic: 'b', version: 3, ephemeral: true },
    })
    // Zigzag doubles a number that is not negative: 5 ms are 5,000,000 ns, arrive as 10,000,000,
    // and the division gives 5 again. A missing timestamp becomes 0 and fails the lower bound.
    const sentAtMs = (request?.message?.timestamp ?? 0n) / 2_000_000n // zigzag, in nanoseconds
    expect(sentAtMs).toBeGreaterThanOrEqual(before)
    expect(sentAtMs).toBeLessThanOrEqual(Date.now())
  })

  // The id of another request, a refusing status under the right id, and no content at all. The
  // status becomes the end of the code, as 429 does here.
  it.each<[string, Answer]>([
    ['ERR_WAKU_RESPONSE_ID', () => filterAnswer('another', 200)],
    ['ERR_WAKU_FILTER_429', (id) => filterAnswer(id, 429)],
    ['ERR_WAKU_EMPTY_RESPONSE', () => 'nothing'],
  ])('fails a subscription with %s', async (code, answer) => {
    const { relay, connection } = await atOneRelay()
    relay.answers.filter = answer
    await expect(connection.subscribe('a', true)).rejects.toMatchObject({ code })
  })

  // An answer to another request does not count, even if it accepts. One without a verdict is no
  // refusal but an unusable response, hence the same code.
  it.each<[string, Answer]>([
    ['ERR_WAKU_RESPONSE', () => pushAnswer('another', true)],
    ['ERR_WAKU_RESPONSE', (id) => pushAnswer(id)],
    ['ERR_WAKU_REJECTED', (id) => pushAnswer(id, false)],
  ])('fails a message with %s', async (code, answer) => {
    const { relay, connection } = await atOneRelay()
    relay.answers.push = answer
    await expect(connection.publish('a', PAYLOAD, {})).rejects.toMatchObject({ code })
  })

  it('does not wait for ever for an answer', async () => {
    const { relay, connection } = await atOneRelay({ timeoutMs: 50 })
    // No answer ever comes, so only the limit of 50 ms can end the call.
    relay.answers.push = () => 'silent'
    await expect(connection.publish('a', PAYLOAD, {})).rejects.toThrow('ERR_WAKU_CANCELLED')
  })

  it.each(['yamux', 'mplex'] as const)(
    'exchanges many messages in a moment, each on a stream of its own: %s',
    async (muxer) => {
      const relay = await startScriptedRelay(muxer)
      const { connection, started, got, lost } = setUp({ peer: relay.address })
      await started
      const texts = Array.from({ length: 100 }, (_, index) => `${index}`)
      // All rounds use one connection, in both directions, so streams that stayed open after use
      // would add up.
      for (const text of texts) {
        await relay.push(pushOf(text))
        await connection.publish('a', PAYLOAD, {})
      }
      expect(got).toEqual(texts)
      expect(lost).not.toHaveBeenCalled()
    },
  )

  it.each(['yamux', 'mplex'] as const)(
    'sends a request without waiting for the word that the relay knows such: %s',
    async (muxer) => {
      const relay = await startScriptedRelay(muxer)
      const gate = await relay.gated()
      // Open from the start: this gate is only there to hold back the relay's answers later on.
      gate.open()
      const { connection, started } = setUp({ peer: gate.address })
      await started
      await connection.subscribe('a', true)
      const release = gate.holdAnswers()
      const publishing = connection.publish('a', PAYLOAD, {})
      // The relay's side is held back, so the request can arrive only if the client sends it
      // without waiting for a confirmation.
      await eventually(() => expect(relay.pushRequests()).toHaveLength(1))
      release()
      await publishing

      // Having sent early, the client must still notice that the protocol is refused. Only that
      // message fails: the connection goes on to take a subscription.
      await relay.takesNoPushes()
      await expect(connection.publish('a', PAYLOAD, {})).rejects.toThrow()
      await connection.subscribe('b', true)
    },
  )

  it('takes the messages of its own network only', async () => {
    const { relay, got, lost } = await atOneRelay()
    // The right network, but no message in it. The second \x12 is the length of the topic, 18
    // characters, and has to change with it.
    const withoutMessage = Buffer.from(`\x12\x12${PUBSUB_TOPIC}`)
    await relay.push(pushOf('foreign', '/waku/2/rs/1/0'), withoutMessage, pushOf('ours'))
    expect(got).toEqual(['ours'])
    expect(lost).not.toHaveBeenCalled()
  })

  // The second frame has 1,048,577 bytes, one more than a MiB.
  it.each([
    ['is no message', new Uint8Array([0x1f])],
    ['is longer than one MiB', new Uint8Array((1 << 20) + 1)],
  ])('trusts its subscriptions no longer after a frame that %s', async (_, frame) => {
    const { relay, got, lost } = await atOneRelay()
    // What came before the bad frame is delivered, what follows it is not. As messages may now be
    // missing, the owner is told, once.
    await relay.push(pushOf('before'), frame, pushOf('after'))
    expect(got).toEqual(['before'])
    expect(lost).toHaveBeenCalledExactlyOnceWith(false, false)
  })
})

describe('among several relays, the node', () => {
  it('moves to the preferred one, and hears no other from then on', async () => {
    const { first, preferred, connection, got, lost } = await atTwoRelays()
    await connection.publish('a', PAYLOAD, {})
    // This relay is still connected, but what it pushes must no longer arrive.
    await first.push(pushOf('from the first'))
    await preferred.push(pushOf('from the preferred'))

    expect(got).toEqual(['from the preferred'])
    expect([first.pushRequests().length, preferred.pushRequests().length]).toEqual([0, 1])
    expect(first.clients()).toBe(1)
    expect(lost).not.toHaveBeenCalled()
  })

  it('takes a refused subscription to the next one, where it may', async () => {
    const { first, preferred, connection, lost, reportPeerFailure } = await atTwoRelays()
    // Only the preferred relay refuses. With false the caller gets the refusal and the client
    // stays where it is. With true the client subscribes at the first relay, and reports the one
    // that refused.
    preferred.answers.filter = (id) => filterAnswer(id, 503)
    await expect(connection.subscribe('b', false)).rejects.toThrow('ERR_WAKU_FILTER_503')
    expect(lost).not.toHaveBeenCalled()

    await connection.subscribe('b', true)
    expect(first.filterRequests().at(-1)).toMatchObject({ contentTopics: ['b'] })
    expect(lost).toHaveBeenCalledExactlyOnceWith(false, true)
    expect(reportPeerFailure).toHaveBeenCalledExactlyOnceWith(preferred.peerId)
  })

  it.each([
    ['once, however many messages are refused together', true, 1],
    ['not for a refusal that any relay would give', false, 0],
  ])('moves on %s', async (_, mayFailOver, moves) => {
    const { preferred, connection, lost } = await atTwoRelays({ mayFailOver: () => mayFailOver })
    preferred.answers.push = (id) => pushAnswer(id, false)
    // Settled either way, as only the number of moves matters: two refusals at once make one move,
    // or none where `mayFailOver` says no.
    await Promise.allSettled([1, 2].map(() => connection.publish('a', PAYLOAD, {})))
    expect(lost).toHaveBeenCalledTimes(moves)
  })
})

describe('a stop during the start', () => {
  it('ends a dial that hangs, and blames no relay for it', async () => {
    const gate = await (await startScriptedRelay()).gated()
    const { started, stop, reportPeerFailure } = setUp({ peer: gate.address })
    // The dial has arrived at the gate, which nobody opens, so it hangs there when the stop comes.
    await gate.reached
    await stop()
    await expect(started).rejects.toThrow()
    expect(reportPeerFailure).not.toHaveBeenCalled()
  })

  it('dials none of the relays that are named afterwards', async () => {
    const relay = await startScriptedRelay()
    // These two fix the order: the client asks for its relays, is stopped, and only then learns an
    // address.
    const [asked, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
    const { started, stop } = setUp({
      async peers() {
        asked.resolve()
        await answered.promise
        return { addresses: [relay.address], preferred: '' }
      },
    })
    await asked.promise
    // Not awaited yet: a stop that waits for the start would wait for the list, which is answered
    // only on the next line.
    const stopped = stop()
    answered.resolve()
    await stopped
    await expect(started).rejects.toMatchObject({ name: 'AbortError' })
    expect(relay.clients()).toBe(0)
  })
})

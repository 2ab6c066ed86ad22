/*
 * Runs one relay session on a libp2p node: it loads the key, dials the candidate relays side by
 * side and keeps one of them as current in the ring. Requests go to the current relay, and
 * incoming pushes count only when they come from it. A loss is told through `events.lost`: the
 * first argument is true when no connected relay is left to move to, the second when another has
 * taken over. `start` has to come first, and after `stop` the object stays unusable.
 */
import { randomUUID } from 'node:crypto'
import { messageOf } from '@quorl/app-core/lib'
import type { Libp2p } from 'libp2p'
import { type PeerCandidates, parseRelay } from './candidates.ts'
import { DesktopTransportError } from './errors.ts'
import {
  FILTER,
  FILTER_PUSH,
  FILTER_SUBSCRIBE,
  filterRequest,
  filterResponse,
  LIGHT_PUSH,
  MAX_FRAME,
  messagePush,
  PUBSUB_TOPIC,
  pushRpc,
} from './frames.ts'
import { type Connection, createNode, DIAL_MS, exchange, readFrames, type Stream } from './node.ts'
import { loadNodeKey, type NodeKeyStore } from './node-key.ts'
import { createRing } from './ring.ts'
import type { WakuConnection, WakuConnectionEvents } from './transport.ts'

export interface DesktopWakuOptions {
  readonly secureStorage: NodeKeyStore
  /** Asked once at every start. */
  readonly peers?: () => Promise<PeerCandidates>
  /** The one relay, where `peers` is absent. */
  readonly peer?: string
  readonly reportPeerFailure?: (peerId: string) => void
  /** Whether another relay may take what this one did not. */
  readonly mayFailOver?: (error: unknown) => boolean
  /**
   * Can only shorten a request: 3,000 is kept, while 60,000 is cut to 10,000.
   */
  readonly timeoutMs?: number
  readonly healthIntervalMs?: number
}

const REQUEST_MS = 10_000
const HEALTH_MS = 30_000
const PUSH_STREAMS = 16

/** One light node, from its dials to its stop. It talks to one relay at a time and is never reused. */
export function createConnection(
  options: DesktopWakuOptions,
  events: WakuConnectionEvents,
): WakuConnection {
  const { timeoutMs = REQUEST_MS, healthIntervalMs = HEALTH_MS, reportPeerFailure } = options
  const requestMs = Math.min(timeoutMs, REQUEST_MS)
  // Wanted topics, including those whose request failed. While this is empty there are no health
  // checks, and a preferred relay takes over without a `lost` event.
  const topics = new Set<string>()
  const ring = createRing((relay) => connectionTo(relay) !== undefined)
  let node: Libp2p | undefined
  let session: AbortSignal | undefined
  let starting: Promise<void> | undefined
  let timer: NodeJS.Timeout | undefined
  let stopped = false
  let checking = false

  const ended = () => stopped || session?.aborted === true

  const connectionTo = (relay: string): Connection | undefined =>
    node
      ?.getConnections()
      .find(({ remotePeer, status }) => remotePeer.toString() === relay && status === 'open')

  /** Fires after this time, or with the end of the session if that comes first. */
  const within = (ms: number): AbortSignal =>
    AbortSignal.any([AbortSignal.timeout(ms), ...(session ? [session] : [])])

  async function begin(signal: AbortSignal): Promise<void> {
    const key = await loadNodeKey(options.secureStorage)
    // The signal cannot interrupt these awaits, so it is checked after each one. `node` is
    // assigned before its check, which lets `halt` stop a node that was finished too late.
    signal.throwIfAborted()
    node = await createNode(key)
    signal.throwIfAborted()
    await node.handle(FILTER_PUSH, receive, { maxInboundStreams: PUSH_STREAMS })
    await node.start()
    signal.throwIfAborted()
    const { addresses, preferred } = await candidates()
    signal.throwIfAborted()
    // Listens before the first dial, so that a relay which drops right after connecting is
    // noticed.
    node.addEventListener('peer:disconnect', onDisconnect)
    // The first relay reached completes the start. The other dials go on and fill the ring as
    // spares. With no address at all, `Promise.any` rejects and the start fails.
    await Promise.any([...new Set(addresses)].map((address) => dial(address, preferred)))
    signal.throwIfAborted()
    // `unref` keeps this timer from holding the process open.
    timer = setInterval(checkHealth, healthIntervalMs).unref()
  }

  async function candidates(): Promise<PeerCandidates> {
    if (options.peers) return options.peers()
    return { addresses: options.peer ? [options.peer] : [], preferred: '' }
  }

  async function dial(text: string, preferred: string): Promise<void> {
    const { address, peerId } = parseRelay(text)
    let connection: Connection | undefined
    try {
      connection = await node?.dial(address, { signal: within(DIAL_MS) })
    } catch (error) {
      // A dial cut short by the end of the session says nothing about the relay, so it is not
      // reported.
      if (!ended()) reportPeerFailure?.(peerId)
      throw error
    }
    if (stopped || connection?.status !== 'open') {
      throw new DesktopTransportError('ERR_WAKU_NOT_CONNECTED', 'connect')
    }
    const relay = connection.remotePeer.toString()
    // If A answers first it becomes current. When the preferred B answers later, `add` returns
    // true and B replaces A, which has the subscriptions while B has none; hence the event.
    const switched = ring.add(relay, relay === preferred)
    if (switched && topics.size > 0) events.lost(false, true)
  }

  async function receive(stream: Stream, connection: Connection): Promise<void> {
    const isExpected = () => !ended() && connection.remotePeer.toString() === ring.current
    const refuse = () => stream.abort(new DesktopTransportError('ERR_WAKU_UNEXPECTED_PEER', 'push'))

    if (!isExpected()) return refuse()
    try {
      for await (const frame of readFrames(stream)) {
        // The relay may have been left since the stream was opened.
        if (!isExpected()) return refuse()
        const { pubsubTopic, message } = messagePush.decode(frame)
        // Frames without a message or for another pubsub topic are skipped, and the stream is read
        // on.
        if (message && pubsubTopic === PUBSUB_TOPIC) {
          events.message(message.contentTopic, message.payload)
        }
      }
      await stream.close()
    } catch (error) {
      console.warn('[desktop-waku] push_stream_failed', { message: messageOf(error) })
      // A broken push stream may have cost messages, but only if its relay is still the current
      // one.
      const matters = isExpected()
      stream.abort(error instanceof Error ? error : new Error(String(error)))
      if (matters) events.lost(false, false)
    }
  }

  function onDisconnect(): void {
    const relay = ring.current
    // The event also comes for relays not in use, and `request` calls this when it finds no open
    // connection. An open connection to the current relay means nothing is lost.
    if (stopped || relay === undefined || connectionTo(relay)) return
    if (!failOver(relay)) events.lost(true, false)
  }

  /** Moves to another relay that is connected. Does nothing if that has happened meanwhile. */
  function failOver(failed: string | undefined): boolean {
    // Two publishes may fail at A together. The first moves to B; the second still names A, no
    // longer current, and so cannot push the session on from B.
    if (stopped || failed === undefined || failed !== ring.current) return false
    reportPeerFailure?.(failed)
    if (!ring.advance(failed)) return false
    events.lost(false, true)
    return true
  }

  function assertReady(): void {
    if (stopped || !node || ring.current === undefined) {
      throw new DesktopTransportError('ERR_WAKU_NOT_CONNECTED', 'wire')
    }
  }

  async function request(protocol: string, bytes: Uint8Array): Promise<Uint8Array> {
    assertReady()
    const connection = connectionTo(ring.current ?? '')
    if (!connection) {
      onDisconnect()
      throw new DesktopTransportError('ERR_WAKU_NOT_CONNECTED', 'request')
    }
    return exchange(connection, protocol, bytes, within(requestMs))
  }

  async function filter(type: number, contentTopics: string[]): Promise<void> {
    const requestId = randomUUID()
    // A ping asks about the subscriber as a whole, so it names no topics.
    const pubsubTopic = type === FILTER.ping ? '' : PUBSUB_TOPIC
    const query = filterRequest.encode({ requestId, type, pubsubTopic, contentTopics })
    const answer = filterResponse.decode(await request(FILTER_SUBSCRIBE, query))
    if (answer.requestId !== requestId) {
      throw new DesktopTransportError('ERR_WAKU_RESPONSE_ID', 'filter')
    }
    const { statusCode, statusDesc } = answer
    // 200 and 299 pass. A 404 becomes `ERR_WAKU_FILTER_404`, with the relay's own description as
    // the operation if it sent one.
    if (statusCode < 200 || statusCode > 299) {
      throw new DesktopTransportError(`ERR_WAKU_FILTER_${statusCode}`, statusDesc || 'filter')
    }
  }

  async function checkHealth(): Promise<void> {
    // `checking` keeps pings from piling up when the interval is shorter than the wait for an
    // answer.
    if (checking || stopped || topics.size === 0) return
    const relay = ring.current
    checking = true
    try {
      await filter(FILTER.ping, [])
    } catch (error) {
      console.warn('[desktop-waku] health_failed', { message: messageOf(error) })
      // A ping that fails after a switch concerns the relay that was left, so the new one is not
      // blamed.
      if (!stopped && relay === ring.current) events.lost(false, false)
    } finally {
      checking = false
    }
  }

  async function push(requestId: string, rpc: Uint8Array): Promise<void> {
    const answer = pushRpc.decode(await request(LIGHT_PUSH, rpc))
    if (answer.requestId !== requestId || !answer.response) {
      throw new DesktopTransportError('ERR_WAKU_RESPONSE', 'publish')
    }
    const { isSuccess, info } = answer.response
    // The relay's `info` becomes the error code, so the code can be arbitrary text.
    if (!isSuccess) throw new DesktopTransportError(info || 'ERR_WAKU_REJECTED', 'publish')
  }

  async function halt(): Promise<void> {
    clearInterval(timer)
    node?.removeEventListener('peer:disconnect', onDisconnect)
    await node?.stop()
  }

  return {
    start(signal) {
      // Set before `begin`, because `within` and `ended` read it.
      session = signal
      starting = begin(signal)
      return starting
    },

    async stop() {
      // Set before the first await, so that dials and disconnects still under way no longer touch
      // the ring or raise events.
      stopped = true
      topics.clear()
      await halt()
      await starting?.catch((error) => {
        console.warn('[desktop-waku] start_cancelled', { message: messageOf(error) })
      })
      await halt() // again, for the node and the timer that the start has made meanwhile
    },

    async publish(contentTopic, payload, { ephemeral, version }) {
      assertReady()
      const requestId = randomUUID()
      // Milliseconds times 1e6 gives nanoseconds.
      const message = { payload, contentTopic, version, timestamp: Date.now() * 1e6, ephemeral }
      const rpc = pushRpc.encode({ requestId, request: { pubsubTopic: PUBSUB_TOPIC, message } })
      // Exactly 1,048,576 bytes still pass. The check stands outside the `try`, so an oversized
      // message never causes a change of relay.
      if (rpc.length > MAX_FRAME) {
        throw new DesktopTransportError('ERR_WAKU_MESSAGE_SIZE', 'publish')
      }
      const target = ring.current
      try {
        await push(requestId, rpc)
      } catch (error) {
        // Moving on helps later publishes only: this message is not sent again here, and the
        // caller gets the error.
        if (options.mayFailOver?.(error)) failOver(target)
        throw error
      }
    },

    async subscribe(topic, maySwitch) {
      // Added before the request, so that a relay change during the wait is already reported as a
      // loss.
      topics.add(topic)
      const target = ring.current
      try {
        await filter(FILTER.subscribe, [topic])
      } catch (error) {
        // The error is dropped if the current relay has changed meanwhile or `failOver` changes it
        // now, since the topic is then asked for again below.
        if (target === ring.current && !(maySwitch && failOver(target))) throw error
      }
      const next = ring.current
      if (next === target) return
      await filter(FILTER.subscribe, [topic])
      // One repeat is all there is. If A gave way to B and B to C during the second request, the
      // subscription sits at a relay no longer in use.
      if (next !== ring.current) {
        throw new DesktopTransportError('ERR_WAKU_TARGET_CHANGED', 'subscribe')
      }
    },

    async unsubscribe(topic) {
      // Removed first, so the topic stops counting even if the relay cannot be told.
      topics.delete(topic)
      await filter(FILTER.unsubscribe, [topic])
    },
  }
}

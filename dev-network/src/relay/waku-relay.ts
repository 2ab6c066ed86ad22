import { identify } from '@libp2p/identify'
import { mplex } from '@libp2p/mplex'
import { noise } from '@libp2p/noise'
import { ping } from '@libp2p/ping'
import { tcp } from '@libp2p/tcp'
import { lpStream } from '@libp2p/utils'
import { yamux } from '@libp2p/yamux'
import { createLibp2p, type Libp2pOptions } from 'libp2p'
import { decode, encode, type Schema } from '../lib/protobuf.ts'
import { type Connection, createSubscriber, type Subscriber } from './subscriber.ts'
import {
  CLUSTER,
  FILTER_REQUEST,
  FILTER_RESPONSE,
  FILTER_SUBSCRIBE,
  LIGHT_PUSH,
  MAX_FRAME,
  METADATA,
  METADATA_RPC,
  PUBSUB_TOPIC,
  PUSH_RPC,
  SHARD,
  type WakuMessage,
} from './waku-frames.ts'

/** What becomes of a push: accepted, refused with a code, or never answered. */
export type PushOutcome =
  { readonly accepted: true } | { readonly refused: string } | 'silent' | 'cut'

export interface WakuRelayOptions {
  readonly port: number
  readonly privateKey: Libp2pOptions['privateKey']
  push(message: WakuMessage): Promise<PushOutcome>
}

export type WakuRelay = Awaited<ReturnType<typeof startWakuRelay>>

const PING = 0
const SUBSCRIBE = 1
const UNSUBSCRIBE = 2
const UNSUBSCRIBE_ALL = 3

/** One relay of the network: takes light pushes and hands messages to those who subscribed. */
export async function startWakuRelay({ port, privateKey, push }: WakuRelayOptions) {
  const subscribers = new Map<string, Subscriber>()
  const node = await createLibp2p({
    privateKey,
    addresses: { listen: [`/ip4/127.0.0.1/tcp/${port}`] },
    transports: [tcp()],
    connectionEncrypters: [noise()],
    streamMuxers: [yamux(), mplex()],
    connectionManager: { maxConnections: 1000, inboundConnectionThreshold: 1000 },
    nodeInfo: { userAgent: 'quorl-dev-relay' },
    services: { identify: identify(), ping: ping() },
  })

  /**
   * A client that was stopped hard comes back under the same name while its old connection still
   * looks alive: the newest connection is the one that counts.
   */
  function subscriberOn(connection: Connection): Subscriber {
    const peer = connection.remotePeer.toString()
    const known = subscribers.get(peer)
    if (known?.connection === connection) return known
    if (known && known.connection.timeline.open > connection.timeline.open) return known
    const subscriber = createSubscriber(connection)
    subscribers.set(peer, subscriber)
    connection.addEventListener('close', () => {
      if (subscribers.get(peer) === subscriber) subscribers.delete(peer)
    })
    return subscriber
  }

  /** One request, one answer, each on a stream of its own; no answer leaves the stream open. */
  async function answer<S extends Schema>(
    protocol: string,
    request: S,
    reply: (
      request: ReturnType<typeof decode<S>>,
      connection: Connection,
    ) => Promise<Uint8Array | 'silent' | 'cut'>,
  ): Promise<void> {
    const handler = async (stream: Parameters<typeof lpStream>[0], connection: Connection) => {
      const frames = lpStream(stream, { maxDataLength: MAX_FRAME })
      try {
        const bytes = await reply(decode(request, (await frames.read()).subarray()), connection)
        if (bytes === 'silent') return
        if (bytes === 'cut') throw new Error('the connection is to break here')
        await frames.write(bytes)
        await stream.close()
      } catch (error) {
        stream.abort(error instanceof Error ? error : new Error(String(error)))
      }
    }
    await node.handle(protocol, handler, { maxInboundStreams: 1024 })
  }

  await answer(METADATA, {}, async () =>
    encode(METADATA_RPC, { clusterId: CLUSTER, shards: [SHARD] }),
  )

  await answer(FILTER_SUBSCRIBE, FILTER_REQUEST, async (request, connection) => {
    const { topics } = subscriberOn(connection)
    const { requestId, type = PING, contentTopics = [] } = request
    const respond = (statusCode: number, statusDesc: string) =>
      encode(FILTER_RESPONSE, { requestId, statusCode, statusDesc })

    if (type === PING)
      return topics.size > 0 ? respond(200, 'OK') : respond(404, 'no subscriptions')
    if (type === UNSUBSCRIBE_ALL) topics.clear()
    else if (request.pubsubTopic !== PUBSUB_TOPIC || contentTopics.length === 0) {
      return respond(400, 'another pubsub topic, or no content topic')
    } else if (type === SUBSCRIBE) for (const topic of contentTopics) topics.add(topic)
    else if (type === UNSUBSCRIBE) for (const topic of contentTopics) topics.delete(topic)
    else return respond(400, 'an unknown type of request')
    return respond(200, 'OK')
  })

  await answer(LIGHT_PUSH, PUSH_RPC, async ({ requestId, request }) => {
    const respond = (isSuccess: boolean, info?: string) =>
      encode(PUSH_RPC, { requestId, response: { isSuccess, info } })

    if (!request?.message) return respond(false, 'ERR_BAD_REQUEST')
    if (request.pubsubTopic !== PUBSUB_TOPIC) return respond(true)
    const outcome = await push(request.message)
    if (typeof outcome === 'string') return outcome
    return 'refused' in outcome ? respond(false, outcome.refused) : respond(true)
  })

  return {
    peerId: node.peerId.toString(),
    address: String(node.getMultiaddrs()[0]),
    get clients() {
      return node.getConnections().length
    },

    /** Queues the message for everyone who subscribed its topic here. */
    deliver(message: WakuMessage): void {
      for (const subscriber of subscribers.values()) subscriber.deliver(message)
    },

    /** As after a restart that the clients did not notice. */
    forgetSubscriptions(): void {
      for (const { topics } of subscribers.values()) topics.clear()
    },

    close: async (): Promise<void> => node.stop(),
  }
}

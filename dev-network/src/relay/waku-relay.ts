import { encode } from '../lib/protobuf.ts'
import { createSubscriptions } from './subscriptions.ts'
import {
  CLUSTER,
  FILTER_REQUEST,
  FILTER_SUBSCRIBE,
  LIGHT_PUSH,
  METADATA,
  METADATA_RPC,
  PUBSUB_TOPIC,
  PUSH_RPC,
  SHARD,
  type WakuMessage,
} from './waku-frames.ts'
import { createWakuNode, type PrivateKey, serve } from './waku-node.ts'

/** What becomes of a push: accepted, refused with a code, never answered, or cut off. */
export type PushOutcome =
  { readonly accepted: true } | { readonly refused: string } | 'silent' | 'cut'

export interface WakuRelayOptions {
  /** 0 takes a free one. */
  readonly port: number
  readonly privateKey: PrivateKey
  push(message: WakuMessage): Promise<PushOutcome>
  /** Whether this member of a group does not get what comes for it now. */
  isLost(account: string, topic: string): boolean
}

export type WakuRelay = Awaited<ReturnType<typeof startWakuRelay>>

/** One relay of the network: takes light pushes and hands messages to those who subscribed. */
export async function startWakuRelay({ port, privateKey, push, isLost }: WakuRelayOptions) {
  const subscriptions = createSubscriptions(isLost)

  async function open(at: number) {
    const node = await createWakuNode(at, privateKey)
    await serve(node, METADATA, {}, async () =>
      encode(METADATA_RPC, { clusterId: CLUSTER, shards: [SHARD] }),
    )
    await serve(node, FILTER_SUBSCRIBE, FILTER_REQUEST, subscriptions.answer)
    await serve(node, LIGHT_PUSH, PUSH_RPC, async ({ requestId, request }) => {
      const respond = (isSuccess: boolean, info?: string) =>
        encode(PUSH_RPC, { requestId, response: { isSuccess, info } })

      if (!request?.message) return respond(false, 'ERR_BAD_REQUEST')
      if (request.pubsubTopic !== PUBSUB_TOPIC) return respond(true)
      const outcome = await push(request.message)
      if (typeof outcome === 'string') return outcome
      return 'refused' in outcome ? respond(false, outcome.refused) : respond(true)
    })
    return node
  }

  let node = await open(port)
  const [address] = node.getMultiaddrs()
  const taken = Number(/\/tcp\/(\d+)/.exec(String(address))?.[1])

  return {
    peerId: node.peerId.toString(),
    address: String(address),
    port: taken,
    get clients() {
      return node.getConnections().length
    },

    /** Queues the message for everyone who subscribed its topic here. */
    deliver: subscriptions.deliver,

    /** Whether somebody has subscribed the topic here. */
    hears: subscriptions.hears,

    /** As after a restart that the clients did not notice. */
    forgetSubscriptions: subscriptions.forget,

    stop: async (): Promise<void> => node.stop(),

    /** Comes back at the same address, under the same name. */
    async restart(): Promise<void> {
      await node.stop()
      node = await open(taken)
    },
  }
}

import { type LengthPrefixedStream, lpStream } from '@libp2p/utils'
import { encode } from '../lib/protobuf.ts'
import { FILTER_PUSH, MESSAGE_PUSH, PUBSUB_TOPIC, type WakuMessage } from './waku-frames.ts'
import type { Connection } from './waku-node.ts'

export type Subscriber = ReturnType<typeof createSubscriber>

/** One client's subscriptions, and the messages on their way to it, in order. */
export function createSubscriber(connection: Connection) {
  const topics = new Set<string>()
  const waiting: Uint8Array[] = []
  let frames: LengthPrefixedStream | undefined
  let sending = false

  async function send(): Promise<void> {
    sending = true
    try {
      for (let next = waiting.shift(); next; next = waiting.shift()) {
        frames ??= lpStream(await connection.newStream(FILTER_PUSH))
        await frames.write(next)
      }
    } catch {
      // The client takes pushes from another relay, or is gone. It subscribes again if it wants.
      frames = undefined
      waiting.length = 0
      topics.clear()
    } finally {
      sending = false
    }
  }

  return {
    connection,
    topics,

    deliver(message: WakuMessage): void {
      if (!topics.has(message.contentTopic ?? '')) return
      waiting.push(encode(MESSAGE_PUSH, { message, pubsubTopic: PUBSUB_TOPIC }))
      if (!sending) void send()
    },
  }
}

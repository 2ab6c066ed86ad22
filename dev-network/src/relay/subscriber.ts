import { lpStream } from '@libp2p/utils'
import { accountOf } from '../lib/addresses.ts'
import { encode } from '../lib/protobuf.ts'
import { FILTER_PUSH, MESSAGE_PUSH, PUBSUB_TOPIC, type WakuMessage } from './waku-frames.ts'
import type { Connection } from './waku-node.ts'

export type Subscriber = ReturnType<typeof createSubscriber>

/** One client's subscriptions, and the messages on their way to it, in order. */
export function createSubscriber(connection: Connection) {
  const topics = new Set<string>()
  const waiting: Uint8Array[] = []
  let sending = false

  /** A stream is not kept for later messages. Those that wait together share one, to stay in order. */
  async function sendWaiting(): Promise<void> {
    const stream = await connection.newStream(FILTER_PUSH)
    const frames = lpStream(stream)
    for (let next = waiting.shift(); next; next = waiting.shift()) await frames.write(next)
    await stream.close()
  }

  async function send(): Promise<void> {
    sending = true
    try {
      while (waiting.length > 0) await sendWaiting()
    } catch {
      // The client takes pushes from another relay, or is gone. It subscribes again if it wants.
      waiting.length = 0
      topics.clear()
    } finally {
      sending = false
    }
  }

  return {
    connection,
    topics,

    /** Whose inbox it listens to. */
    account: (): string | undefined => [...topics].map(accountOf).find(Boolean),

    deliver(message: WakuMessage): void {
      if (!topics.has(message.contentTopic ?? '')) return
      waiting.push(encode(MESSAGE_PUSH, { message, pubsubTopic: PUBSUB_TOPIC }))
      if (!sending) void send()
    },
  }
}

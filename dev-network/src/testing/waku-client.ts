import { noise } from '@libp2p/noise'
import { tcp } from '@libp2p/tcp'
import { LengthPrefixedDecoder, lpStream } from '@libp2p/utils'
import { multiaddr } from '@multiformats/multiaddr'
import { createLibp2p, type Libp2pOptions } from 'libp2p'
import { decode, encode } from '../lib/protobuf.ts'
import {
  FILTER_PUSH,
  FILTER_REQUEST,
  FILTER_RESPONSE,
  FILTER_SUBSCRIBE,
  LIGHT_PUSH,
  MESSAGE_PUSH,
  PUBSUB_TOPIC,
  PUSH_RPC,
  type WakuMessage,
} from '../relay/waku-frames.ts'
import { MUXERS } from '../relay/waku-node.ts'

/** A bare client of one relay, for tests of the relay itself. */
export async function connectWaku(
  address: string,
  onMessage: (message: WakuMessage) => void = () => {},
  privateKey?: Libp2pOptions['privateKey'],
  muxer: keyof typeof MUXERS = 'yamux',
) {
  const node = await createLibp2p({
    privateKey,
    transports: [tcp()],
    connectionEncrypters: [noise()],
    streamMuxers: [MUXERS[muxer]],
  })
  await node.handle(FILTER_PUSH, async (stream) => {
    const frames = new LengthPrefixedDecoder()
    for await (const chunk of stream) {
      for (const frame of frames.decode(chunk)) {
        const { message } = decode(MESSAGE_PUSH, frame.subarray())
        if (message) onMessage(message)
      }
    }
    await stream.close()
  })
  const connection = await node.dial(multiaddr(address))

  async function request(protocol: string, bytes: Uint8Array): Promise<Uint8Array> {
    const stream = await connection.newStream(protocol, { maxOutboundStreams: 1000 })
    const frames = lpStream(stream)
    await frames.write(bytes)
    const reply = (await frames.read()).subarray()
    await stream.close()
    return reply
  }

  async function filter(type: number, ...contentTopics: string[]): Promise<number | undefined> {
    const query = { requestId: 'f', type, pubsubTopic: PUBSUB_TOPIC, contentTopics }
    const reply = await request(FILTER_SUBSCRIBE, encode(FILTER_REQUEST, query))
    return decode(FILTER_RESPONSE, reply).statusCode
  }

  return {
    ping: () => filter(0),
    subscribe: (topic: string) => filter(1, topic),
    unsubscribe: (topic: string) => filter(2, topic),

    /** Nothing when the relay accepted the message, else the reason that it gave. */
    async push(contentTopic: string, payload: Uint8Array): Promise<string | undefined> {
      const message = { payload, contentTopic, ephemeral: true }
      const query = { requestId: 'p', request: { pubsubTopic: PUBSUB_TOPIC, message } }
      const { response } = decode(PUSH_RPC, await request(LIGHT_PUSH, encode(PUSH_RPC, query)))
      return response?.isSuccess ? undefined : response?.info
    },

    close: async (): Promise<void> => node.stop(),
  }
}

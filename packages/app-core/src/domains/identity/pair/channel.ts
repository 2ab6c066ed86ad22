import type { SealedPairGrant } from '@quorl/crypto-app-sdk'
import { asRecord, messageOf, parseJson, utf8 } from '../../../lib/index.ts'

/** What pairing needs of the Waku transport. */
export interface PairTransport {
  connect(): Promise<void>
  disconnect(): Promise<void>
  publish(topic: string, payload: Uint8Array, options: { ephemeral: boolean }): Promise<void>
  subscribe(topic: string, listener: (payload: Uint8Array) => void): () => void
}

/** A sealed grant on its way to the device that showed the offer. */
export interface PairChannelMessage extends SealedPairGrant {
  /** Senders may add it; no receiver reads it. */
  readonly method?: string
}

/** Nobody keeps what passes here, and the new device may begin to listen a moment later. */
const SENT_AGAIN_MS = [1500, 3500, 6000, 9000, 13_000]

export const pairTopic = (channelId: string): string => `/kestro/pair/${channelId}`

export function decodePairMessage(payload: Uint8Array): PairChannelMessage | null {
  const { channelId, d1EphPub, ciphertext } = asRecord(parseJson(new TextDecoder().decode(payload)))
  const isWhole =
    typeof channelId === 'string' && typeof d1EphPub === 'string' && typeof ciphertext === 'string'
  return isWhole ? { channelId, d1EphPub, ciphertext } : null
}

export const publishPairMessage = (
  transport: PairTransport,
  message: PairChannelMessage,
  method?: string,
): Promise<void> => {
  const payload = utf8(JSON.stringify(method ? { ...message, method } : message))
  return transport.publish(pairTopic(message.channelId), payload, { ephemeral: true })
}

export const subscribePairMessage = (
  transport: PairTransport,
  channelId: string,
  listener: (message: PairChannelMessage) => void,
): (() => void) =>
  transport.subscribe(pairTopic(channelId), (payload) => {
    const message = decodePairMessage(payload)
    if (message?.channelId === channelId) listener(message)
  })

/** Fails when the grant did not go out at all; it goes out again a few times in any case. */
export async function publishPairChannel(
  transport: PairTransport | undefined,
  isConnected: () => Promise<boolean>,
  message: PairChannelMessage,
  method?: string,
): Promise<void> {
  if (!transport) throw new Error('relay-service 未启动,无法发配对消息')
  if (!(await isConnected())) throw new Error('消息通道连接较慢,请检查网络后重试')
  await publishPairMessage(transport, message, method)
  const sendAgain = () =>
    publishPairMessage(transport, message, method).catch((error) =>
      console.warn('[relay-service] 配对授权补发失败(忽略):', messageOf(error)),
    )
  for (const delay of SENT_AGAIN_MS) setTimeout(sendAgain, delay)
}

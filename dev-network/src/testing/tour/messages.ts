import { fromHex } from '../../lib/bytes.ts'
import type { ServiceNetwork } from '../../network.ts'
import { connectWaku } from '../waku-client.ts'
import { BOTH } from './records.ts'
import { A, B, b64, n, type Step, timestamp } from './steps.ts'

const DEV = 'd1'.repeat(16)

/** Content, sender, receiver, device and number 1, and the clock at 5 ms with a counter of 2. */
const HEAD = `0a01c0 1210${B} 1a10${A} 2a14 0a10${DEV} 1001 3204 0805 1002`
/** With a hash, the type 3, and the device that acknowledges. */
const RECEIPT = `${HEAD} 420101 6803 820101d2`
/** With the receipt as its anchor, another hash and the type 10. */
const REACTION = `${HEAD} 3a14 0a10${DEV} 1001 420102 680a`

const messageId = { senderDeviceId: b64(DEV), senderSeq: '1' }
const stored = {
  messageContent: b64('c0'),
  sender: b64(B),
  receiver: b64(A),
  messageId,
  hlc: { physicalTime: '5', logicalCounter: 2 },
  serverTimestamp: timestamp,
  messageStored: true,
}
const pull = { did: b64(A), deviceId: b64(DEV), sessionId: b64(BOTH), limit: 50 }
const maxPullIndex = { hlc: b64(`${n(5)}0002`), ...messageId, arrival: '1' }

/** Bob sends two messages through the relay at once; the steps read them from the store. */
export async function messageSteps({ services }: ServiceNetwork): Promise<Step[]> {
  const client = await connectWaku(services.relayPeer)
  for (const message of [RECEIPT, REACTION]) {
    await client.push(`/im/1/0x${A}/proto`, fromHex(message.replaceAll(' ', '')))
  }
  await client.close()

  const receipt = { ...stored, messageHash: b64('01'), messageType: 'MESSAGE_TYPE_DELIVERED' }
  const reaction = {
    ...stored,
    anchorMsgId: messageId,
    messageHash: b64('02'),
    messageType: 'MESSAGE_TYPE_REACTION',
  }
  return [
    {
      path: '/v1/messages',
      at: BOTH,
      body: pull,
      answer: { messages: [receipt], maxPullIndex, reachedEnd: true },
    },
    {
      path: '/v1/messages',
      at: BOTH,
      body: { ...pull, startToPullIndex: maxPullIndex },
      answer: { messages: [], maxPullIndex, reachedEnd: true },
    },
    {
      path: '/v1/reactions/list',
      at: BOTH,
      body: { targetMsgId: b64(DEV + n(1)), addr: b64(BOTH), scope: 's' },
      answer: { reactions: [reaction] },
    },
  ]
}

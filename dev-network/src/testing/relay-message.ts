import { sha256, u64 } from '../lib/bytes.ts'
import { encode } from '../lib/protobuf.ts'
import { RELAY_MESSAGE, type RelayMessage } from '../store/relay-message.ts'

const senderDeviceId = new Uint8Array(16).fill(0xd1)

/** A text as the relay sees it, from a device that has sent others before. */
export const textMessage = (
  sender: Uint8Array,
  receiver: Uint8Array,
  seq: number,
  groupId?: Uint8Array,
): Uint8Array =>
  encode(RELAY_MESSAGE, {
    messageContent: new Uint8Array(600),
    sender,
    receiver,
    messageId: { senderDeviceId, senderSeq: BigInt(seq), groupId },
    hlc: { physicalTime: BigInt(1000 + seq) },
    messageHash: sha256(u64(seq)),
    messageType: 2,
  } satisfies RelayMessage)

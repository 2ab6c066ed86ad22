import {
  asList,
  asNumber,
  asRecord,
  asText,
  b64ToBytes,
  bytesToB64,
  type HlcValue,
  type JsonRecord,
} from '../lib/index.ts'
import {
  type AckMark,
  type Bundle,
  decodeBundle,
  type Hello,
  MSG_TYPE,
} from '../lib/proto/index.ts'
import { createLanes, type Lanes } from './http/index.ts'
import type { StorePorts } from './store/index.ts'

/** Discarded by whoever receives it. */
export const UNKNOWN_MSG_TYPE = -1

/** Stores name the types that live messages number: one that is missing here is lost in a pull. */
const MSG_TYPE_NAMES: Readonly<Record<string, number>> = {
  ...MSG_TYPE,
  CALL_INVITE_AUDIO: 18,
  CALL_INVITE_VIDEO: 19,
  CALL_RINGING: 20,
  CALL_ACCEPT: 21,
  CALL_REJECT: 22,
  CALL_BUSY: 23,
  CALL_CANCEL: 24,
  CALL_HANGUP: 25,
  CALL_MISSED: 26,
  CALL_GROUP_INVITE_AUDIO: 27,
  CALL_GROUP_INVITE_VIDEO: 28,
  CALL_GROUP_REKEY: 29,
  CALL_GROUP_CTRL: 30,
}

/** Where to go on; it goes back to the store as it came. */
export type PullIndex = JsonRecord

export interface PullRequest {
  /** The ids and the address in base64. */
  readonly did: string
  readonly deviceId: string
  readonly sessionId: string
  readonly startToPullIndex?: PullIndex
  readonly limit: number
  readonly group?: true
}

export interface PullReply {
  readonly messages: readonly JsonRecord[]
  readonly maxPullIndex?: PullIndex
  readonly reachedEnd: boolean
}

export interface ReactionRequest {
  /** The device id and the number of the message in 24 bytes, and the address, in base64. */
  readonly targetMsgId: string
  readonly addr: string
  /** A one-to-one conversation, or a group. */
  readonly scope: 's' | 'g'
}

export interface ReactionReply {
  readonly reactions: readonly JsonRecord[]
}

/** A one-to-one message as the engine handles it. */
export interface PulledMessage {
  readonly sender: Uint8Array
  readonly receiver: Uint8Array
  readonly deviceId: Uint8Array
  readonly seq: number
  readonly hlc: HlcValue
  readonly timestamp: number
  readonly serverTimestamp: number
  readonly messageType: number
  readonly helloParams?: Hello
  readonly messageHash?: Uint8Array
  readonly ackMarks?: readonly AckMark[]
  readonly bundle: Bundle
}

const bytesOf = (value: unknown) => b64ToBytes(asText(value))
const bytesIn = (value: unknown) => (value ? bytesOf(value) : undefined)

/** The place right behind one message. */
export const encodeCursor = (
  hlc10: Uint8Array,
  senderDeviceId: Uint8Array,
  senderSeq: number,
): PullIndex => ({
  hlc: bytesToB64(hlc10),
  senderDeviceId: bytesToB64(senderDeviceId),
  senderSeq: String(senderSeq),
})

export function parseHello(value: unknown): Hello | undefined {
  if (!value) return
  const { ik, spk, opk } = asRecord(value)
  return { ik: bytesIn(ik), spk: bytesIn(spk), opk: bytesIn(opk) }
}

function parseAckMarks(value: unknown): AckMark[] | undefined {
  const marks = asList(value).map((mark) => {
    const { senderDeviceId, watermarkSeq } = asRecord(mark)
    return { senderDeviceId: bytesOf(senderDeviceId), watermarkSeq: asNumber(watermarkSeq) }
  })
  return marks.length > 0 ? marks : undefined
}

export type MessageGateway = ReturnType<typeof createMessageGateway>

/** What a store kept while the device was away. Nobody waits for it, so it leaves room for others. */
export function createMessageGateway({
  postProto,
  inBackgroundLane,
}: Pick<StorePorts, 'postProto' | 'inBackgroundLane'>) {
  /**
   * By account. On a slow line a page takes minutes: no account that is opened meanwhile stands behind it,
   * nor do reads that somebody waits for.
   */
  const pullLanes = new Map<string, Lanes>()
  const warned = new Set<string>()

  function parseMsgType(value: unknown): number {
    const text = asText(value)
    const name = text.replace(/^MESSAGE_TYPE_/, '')
    if (Object.hasOwn(MSG_TYPE_NAMES, name)) return MSG_TYPE_NAMES[name]
    const number = Number(text)
    if (Number.isFinite(number)) return number
    if (!warned.has(text)) {
      warned.add(text)
      console.warn(
        `[store] ⚠️ 不认识的 message_type 枚举名 "${text}" —— 已按未知处理(不会渲染成聊天气泡)。若它是新加的类型,请补进 MSG_TYPE_NAMES,否则这类消息只会被丢弃。`,
      )
    }
    return UNKNOWN_MSG_TYPE
  }

  return {
    async pullMessages(base: string, request: PullRequest): Promise<PullReply> {
      const inPullLane = pullLanes.get(request.did) ?? createLanes()
      pullLanes.set(request.did, inPullLane)
      const { messages, maxPullIndex, reachedEnd } = await inPullLane(base, () =>
        postProto(base, '/v1/messages', { ...request }, { isLong: true }),
      )
      return {
        messages: asList(messages).map(asRecord),
        ...(maxPullIndex ? { maxPullIndex: asRecord(maxPullIndex) } : {}),
        reachedEnd: reachedEnd === true,
      }
    },

    async listReactions(base: string, request: ReactionRequest): Promise<ReactionReply> {
      const { reactions } = await inBackgroundLane(base, () =>
        postProto(base, '/v1/reactions/list', { ...request }),
      )
      return { reactions: asList(reactions).map(asRecord) }
    },

    parseMsgType,

    parsePulled(message: JsonRecord): PulledMessage {
      const { senderDeviceId, senderSeq } = asRecord(message.messageId)
      const { physicalTime, logicalCounter } = asRecord(message.hlc)
      return {
        sender: bytesOf(message.sender),
        receiver: bytesOf(message.receiver),
        deviceId: bytesOf(senderDeviceId),
        seq: asNumber(senderSeq),
        hlc: { l: asNumber(physicalTime), c: asNumber(logicalCounter) },
        timestamp: asNumber(message.timestamp),
        serverTimestamp: asNumber(message.serverTimestamp),
        messageType: parseMsgType(message.messageType),
        helloParams: parseHello(message.helloParams),
        messageHash: bytesIn(message.messageHash),
        ackMarks: parseAckMarks(message.ackMarks),
        bundle: decodeBundle(bytesOf(message.messageContent)),
      }
    },
  }
}

import type { MessageGateway, PulledMessage } from '../../../../gateways/index.ts'
import {
  bytesToHex,
  cmpMessage,
  type JsonRecord,
  MAX_OFFSET_MS,
  type MessageOrder,
  messageOf,
} from '../../../../lib/index.ts'
import { decodeBundle, encodeBundle, type Message, MSG_TYPE } from '../../../../lib/proto/index.ts'
import { bytesToDid } from '../wire/index.ts'

/** A one-to-one message as it came, live or from a store. */
export type ParsedMessage = PulledMessage

export type FailReason =
  /** The key of the sender's account, or the certificate of its device, could not be had. */
  | 'no-ik'
  /** The sessions cannot be read now. */
  | 'storage'
  /** It opens a session with a one-time prekey that is not here. */
  | 'opk-gone'
  | 'crypto'
  | 'no-session'
  /** The account that it names did not send it. */
  | 'forged'

/** A message whose turn has come. */
export interface ReceivedMessage extends ParsedMessage {
  /** Names it on this device. */
  readonly id: string
  readonly plaintext: Uint8Array | null
  readonly failReason?: FailReason
}

/** What senders, receipts and reactions call a message. */
export const messageIdOf = ({ deviceId, seq }: Pick<ParsedMessage, 'deviceId' | 'seq'>): string =>
  `${bytesToHex(deviceId)}:${seq}`

export const isFrom = ({ sender }: Pick<ParsedMessage, 'sender'>, did16: Uint8Array): boolean =>
  bytesToHex(sender) === bytesToHex(did16)

/** With whom the account exchanges the message; empty where it does not say. */
export function conversationPeer(
  message: Pick<ParsedMessage, 'sender' | 'receiver'>,
  self16: Uint8Array,
): string {
  const peer = isFrom(message, self16) ? message.receiver : message.sender
  return peer.length > 0 ? bytesToDid(peer) : ''
}

export const isReceipt = ({ messageType }: Pick<ParsedMessage, 'messageType'>): boolean =>
  messageType === MSG_TYPE.DELIVERED || messageType === MSG_TYPE.READ

/** The servers' clock where it is known: a sender's own may be wrong by hours. */
export const displayTime = ({ serverTimestamp, timestamp }: ParsedMessage): number =>
  serverTimestamp > 0 ? serverTimestamp : timestamp

export const orderOf = ({ hlc, deviceId, seq }: ParsedMessage): MessageOrder => ({
  ...hlc,
  dev: bytesToHex(deviceId),
  seq,
})

/**
 * Where the message is shown. Nobody signs its clock, and one that is years ahead would keep every
 * later message of the peer above it and above the answers: it stands where the servers saw it.
 */
export function whenShown(message: ParsedMessage): { ts: number; order: MessageOrder } {
  const { hlc, serverTimestamp } = message
  const isAhead = serverTimestamp > 0 && hlc.l - serverTimestamp > MAX_OFFSET_MS
  const order = orderOf(isAhead ? { ...message, hlc: { l: serverTimestamp, c: 0 } } : message)
  return { ts: displayTime(message), order }
}

export const sortByOrder = <M extends ParsedMessage>(messages: readonly M[]): M[] =>
  messages
    .map((message) => ({ message, ts: message.timestamp, order: orderOf(message) }))
    .sort(cmpMessage)
    .map(({ message }) => message)

/** Anybody can publish what makes no sense; it must not keep a store's other messages from coming. */
export const parseReadable = (
  parse: MessageGateway['parsePulled'],
  stored: readonly JsonRecord[],
): ParsedMessage[] =>
  stored.flatMap((json) => {
    try {
      return [parse(json)]
    } catch (error) {
      console.warn('[pull] unreadable message left out:', messageOf(error))
      return []
    }
  })

export const envelopeFromMessage = (message: Message): ParsedMessage => ({
  sender: message.sender,
  receiver: message.receiver,
  deviceId: message.messageId?.senderDeviceId ?? new Uint8Array(),
  seq: message.messageId?.senderSeq ?? 0,
  hlc: { l: message.hlc?.physicalTime ?? 0, c: message.hlc?.logicalCounter ?? 0 },
  timestamp: message.timestamp,
  serverTimestamp: message.serverTimestamp ?? 0,
  messageType: message.messageType ?? MSG_TYPE.UNSPECIFIED,
  helloParams: message.helloParams,
  bundle: decodeBundle(message.messageContent),
})

/** Keeps what `envelopeFromMessage` reads. */
export const messageFromEnvelope = (message: ParsedMessage): Message => ({
  messageContent: encodeBundle(message.bundle),
  sender: message.sender,
  receiver: message.receiver,
  timestamp: message.timestamp,
  serverTimestamp: message.serverTimestamp,
  messageId: { senderDeviceId: message.deviceId, senderSeq: message.seq },
  hlc: { physicalTime: message.hlc.l, logicalCounter: message.hlc.c },
  messageType: message.messageType,
  helloParams: message.helloParams,
})

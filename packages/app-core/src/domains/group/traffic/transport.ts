/*
 * Joins the normal and the privacy transport into one object and adds the way back from a store's
 * JSON to a `Message`. The JSON is untyped, so its values go through the `as...` helpers, and its
 * binary fields are decoded from base64 text by `bytesOf`.
 */
import type { MessageGateway } from '../../../gateways/index.ts'
import {
  asList,
  asNumber,
  asRecord,
  asText,
  b64ToBytes,
  type JsonRecord,
} from '../../../lib/index.ts'
import type { Message } from '../../../lib/proto/index.ts'
import { createNormalTransport } from './normal-transport.ts'
import { privacyTransport } from './privacy-transport.ts'
import type { GroupRelay } from './relay.ts'

const bytesOf = (value: unknown) => b64ToBytes(asText(value))

/** What a store answers, as the message that it once was. The store keeps back some of its fields. */
function messageFrom(pulled: JsonRecord, parseMsgType: MessageGateway['parseMsgType']): Message {
  // The nested records are opened first, so that their fields can be converted one by one below.
  const { senderDeviceId, senderSeq, groupId } = asRecord(pulled.messageId)
  const { physicalTime, logicalCounter } = asRecord(pulled.hlc)
  const ackMarks = asList(pulled.ackMarks).map((mark) => {
    const { senderDeviceId: device, watermarkSeq } = asRecord(mark)
    return { senderDeviceId: bytesOf(device), watermarkSeq: asNumber(watermarkSeq) }
  })
  // `messageHash`, which `groupWireMessage` sets, is not restored here. With no marks, `ackMarks`
  // is left out altogether instead of being an empty list, since spreading `false` adds nothing.
  return {
    messageContent: bytesOf(pulled.messageContent),
    sender: bytesOf(pulled.sender),
    receiver: bytesOf(pulled.receiver),
    timestamp: asNumber(pulled.timestamp),
    serverTimestamp: asNumber(pulled.serverTimestamp),
    messageId: {
      senderDeviceId: bytesOf(senderDeviceId),
      senderSeq: asNumber(senderSeq),
      groupId: bytesOf(groupId),
    },
    hlc: { physicalTime: asNumber(physicalTime), logicalCounter: asNumber(logicalCounter) },
    messageType: parseMsgType(pulled.messageType),
    ...(ackMarks.length > 0 && { ackMarks }),
  }
}

export type GroupTransport = ReturnType<typeof createGroupTransport>

/** Turns what groups of both kinds say into messages for relays, and such messages back. */
export const createGroupTransport = (
  relay: GroupRelay,
  { parseMsgType }: Pick<MessageGateway, 'parseMsgType'>,
) => ({
  ...createNormalTransport(relay),
  ...privacyTransport,
  // The parser is bound when the transport is created, so callers need to pass only the pulled
  // record.
  wireToGroupMessage: (pulled: JsonRecord): Message => messageFrom(pulled, parseMsgType),
})

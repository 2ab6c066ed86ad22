import type { GroupKeyRing } from '../../../crypto/index.ts'
import { did16 } from '../../../gateways/index.ts'
import {
  bytesToHex,
  type HlcValue,
  hexToBytes,
  type MessageOrder,
  messageOf,
} from '../../../lib/index.ts'
import {
  decodeGroupBundle,
  encodeGroupBundle,
  type Message,
  type MessageId,
  MSG_TYPE,
} from '../../../lib/proto/index.ts'
import type { ReceiptMark } from '../../message/chat/receipts/index.ts'
import type { PublishPort } from '../../message/chat/send/index.ts'
import { CALL_GROUP_MSG_TYPE, type CallMedia } from '../../message/chat/wire/index.ts'
import type { GroupSender } from '../engine.ts'
import { buildGroupReceiptBundle, hasGrantOf } from './bundle.ts'
import { type GroupRelay, originOf, type WireOptions } from './relay.ts'
import {
  displayTimeOf,
  groupWireMessage,
  orderOf,
  publishToGroup,
  type SendPlace,
} from './wire-message.ts'

/** An opened message of either kind of group. */
interface GroupItem {
  readonly rawGroupId: string
  /** The sending device, or in a privacy group the signing key, a colon and the number. */
  readonly id: string
  readonly text: string
  readonly raw: Uint8Array
  /** In hex. Its author has signed it and uses each once, so it tells when the message comes again. */
  readonly nonce: string
  /** As the message around it says; 0 where it says nothing. */
  readonly messageType: number
  readonly ts: number
  /** When the relay took it; 0 where it does not say. */
  readonly stampedAt: number
  readonly keyEpoch: number
  readonly order: MessageOrder
  readonly fromMe: boolean
}

export interface GroupMessageItem extends GroupItem {
  readonly senderDidHex: string
}

export interface PrivacyGroupMessageItem extends GroupItem {
  readonly senderSignPubHex: string
  readonly pseudonym: string
}

export type ParsedGroupMessage =
  | { readonly item: GroupMessageItem }
  | { readonly held: true; readonly keyEpoch: number; readonly groupId: string }
  /** Whether its sender wrote it could not be found out now. */
  | { readonly unanswered: true }
  | undefined

/**
 * Gives an account's identity key in hex, or nothing where the account has none. `fits` tells whether
 * a key that was read earlier is still the one.
 */
export type ResolveAccountIk = (
  accountHex: string,
  fits: (accountIk: string) => boolean,
) => Promise<string | undefined>

/** What every sending operation is given: over what, by whom, and where. */
export interface GroupSend extends SendPlace {
  readonly transport: PublishPort
  readonly sender: GroupSender
  readonly groupId: string
}

/** Receipts of groups are for nobody to open. */
export const isGroupReceiptType = (messageType = 0): boolean =>
  messageType === MSG_TYPE.DELIVERED || messageType === MSG_TYPE.READ

/** Messages of normal groups on their way to a relay, and back. */
export function createNormalTransport(relay: GroupRelay) {
  async function publish(
    { transport, sender, groupId, ...place }: GroupSend,
    plaintext: string | Uint8Array,
    options: WireOptions,
  ): Promise<number> {
    const built = await relay.buildGroupWireMessage(sender, groupId, place, plaintext, options)
    await publishToGroup(transport, groupId, built.message)
    return built.keyEpoch
  }

  return {
    isGroupReceiptType,

    /** All of these answer the epoch of the key that sealed the message. */
    publishGroupMessage: (send: GroupSend, text: string, mentionAll = false): Promise<number> =>
      publish(send, text, { mentionAll }),

    publishGroupReaction: (
      send: GroupSend,
      envelope: Uint8Array,
      anchorMsgId: MessageId,
    ): Promise<number> => publish(send, envelope, { messageType: MSG_TYPE.REACTION, anchorMsgId }),

    publishGroupEdit: (
      send: GroupSend,
      envelope: Uint8Array,
      anchorMsgId: MessageId,
      anchorHlc?: HlcValue,
    ): Promise<number> =>
      publish(send, envelope, { messageType: MSG_TYPE.EDIT, anchorMsgId, anchorHlc }),

    publishGroupRekey: (send: GroupSend, payload: Uint8Array): Promise<number> =>
      publish(send, payload, { messageType: CALL_GROUP_MSG_TYPE.GROUP_REKEY }),

    publishGroupInvite: (
      send: GroupSend,
      payload: Uint8Array,
      mediaType: CallMedia,
    ): Promise<number> => {
      const { GROUP_INVITE_AUDIO, GROUP_INVITE_VIDEO } = CALL_GROUP_MSG_TYPE
      const messageType = mediaType === 'video' ? GROUP_INVITE_VIDEO : GROUP_INVITE_AUDIO
      return publish(send, payload, { messageType })
    },

    async publishGroupReadReceipt(
      { transport, sender, groupId, ...place }: GroupSend,
      keyEpoch: number,
      marks: readonly ReceiptMark[],
    ): Promise<void> {
      if (marks.length === 0) return
      const bundle = buildGroupReceiptBundle(sender, groupId, keyEpoch, place.seq)
      const device = hexToBytes(sender.deviceIdHex)
      const content = encodeGroupBundle(bundle)
      const wire = { groupId, content, sender: did16(sender.did), device }
      const message = groupWireMessage(wire, place, {
        messageType: MSG_TYPE.READ,
        ackMarks: marks.map(({ deviceHex, seq }) => ({
          senderDeviceId: hexToBytes(deviceHex),
          watermarkSeq: seq,
        })),
        ackDevice: device,
      })
      await publishToGroup(transport, groupId, message)
    },

    /** Never fails: what nobody can prove to have written is dropped. */
    async parseGroupMessage(
      message: Message,
      selfDidHex: string,
      resolveIk: ResolveAccountIk,
      ring?: GroupKeyRing,
    ): Promise<ParsedGroupMessage> {
      const { messageId, messageContent, messageType = 0, serverTimestamp = 0 } = message
      if (!messageId?.groupId?.length || messageContent.length === 0) return
      const { senderHex, deviceHex, seq } = originOf(message)
      try {
        const bundle = decodeGroupBundle(messageContent)
        const fits = (accountIk: string) => hasGrantOf(bundle, accountIk)
        const answer = await resolveIk(senderHex, fits).then(
          (accountIk) => ({ accountIk }),
          () => undefined,
        )
        if (!answer) return { unanswered: true }
        if (!answer.accountIk) return

        const self = `did:vq:${selfDidHex}`
        const opened = await relay.parseGroupWireMessage(message, self, answer.accountIk, ring)
        const { keyEpoch } = bundle
        const rawGroupId = bytesToHex(bundle.groupId)
        if (opened.status === 'held') return { held: true, keyEpoch, groupId: rawGroupId }
        const item = {
          rawGroupId,
          id: `${deviceHex}:${seq}`,
          text: opened.text,
          raw: opened.raw,
          nonce: bytesToHex(bundle.nonce),
          messageType,
          ts: displayTimeOf(message),
          stampedAt: serverTimestamp,
          keyEpoch,
          order: orderOf(message, deviceHex),
          senderDidHex: senderHex,
          fromMe: senderHex === selfDidHex,
        }
        return { item }
      } catch (error) {
        console.warn('[group-transport] 群消息验签/寻址失败,丢弃:', messageOf(error))
      }
    },
  }
}

import {
  anonSignCanonical,
  anonVerifyCanonical,
  openGroupKeyWith,
  openGroupText,
  pseudonymOf,
  sealGroupKeyTo,
  sealGroupText,
} from '../../../crypto/index.ts'
import { privacyCanon } from '../../../gateways/index.ts'
import { bytesToHex, hexToBytes, messageOf, utf8 } from '../../../lib/index.ts'
import {
  decodeKeyUpdate,
  decodePrivacyGroupMessage,
  encodeKeyUpdate,
  encodePrivacyGroupMessage,
  type KeyUpdate,
  type Message,
  type MessageId,
  MSG_TYPE,
  type PrivacyGroupMessage,
} from '../../../lib/proto/index.ts'
import type { PublishPort } from '../../message/chat/send/index.ts'
import type { GroupKey, PrivacyGroupIdentity } from '../membership.ts'
import type { PrivacyGroupMessageItem } from './normal-transport.ts'
import {
  decodePrivacyReadPayload,
  type ExactReads,
  encodePrivacyReadPayload,
  type PrivacyReadReceipt,
} from './private-reads.ts'
import {
  addressOf,
  displayTimeOf,
  groupWireMessage,
  orderOf,
  publishToGroup,
  type SendPlace,
} from './wire-message.ts'

/** What every sending operation is given: over what, by whom, and where. */
export interface PrivacySend extends SendPlace {
  readonly transport: PublishPort
  readonly gk: PrivacyGroupIdentity
  readonly groupId: string
}

export type ParsedPrivacyGroupMessage =
  | { readonly item: PrivacyGroupMessageItem }
  /** Its author is proven, and the key of its epoch is not here. */
  | { readonly held: true; readonly keyEpoch: number }
  | undefined

/** Somebody has no key for the group's messages. */
export interface PrivacyKeyReq {
  readonly gid: string
  readonly signPubHex: string
}

export type KeyUpdateClaim =
  | { readonly status: 'invalid' }
  | { readonly status: 'not-recipient'; readonly groupId: string; readonly keyEpoch: number }
  | {
      readonly status: 'ok'
      readonly groupId: string
      readonly keyEpoch: number
      readonly key: Uint8Array
    }

type MaybeKey = Uint8Array | undefined

/**
 * Finds a key that is not held. `opens` tells of a candidate whether it opens the message, whose
 * author is proven by then.
 */
export type AdoptKey = (
  groupId: string,
  keyEpoch: number,
  opens: (candidate: Uint8Array) => boolean,
  authorHex: string,
) => Promise<MaybeKey>

const NOBODY = new Uint8Array()
const NONCE_BYTES = 24
/** So much of a signing key stands where others have their device's id. */
const DEVICE_BYTES = 16

const deviceOf = ({ sign }: PrivacyGroupIdentity): Uint8Array =>
  sign.publicKey.subarray(0, DEVICE_BYTES)

/** Each message is looked at for one thing after the other. */
const contents = new WeakMap<Message, PrivacyGroupMessage | undefined>()

/** Undefined where it makes no sense or names no group. */
export function privacyContentOf(message: Message): PrivacyGroupMessage | undefined {
  if (!contents.has(message)) contents.set(message, readContent(message))
  return contents.get(message)
}

function readContent({ messageContent }: Message): PrivacyGroupMessage | undefined {
  try {
    const content = decodePrivacyGroupMessage(messageContent)
    return content.groupId.length > 0 && content.signPub.length > 0 ? content : undefined
  } catch {
    return undefined
  }
}

function isSigned(content: PrivacyGroupMessage): boolean {
  const { groupId, keyEpoch, signPub, nonce, ciphertext, anonSig } = content
  const signed = privacyCanon.msg(bytesToHex(groupId), keyEpoch, signPub, nonce, ciphertext)
  return anonVerifyCanonical(signPub, signed, anonSig)
}

type Sealed = Pick<PrivacyGroupMessage, 'keyEpoch' | 'nonce' | 'ciphertext' | 'msgType'>
type Header = Parameters<typeof groupWireMessage>[2]

async function publish(
  { transport, gk, groupId, ...place }: PrivacySend,
  { keyEpoch, nonce, ciphertext, msgType }: Sealed,
  header?: Header,
): Promise<void> {
  const signPub = gk.sign.publicKey
  const signed = privacyCanon.msg(groupId, keyEpoch, signPub, nonce, ciphertext)
  const content = encodePrivacyGroupMessage({
    groupId: hexToBytes(groupId),
    groupAddr: addressOf(groupId),
    signPub,
    keyEpoch,
    nonce,
    ciphertext,
    anonSig: anonSignCanonical(gk.sign.secretKey, signed),
    msgType,
  })
  const wire = { groupId, content, sender: NOBODY, device: deviceOf(gk) }
  await publishToGroup(transport, groupId, groupWireMessage(wire, place, header))
}

const publishSealed = (
  send: PrivacySend,
  { epoch: keyEpoch, key }: GroupKey,
  plaintext: Uint8Array,
  header?: Header,
): Promise<void> =>
  publish(send, { keyEpoch, ...sealGroupText(key, plaintext, send.groupId, keyEpoch) }, header)

function isUpdateSigned(signerPub: Uint8Array, groupId: string, update: KeyUpdate): boolean {
  const { keyEpoch, entries, sigOwner } = update
  const signed = privacyCanon.keyUpdate(groupId, keyEpoch, entries)
  return signerPub.length > 0 && anonVerifyCanonical(signerPub, signed, sigOwner)
}

const entryFor = ({ entries }: KeyUpdate, boxPub: Uint8Array) =>
  entries.find((entry) => bytesToHex(entry.boxPub) === bytesToHex(boxPub))

/**
 * Messages of privacy groups on their way to a relay, and back. Nothing in them names an account or
 * a device: members are known by a signing key that each has for this group alone.
 */
export const privacyTransport = {
  publishPrivacyGroupMessage: (send: PrivacySend, key: GroupKey, text: string): Promise<void> =>
    publishSealed(send, key, utf8(text)),

  /** The store does not look inside, so the type has to stand outside, too. */
  publishPrivacyGroupReaction: (
    send: PrivacySend,
    key: GroupKey,
    envelope: Uint8Array,
    anchorMsgId: MessageId,
  ): Promise<void> =>
    publishSealed(send, key, envelope, { messageType: MSG_TYPE.REACTION, anchorMsgId }),

  publishPrivacyGroupEdit: (
    send: PrivacySend,
    key: GroupKey,
    envelope: Uint8Array,
    anchorMsgId: MessageId,
  ): Promise<void> =>
    publishSealed(send, key, envelope, { messageType: MSG_TYPE.EDIT, anchorMsgId }),

  /** Asks whoever has the group's keys for them. */
  publishPrivacyKeyReq(send: PrivacySend): Promise<void> {
    const nonce = crypto.getRandomValues(new Uint8Array(NONCE_BYTES))
    return publish(send, { keyEpoch: 0, nonce, ciphertext: NOBODY })
  },

  /** `devTag` stands for this device where the store decides whom to push. */
  async publishPrivacyReadReceipt(
    send: PrivacySend,
    marks: readonly { readonly signPub: Uint8Array; readonly seq: number }[],
    devTag?: Uint8Array,
    exact?: ExactReads,
  ): Promise<void> {
    const payload = encodePrivacyReadPayload(send.groupId, marks, exact)
    await publish(
      send,
      { ...payload, msgType: MSG_TYPE.READ },
      { messageType: MSG_TYPE.READ, ackDevice: devTag?.length ? devTag : undefined },
    )
  },

  /** `concerns` may spare the check of a receipt that is about others: it then has no marks. */
  parsePrivacyReadReceipt(
    message: Message,
    concerns: (receipt: PrivacyReadReceipt) => boolean = () => true,
  ): PrivacyReadReceipt | null {
    const content = privacyContentOf(message)
    if (content?.msgType !== MSG_TYPE.READ) return null
    const receipt = decodePrivacyReadPayload(bytesToHex(content.groupId), content)
    if (receipt && !concerns(receipt)) return { gid: receipt.gid, marks: [] }
    return receipt && isSigned(content) ? receipt : null
  },

  parsePrivacyKeyReq(message: Message): PrivacyKeyReq | null {
    const content = privacyContentOf(message)
    if (!content || content.ciphertext.length > 0 || !isSigned(content)) return null
    return { gid: bytesToHex(content.groupId), signPubHex: bytesToHex(content.signPub) }
  },

  /** Fails only where `resolveKey` or `adopt` does. */
  async parsePrivacyGroupMessage(
    message: Message,
    selfSignPubHex: string,
    resolveKey: (groupId: string, keyEpoch: number) => MaybeKey | Promise<MaybeKey>,
    adopt?: AdoptKey,
  ): Promise<ParsedPrivacyGroupMessage> {
    const content = privacyContentOf(message)
    if (!content) return
    // Before any key is looked for: nobody else's message makes this device derive one.
    if (!isSigned(content)) {
      console.warn('[group-transport] 隐私群 anon_sig 验签失败,丢弃')
      return
    }
    const { keyEpoch, nonce, ciphertext, signPub } = content
    const groupId = bytesToHex(content.groupId)
    const open = (key: Uint8Array) => openGroupText(key, nonce, ciphertext, groupId, keyEpoch)
    function opens(candidate: Uint8Array): boolean {
      try {
        open(candidate)
        return true
      } catch {
        return false
      }
    }
    const senderSignPubHex = bytesToHex(signPub)
    const key =
      (await resolveKey(groupId, keyEpoch)) ??
      (await adopt?.(groupId, keyEpoch, opens, senderSignPubHex))
    if (!key) return { held: true, keyEpoch }

    let raw: Uint8Array
    try {
      raw = open(key)
    } catch (error) {
      console.warn('[group-transport] 隐私群解密失败,丢弃:', messageOf(error))
      return
    }
    const order = orderOf(message, senderSignPubHex.slice(0, 2 * DEVICE_BYTES))
    const item = {
      rawGroupId: groupId,
      id: `${senderSignPubHex}:${order.seq}`,
      text: new TextDecoder().decode(raw),
      raw,
      nonce: bytesToHex(nonce),
      messageType: message.messageType ?? 0,
      ts: displayTimeOf(message),
      stampedAt: message.serverTimestamp ?? 0,
      keyEpoch,
      order,
      senderSignPubHex,
      pseudonym: pseudonymOf(groupId, signPub),
      fromMe: senderSignPubHex === selfSignPubHex,
    }
    return { item }
  },

  /** Gives the key to the members with these box keys. `send.gk` is any member that has it. */
  async publishKeyUpdate(
    { transport, gk, groupId, ...place }: PrivacySend,
    { epoch: keyEpoch, key }: GroupKey,
    boxPubs: readonly Uint8Array[],
  ): Promise<void> {
    const entries = boxPubs.map((boxPub) => ({ boxPub, wrap: sealGroupKeyTo(boxPub, key) }))
    const signed = privacyCanon.keyUpdate(groupId, keyEpoch, entries)
    const content = encodeKeyUpdate({
      groupId: hexToBytes(groupId),
      keyEpoch,
      entries,
      sigOwner: anonSignCanonical(gk.sign.secretKey, signed),
    })
    const wire = { groupId, content, sender: NOBODY, device: deviceOf(gk) }
    const messageType = MSG_TYPE.PRIVACY_KEY_UPDATE
    await publishToGroup(transport, groupId, groupWireMessage(wire, place, { messageType }))
  },

  /** `signerPub` must have signed it. Whether its owner may give out keys is the caller's to know. */
  claimKeyUpdate(
    { messageContent }: Message,
    box: PrivacyGroupIdentity['box'],
    signerPub: Uint8Array,
  ): KeyUpdateClaim {
    const invalid = { status: 'invalid' } as const
    let update: KeyUpdate
    try {
      update = decodeKeyUpdate(messageContent)
    } catch {
      return invalid
    }
    const { keyEpoch } = update
    const groupId = bytesToHex(update.groupId)
    if (!groupId) return invalid
    if (!isUpdateSigned(signerPub, groupId, update)) {
      const group = groupId.slice(0, 8)
      console.warn(`[group-transport] KeyUpdate sig_owner 验签失败,拒收 group=${group}`)
      return invalid
    }
    const entry = entryFor(update, box.publicKey)
    if (!entry) return { status: 'not-recipient', groupId, keyEpoch }
    try {
      return { status: 'ok', groupId, keyEpoch, key: openGroupKeyWith(box, entry.wrap) }
    } catch (error) {
      console.warn('[group-transport] KeyUpdate 开封失败,丢弃:', messageOf(error))
      return invalid
    }
  },
}

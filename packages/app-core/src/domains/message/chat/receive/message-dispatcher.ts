/*
 * Routes a decrypted one-to-one message by its type, sender and receiver to the port that handles
 * it. `mergeDecrypted` is the entry: it settles notices the account sends to itself first, then
 * calls and receipts, which can be of use without a body, and then what needs a body and a known
 * peer. Reactions and edits wait for their target by throwing when it may still come; content is
 * appended and, if it came from the peer, recorded in the receipt ledger. A rejected promise asks
 * for the message to be shown again, while a plain return ends its handling.
 */
import { type ServerClock, UNKNOWN_MSG_TYPE } from '../../../../gateways/index.ts'
import { bytesToHex, type MessageOrder, messageOf, sessionAddr } from '../../../../lib/index.ts'
import { MSG_TYPE, messageRefHex } from '../../../../lib/proto/index.ts'
import type { MessageDeps } from '../dependencies.ts'
import {
  decodeGroupReceipt,
  decodeText,
  type ReceiptLedger,
  type ReceiptMark,
} from '../receipts/index.ts'
import type { ConversationClocks } from '../send/index.ts'
import {
  bytesToDid,
  CALL_GROUP_MSG_TYPE,
  CALL_MSG_TYPE,
  decodeCallSignal,
  decodeEnvelope,
  fromEnvPreview,
  isAnyCallMessageType,
  type LinkPreview,
  type MessageEnvelope,
  REACTION_OP,
} from '../wire/index.ts'
import { type AccountSyncPorts, applyAccountSync } from './account-sync.ts'
import type { MessageSource } from './inbound-journal.ts'
import { type MergeReceiptPorts, mergeReceipt } from './merge-receipt.ts'
import {
  conversationPeer,
  displayTime,
  isFrom,
  messageIdOf,
  orderOf,
  type ReceivedMessage,
  whenShown,
} from './parsed-message.ts'

interface IncomingRow {
  readonly id: string
  readonly text: string
  readonly ts: number
  readonly order: MessageOrder
}

interface InboundCall {
  readonly messageType: number
  readonly plaintext: Uint8Array | null
  readonly peerDid: string
  readonly fromSelf: boolean
  readonly context: {
    readonly accountDid: string
    /** By which a push notice names the message. */
    readonly ref: string
    readonly source: MessageSource
    readonly receivedAt: number
  }
}

/** Where the messages of each kind go. */
export interface DispatcherPorts
  extends AccountSyncPorts,
    MergeReceiptPorts,
    Pick<ServerClock, 'serverTimeNow'>,
    Pick<ConversationClocks, 'advanceRecvHlc'>,
    Pick<ReceiptLedger, 'recordAccepted' | 'recordRejected'>,
    Pick<MessageDeps, 'chatDiag'> {
  /** On this device, by its user. */
  wasDeleted(row: Pick<IncomingRow, 'id' | 'text'>): Promise<boolean>
  /** Answers what the host's rules say about the sender. */
  appendIncomingMessage(
    peerDid: string,
    row: IncomingRow & { readonly ref: string },
  ): 'accepted' | 'rejected'
  /** What the account sent from another device. */
  appendSyncedSent(peerDid: string, row: IncomingRow & { readonly seq: number }): void
  /** Whether a message is missing that may come later. */
  lacksMessage(peerDid: string, targetId: string): Promise<boolean>
  /**
   * `peerDid` names the conversation. `reactor` is 'me' for a reaction of the own account, and
   * otherwise equals `peerDid`.
   */
  applyIncomingReaction(
    peerDid: string,
    targetId: string,
    reactor: string,
    emoji: string,
    op: 'add' | 'remove',
    order: MessageOrder,
  ): void
  applyIncomingEditByPeer(
    peerDid: string,
    targetId: string,
    newText: string,
    ts: number,
    editor: { readonly did: string; readonly deviceHex: string },
    preview: LinkPreview | undefined,
  ): void
  handleCall(call: InboundCall): Promise<unknown>
  /**
   * `kind` is null for a message that did not open.
   */
  notePushedRefDecoded(ref: string, kind: 'call' | 'other' | null): void
  rememberAuthenticatedMeetingAnswer(
    answer: { readonly meetingId: string; readonly ts: number; readonly deviceId: string },
    senderDid: string,
    deviceHex: string,
  ): void
  flushMeetingAnswers(): Promise<void>
  ingestGroupKey(sender16: Uint8Array, body: Uint8Array): Promise<void>
  onGroupKeyReq(sender16: Uint8Array, body: Uint8Array): Promise<void>
  markGroupSentRead(groupId: string, marks: readonly ReceiptMark[]): void
  /** Undefined for what is no such notice. */
  decodePrivacyLeave(
    body: Uint8Array,
  ): { readonly groupId: string; readonly signPub: string } | undefined
  applyPrivacyLeave(ownerDid: string, groupId: string, signPub: string): Promise<void>
}

/** In the log. All others are content. */
const NAMES: Readonly<Record<number, string>> = {
  [MSG_TYPE.REACTION]: '表情回应',
  [MSG_TYPE.EDIT]: '编辑',
}

/** Linked when the call is handed over, not before. */
const CALL_INVITE_TYPES: readonly number[] = [
  CALL_MSG_TYPE.INVITE_AUDIO,
  CALL_MSG_TYPE.INVITE_VIDEO,
  CALL_GROUP_MSG_TYPE.GROUP_INVITE_AUDIO,
  CALL_GROUP_MSG_TYPE.GROUP_INVITE_VIDEO,
]

const refOf = ({ deviceId, seq }: ReceivedMessage): string =>
  messageRefHex({ senderDeviceId: deviceId, senderSeq: seq })

/** One that makes no sense says nothing, and is not tried again. */
function readEnvelope(kind: string, body: Uint8Array): Partial<MessageEnvelope> {
  try {
    return decodeEnvelope(body)
  } catch (error) {
    console.warn(`[merge] ${kind} 解析失败:`, messageOf(error))
    // Without fields, `mergeReaction` and `mergeEdit` return early. Throwing instead would bring
    // the same unreadable bytes back with later pulls.
    return {}
  }
}

/** Takes every one-to-one message to the part of the program that it is for. */
export function createMessageDispatcher(ports: DispatcherPorts) {
  // Taken out of `ports` and called bare, so these functions must not depend on `this`. The same
  // holds for the ledger functions in `mergeContent`.
  const { chatDiag, serverTimeNow } = ports

  function noteCallRef(message: ReceivedMessage): void {
    const { plaintext, messageType } = message
    // An invite that did not open is not skipped: with null plaintext it goes on and is noted as
    // null.
    if (plaintext && CALL_INVITE_TYPES.includes(messageType)) return
    // Null stays null here. An empty body is still an object and therefore truthy, so it counts as
    // opened.
    const kind = plaintext && (isAnyCallMessageType(messageType) ? 'call' : 'other')
    // Linking is a side matter: if the port throws, the message must still be merged.
    try {
      ports.notePushedRefDecoded(refOf(message), kind)
    } catch (error) {
      console.warn('[relay-service] call ref link failed (ignored):', messageOf(error))
    }
  }

  async function mergeCall(
    message: ReceivedMessage,
    self16: Uint8Array,
    source: MessageSource,
  ): Promise<void> {
    const { messageType, plaintext, sender, deviceId } = message
    const fromSelf = isFrom(message, self16)
    if (fromSelf && messageType === CALL_MSG_TYPE.ACCEPT && plaintext) {
      const { signal } = decodeCallSignal(messageType, plaintext) ?? {}
      const device = bytesToHex(deviceId)
      // The device named inside the signal must be the one that sent the message. A signal naming
      // `ee…` in a message from `d1…` is not remembered, though the call is still handed over
      // below.
      if (signal?.deviceId && bytesToHex(signal.deviceId) === device) {
        const answer = { meetingId: signal.meetingId, ts: signal.ts, deviceId: device }
        ports.rememberAuthenticatedMeetingAnswer(answer, bytesToDid(sender), device)
        // Awaited before the hand-over: if the flush fails, `handleCall` is not reached and the
        // whole merge rejects.
        await ports.flushMeetingAnswers()
      }
    }
    await ports.handleCall({
      messageType,
      plaintext,
      peerDid: conversationPeer(message, self16),
      fromSelf,
      context: {
        accountDid: bytesToDid(self16),
        ref: refOf(message),
        source,
        receivedAt: serverTimeNow(),
      },
    })
  }

  /** What fails here is tried again with the next pulls, which bring the message. */
  async function awaitMessage(peerDid: string, targetId: string): Promise<void> {
    if (await ports.lacksMessage(peerDid, targetId)) throw new Error('its message is not here yet')
  }

  async function mergeReaction(
    message: ReceivedMessage,
    body: Uint8Array,
    self16: Uint8Array,
  ): Promise<void> {
    const peerDid = conversationPeer(message, self16)
    const { reaction } = readEnvelope('REACTION', body)
    if (!reaction || reaction.targetMsgId.length === 0) return
    const reactor = isFrom(message, self16) ? 'me' : peerDid
    // Any value other than REMOVE counts as adding.
    const op = reaction.op === REACTION_OP.REMOVE ? 'remove' : 'add'
    const target = decodeText(reaction.targetMsgId)
    // Must come before the port call. If the target may still arrive, this throws and the reaction
    // is left for a later pull, not applied to nothing.
    await awaitMessage(peerDid, target)
    ports.applyIncomingReaction(peerDid, target, reactor, reaction.emoji, op, orderOf(message))
  }

  async function mergeEdit(
    message: ReceivedMessage,
    body: Uint8Array,
    self16: Uint8Array,
  ): Promise<void> {
    // A missing inline body becomes the empty string, and the edit is still applied with it.
    const { anchorMsgId, bodyInline = '', linkPreview } = readEnvelope('EDIT', body)
    if (!anchorMsgId || anchorMsgId.senderDeviceId.length === 0) return
    const { senderDeviceId: deviceId, senderSeq: seq } = anchorMsgId
    const peerDid = conversationPeer(message, self16)
    // Built from the anchor, not from this message: device `d1…` with sequence number 3 gives the
    // target `d1…:3`.
    const target = messageIdOf({ deviceId, seq })
    await awaitMessage(peerDid, target)
    ports.applyIncomingEditByPeer(
      peerDid,
      target,
      bodyInline,
      displayTime(message),
      { did: bytesToDid(message.sender), deviceHex: bytesToHex(message.deviceId) },
      fromEnvPreview(linkPreview),
    )
  }

  async function mergeContent(
    message: ReceivedMessage,
    body: Uint8Array,
    self16: Uint8Array,
  ): Promise<void> {
    const { id, seq, hlc, sender, receiver, deviceId } = message
    const peerDid = conversationPeer(message, self16)
    const fromMe = isFrom(message, self16)
    // The clock is kept by the session address of the other side, so for a copy of an own message
    // the receiver is taken.
    const address = bytesToHex(sessionAddr(self16, fromMe ? receiver : sender))
    // Nobody waits for it, and a sender whose clock is far ahead is shown nevertheless.
    ports.advanceRecvHlc(address, hlc.l, hlc.c, serverTimeNow()).catch((error) => {
      console.warn('[merge] 对端时钟不采纳:', messageOf(error))
    })
    const row = { id, text: decodeText(body), ...whenShown(message) }
    // Whoever does not know that it has arrived sends it again.
    if (await ports.wasDeleted(row)) return
    // Own copies leave before the ledger, so neither `recordAccepted` nor `recordRejected` hears
    // of them.
    if (fromMe) return ports.appendSyncedSent(peerDid, { ...row, seq })

    const verdict = ports.appendIncomingMessage(peerDid, { ...row, ref: refOf(message) })
    const record = verdict === 'rejected' ? ports.recordRejected : ports.recordAccepted
    // Runs after the row was appended. If it fails, the merge rejects, and a repeated merge hands
    // `appendIncomingMessage` the same id once more.
    await record(peerDid, bytesToHex(deviceId), seq)
  }

  return {
    /** Fails where the message must be shown again later. */
    async mergeDecrypted(
      message: ReceivedMessage,
      self16: Uint8Array,
      source: MessageSource = 'store',
    ): Promise<void> {
      const { messageType, plaintext: body, sender, seq } = message
      const fromMe = isFrom(message, self16)
      // `isFrom` looks at a sender, so the receiver is passed in that place to ask whether it is
      // the own account too.
      const isNoteToSelf = fromMe && isFrom({ sender: message.receiver }, self16)
      const ownDid = bytesToDid(self16)

      const leave =
        messageType === MSG_TYPE.SYSTEM && body ? ports.decodePrivacyLeave(body) : undefined
      // A SYSTEM message that does not decode as a leave notice falls through and can end as
      // content. One that does stops here, even if somebody else sent it, and is then not applied.
      if (leave) {
        if (isNoteToSelf) await ports.applyPrivacyLeave(ownDid, leave.groupId, leave.signPub)
        return
      }
      // Returns whoever sent it, so an order from another account is neither obeyed nor shown as
      // text.
      if (messageType === MSG_TYPE.ACCOUNT_SYNC) {
        if (isNoteToSelf && body) await applyAccountSync(ports, ownDid, message, body)
        return
      }
      // Has to precede the check for a missing body, or messages that did not open would never be
      // noted.
      noteCallRef(message)
      if (isAnyCallMessageType(messageType)) return mergeCall(message, self16, source)
      if (messageType === MSG_TYPE.DELIVERED || messageType === MSG_TYPE.READ) {
        // Stands before the body check because `ackMarks` can confirm messages without any
        // plaintext. Receipts of the own account say nothing about the peer and are dropped.
        return fromMe ? undefined : mergeReceipt(ports, message)
      }
      if (!body || messageType === UNKNOWN_MSG_TYPE) return
      // Returns after logging instead of throwing, since another try would find no peer either.
      if (!conversationPeer(message, self16)) {
        const what = NAMES[messageType] ?? '内容消息'
        const ctx = { seq, type: messageType, fromMe }
        chatDiag('receive', 'info', `merge 丢弃:${what}定位不到对端`, { ctx })
        return
      }

      switch (messageType) {
        case MSG_TYPE.GROUP_KEY_DIST:
          return ports.ingestGroupKey(sender, body)
        case MSG_TYPE.GROUP_KEY_REQ:
          // A request is answered only if it is addressed to the own account; a copy of one sent
          // to somebody else is ignored.
          if (isFrom({ sender: message.receiver }, self16)) await ports.onGroupKeyReq(sender, body)
          return
        case MSG_TYPE.GROUP_READ: {
          const { groupId, marks } = decodeGroupReceipt(body)
          // What another own device has read does not mean that others have read it.
          if (!fromMe) ports.markGroupSentRead(groupId, marks)
          return
        }
        case MSG_TYPE.REACTION:
          return mergeReaction(message, body, self16)
        case MSG_TYPE.EDIT:
          return mergeEdit(message, body, self16)
        // Types without a case of their own are shown as text, so a new control type needs a case
        // here or a return further up.
        default:
          return mergeContent(message, body, self16)
      }
    },
  }
}

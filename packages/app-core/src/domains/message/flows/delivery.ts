import { ServiceError } from '../../../gateways/index.ts'
import { AppCoreError, asRecord, coreLog, type HlcValue, messageOf } from '../../../lib/index.ts'
import type { TextSendOptions } from '../chat/runtime/index.ts'
import { frameReply, parseReply } from '../frames/index.ts'
import {
  type ChatMessage,
  type Conversation,
  changeRow,
  conversationOf,
  dropRow,
  isConfirmed,
  type MessageState,
  orderOfLeavingRow,
  privacyMessageRowId,
  rowOf,
  suffixedRowId,
} from '../timeline/index.ts'

/** What the engine answers once a message is published. */
export interface SendAck {
  readonly seq: number
  /** This device, or in a privacy group the anonymous signing key. */
  readonly deviceHex: string
  readonly canonicalId?: string
}

/** Sends to a peer's DID, or to a group by its id. */
export type TextSender = (to: string, text: string, options: TextSendOptions) => Promise<SendAck>

/** Where texts wait until they are known to have left. */
export interface TextOutbox {
  enqueue(convId: string, rowId: string, text: string): void
  /** Completes when the conversation's earlier texts have left, and fails while they cannot. */
  turnOf(convId: string, rowId: string): Promise<void> | undefined
  /** The text stays queued until it is written, but holds up no other any more. */
  done(rowId: string, written?: Promise<void>): void
  rememberSeq(rowId: string, seq: number): Promise<void>
  fail(convId: string, rowId: string, reason: string): Promise<void>
}

export interface DeliveryPorts {
  writeMessage(convId: string, row: ChatMessage): void
  /** Completes when the row is stored in place of the one under its earlier id. */
  renameMessage(convId: string, earlierId: string, row: ChatMessage): Promise<void>
  /** With the name by which it is known where it comes again. */
  deleteMessage(rowId: string, name?: string): void
  /** Nothing while the engine or the privacy preferences are not ready. */
  sender(): TextSender | null | undefined
  groupSender(privacy: boolean): TextSender | null | undefined
  /** Whether a row goes with its conversation, which may take a while. */
  isBeingDeleted(convId: string, writtenAt: number): boolean
  outbox: TextOutbox
}

export function confirmedMessageId(
  { seq, deviceHex, canonicalId }: SendAck,
  privacy = false,
): string {
  if (privacy && canonicalId) return canonicalId
  if (Number.isSafeInteger(seq) && seq >= 0 && deviceHex) return `${deviceHex}:${seq}`
  throw new ServiceError('ERR_SEND_ACK_INVALID', 'Message send did not return a valid confirmation')
}

/** Anybody can send under this device's id: such a row does not stand for the own message. */
export function confirmedConversationRowId(
  ack: SendAck,
  conversation: Conversation,
  text: string,
): string {
  const privacy = conversation.kind === 'privacy'
  const id = confirmedMessageId(ack, privacy)
  const holder = rowOf(conversation, id)
  if (privacy) return privacyMessageRowId(id, text, holder)
  const isForeign = holder && !holder.fromMe && !holder.undecryptable
  return isForeign ? suffixedRowId({ id, text }) : id
}

/** Begins with the error's code, by which the outbox decides. */
export function failureReason(error: unknown): string {
  const { code, message } = asRecord(error)
  return code ? `${code}: ${message ?? ''}` : messageOf(error) || '发送失败'
}

const sentSeqOf = (error: unknown): number | undefined => {
  const { sentSeq } = asRecord(error)
  return Number.isSafeInteger(sentSeq) && Number(sentSeq) >= 0 ? Number(sentSeq) : undefined
}

interface Delivery {
  readonly conversation: Conversation
  readonly rowId: string
  readonly reuseSeq?: number
  /** For a text that leaves although its conversation is deleted: whether it still is to. */
  readonly isOnItsWay?: () => boolean
  readonly trace?: Readonly<Record<string, unknown>>
}

/** The row as it is now, if it is there; or why nothing was sent. */
export type DeliveryOutcome = { readonly sent?: ChatMessage } | { readonly failure: unknown }

interface Confirmation {
  readonly sent?: ChatMessage
  readonly written?: Promise<void>
}

/** Gives what turns the row of a text that has left into the one that others know. */
export function createConfirmation(
  state: MessageState,
  { writeMessage, renameMessage }: Pick<DeliveryPorts, 'writeMessage' | 'renameMessage'>,
): (delivery: Delivery, text: string, ack: SendAck) => Confirmation {
  /** Answers that wait for their turn name the text as the others know it. */
  function renameInAnswers(convId: string, rowId: string, id: string): void {
    const rows = conversationOf(state, convId)?.messages ?? []
    for (const { id: answerId, fromMe, status, text } of rows) {
      if (!fromMe || (status !== 'sending' && status !== 'failed')) continue
      const answer = parseReply(text)
      if (answer?.quote.id !== rowId) continue
      const renamed = frameReply(answer.text, { ...answer.quote, id })
      const row = changeRow(state, convId, answerId, (before) => ({ ...before, text: renamed }))
      if (row) writeMessage(convId, row)
    }
  }

  /** Nothing is sent where the row was deleted meanwhile, or the account's own copy came first. */
  return function confirm({ conversation, rowId }, text, ack) {
    const convId = conversation.id
    const current = conversationOf(state, convId)
    const id = confirmedConversationRowId(ack, current ?? conversation, text)
    const row = rowOf(current, rowId)
    if (!current || !row) return {}
    const holder = id === rowId ? undefined : rowOf(current, id)
    const isCopy = holder !== undefined && !holder.undecryptable
    // A receipt may have been faster than the acknowledgement.
    const status = isConfirmed(row) ? row.status : 'sent'
    const { seq: sentSeq, deviceHex: sentDev } = ack
    const sent: ChatMessage = {
      ...row,
      id,
      status,
      error: undefined,
      progress: undefined,
      sentSeq,
      sentDev,
    }
    if (isCopy) {
      dropRow(state, convId, rowId)
    } else {
      const messages = current.messages.flatMap((other) =>
        other === row ? [sent] : other === holder ? [] : [other],
      )
      state.replace(convId, (latest) => ({ ...latest, messages }))
    }
    if (id !== rowId) renameInAnswers(convId, rowId, id)
    state.noteSent({ rowId, id })
    const written = id === rowId ? undefined : renameMessage(convId, rowId, isCopy ? holder : sent)
    if (!written) writeMessage(convId, sent)
    state.persistConversation(convId)
    return { sent: isCopy ? undefined : sent, written }
  }
}

/** Hands a text to the engine, and brings row and outbox up to date with what comes of it. */
export function createDelivery(state: MessageState, ports: DeliveryPorts) {
  const { outbox, writeMessage } = ports
  const confirm = createConfirmation(state, ports)

  function keepAboveAnswers(convId: string, rowId: string, leftAt: HlcValue): void {
    const conversation = conversationOf(state, convId)
    const order = conversation && orderOfLeavingRow(conversation, rowId, leftAt)
    if (!order) return
    // Nor was it written later than that: such a time would hold the chat at the top of the list.
    const corrected = (row: ChatMessage) => ({ ...row, order, ts: Math.min(row.ts, leftAt.l) })
    const row = changeRow(state, convId, rowId, corrected)
    if (row) writeMessage(convId, row)
  }

  async function fail({ conversation, rowId }: Delivery, reason: string): Promise<void> {
    await outbox.fail(conversation.id, rowId, reason)
  }

  /** Ends in the outbox's `done` or `fail`, and never fails itself. */
  return async function deliver(delivery: Delivery): Promise<DeliveryOutcome> {
    const { conversation, rowId: id, reuseSeq, isOnItsWay, trace } = delivery
    const { groupId, did, kind } = conversation
    const label = groupId ? '[group]' : '[chat]'
    const start = performance.now()
    const ms = () => Math.round(performance.now() - start)
    function latest(): ChatMessage | undefined {
      const current = conversationOf(state, conversation.id)
      if (isOnItsWay) return isOnItsWay() ? rowOf(current ?? conversation, id) : undefined
      const row = rowOf(current, id)
      return row && !ports.isBeingDeleted(conversation.id, row.ts) ? row : undefined
    }

    const send = groupId ? ports.groupSender(kind === 'privacy') : ports.sender()
    if (!send) {
      console.warn(`${label} sender_unavailable`, { code: 'ERR_SEND_HANDLER_MISSING', id })
      const what = groupId ? 'group' : 'message'
      await fail(delivery, `ERR_SEND_HANDLER_MISSING: ${what} sender is not ready`)
      return { failure: undefined }
    }
    try {
      const turn = outbox.turnOf(conversation.id, id)
      if (turn !== undefined) await turn
      const row = latest()
      if (!row) throw new AppCoreError('ERR_MESSAGE_DELETED', 'it waited for its turn')
      const { text } = row // what it answers may have another id by now
      const ack = await send(groupId ?? did, text, {
        isWanted: () => latest() !== undefined,
        reuseSeq,
        rememberSeq: (seq) => outbox.rememberSeq(id, seq),
        noteClock: (hlc) => keepAboveAnswers(conversation.id, id, hlc),
      })
      const { sent, written } = confirm(delivery, text, ack)
      coreLog().trace('tx.ok', { id, ref: `${ack.deviceHex}:${ack.seq}`, ms: ms(), ...trace })
      outbox.done(id, written)
      return { sent }
    } catch (failure) {
      if (!latest()) {
        outbox.done(id) // deleted on its way
        return {}
      }
      const reason = failureReason(failure)
      console.warn(`${label} 发送失败:`, reason)
      coreLog().trace('tx.fail', { id, ms: ms(), err: reason.slice(0, 160), ...trace })
      const seq = sentSeqOf(failure)
      if (seq !== undefined) await outbox.rememberSeq(id, seq).catch(() => {})
      await fail(delivery, reason)
      return { failure }
    }
  }
}

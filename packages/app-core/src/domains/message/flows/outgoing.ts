import { asRecord, messageOf } from '../../../lib/index.ts'
import { identityContext } from '../../identity/accounts/index.ts'
import { isSelfRevoked } from '../chat/receive/index.ts'
import {
  type ChatMessage,
  type Conversation,
  changeRow,
  conversationOf,
  dropRow,
  type MessageState,
  rowOf,
} from '../timeline/index.ts'
import { createDelivery, type DeliveryOutcome, type DeliveryPorts } from './delivery.ts'
import { insertOwnRow, type OwnRowPorts, traceNewRow } from './own-rows.ts'

export interface OutgoingPorts extends DeliveryPorts, OwnRowPorts {
  reviveConversation(convId: string): void
  /** Until it has left, has failed or was deleted by itself. */
  isOnItsWay(rowId: string): boolean
  /** True for a file's text, which goes its own way. */
  sendExistingMedia(convId: string, text: string): boolean
  schedulePreview(convId: string, rowId: string, text: string): void
  /** Signs the account out, which exists no more. */
  revokeIdentity(): Promise<unknown>
}

/** What a text carries that was translated on its way. */
export interface LocalSend {
  readonly originalText?: string
  readonly translatedFrom?: string
  /** When the user sent it. */
  readonly ts?: number
}

type Send = (convId: string, text: string, local?: LocalSend) => void

export type OutgoingMessages = ReturnType<typeof createOutgoingMessages>

/** Shows a text at once, and sends it in the background. */
export function createOutgoingMessages(state: MessageState, ports: OutgoingPorts) {
  const { writeMessage, outbox } = ports
  const deliver = createDelivery(state, ports)
  /** By peer, where they were written to last. */
  const last = new Map<string, { convId: string; delivery: Promise<DeliveryOutcome> }>()

  const insert = (
    convId: string,
    row: Pick<ChatMessage, 'text' | 'ts' | 'status'> & LocalSend,
  ): ChatMessage | undefined => insertOwnRow(state, ports, convId, row)

  /**
   * Last words leave although their chat is deleted at once, and before whatever is written once it has
   * begun anew.
   */
  function deliverToPeer(conversation: Conversation, rowId: string): Promise<DeliveryOutcome> {
    const { id: convId, did } = conversation
    const start = () => deliver({ conversation, rowId, isOnItsWay: () => ports.isOnItsWay(rowId) })
    const before = last.get(did)
    const delivery = !before || before.convId === convId ? start() : before.delivery.then(start)
    last.set(did, { convId, delivery })
    return delivery
  }

  function send(
    convId: string,
    written: string,
    { ts = state.serverTimeNow(), ...local }: LocalSend,
  ): Promise<DeliveryOutcome> | undefined {
    const text = written.trim()
    if (text === '' || !conversationOf(state, convId)) return
    if (ports.sendExistingMedia(convId, text)) return
    ports.reviveConversation(convId)
    const row = insert(convId, { text, ts, status: 'sending', ...local })
    const conversation = conversationOf(state, convId)
    if (!row || !conversation) return
    outbox.enqueue(convId, row.id, text)
    traceNewRow(conversation, row)
    // In a group, a text that outlives its chat would bring it back.
    return conversation.groupId
      ? deliver({ conversation, rowId: row.id })
      : deliverToPeer(conversation, row.id)
  }

  function leaveIfRevoked(failure: unknown): void {
    if (!isSelfRevoked(failure, state.ownerDid ?? identityContext.auth().did)) return
    console.warn('[chat] 本账号 DID 已注销 → 清本地身份并登出,请重新创建身份')
    ports
      .revokeIdentity()
      .catch((error) => console.warn('[accounts] 被动注销清理失败:', messageOf(error)))
  }

  async function sendToPeer(convId: string, text: string, local: LocalSend): Promise<void> {
    const outcome = await send(convId, text, local)
    if (!outcome) return
    if ('failure' in outcome) leaveIfRevoked(outcome.failure)
    else if (outcome.sent) ports.schedulePreview(convId, outcome.sent.id, outcome.sent.text)
  }

  return {
    sendMessage(convId: string, text: string, local: LocalSend = {}): void {
      void sendToPeer(convId, text, local)
    },

    sendGroupMessage(convId: string, text: string, local: LocalSend = {}): void {
      if (!conversationOf(state, convId)?.groupId) return
      void send(convId, text, { ...local, ts: undefined })
    },

    /** A place is held for the text until its translation is there to be sent. */
    sendMessageAutoTranslate(
      convId: string,
      written: string,
      translate: (text: string) => Promise<{ translation: string; srcLang: string }>,
      sendTranslation: Send,
      onTranslationFailure?: (failure: unknown) => void,
    ): void {
      const text = written.trim()
      if (text === '') return
      const ts = state.serverTimeNow()
      const holder = insert(convId, { text, ts, status: 'translating' })
      if (!holder) return

      async function replaceHolder({ id }: ChatMessage): Promise<void> {
        const { translation, srcLang } = await translate(text)
        if (!rowOf(conversationOf(state, convId), id)) return // deleted: the user thought better of it
        dropRow(state, convId, id)
        ports.deleteMessage(id)
        sendTranslation(convId, translation, { originalText: text, translatedFrom: srcLang, ts })
      }

      replaceHolder(holder).catch((failure) => {
        const { at, code, message } = asRecord(failure)
        console.warn('[translate] 发送前翻译失败(消息未发出):', { at, code, message })
        const failed = changeRow(state, convId, holder.id, (row) => ({
          ...row,
          status: 'translateFailed',
        }))
        if (failed) writeMessage(convId, failed)
        onTranslationFailure?.(failure)
      })
    },
  }
}

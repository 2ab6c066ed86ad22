import { randomUUID } from 'node:crypto'
import { type AppCore, messageStateOf } from '@quorl/app-core/api'
import { type ChatMessage, contentOf, rowOf, type SentText } from '@quorl/app-core/domains/message'
import { LOCAL_SYSTEM_DEV } from '@quorl/app-core/lib'
import type { ForwardItem, ForwardView } from '../../../bridge/chat/index.ts'
import type { AccountData } from '../../account/data/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { createForwardTargets, type FoundTarget } from './forward-targets.ts'

interface Source<Name> {
  /** What the window calls it. */
  readonly name: Name
  readonly text: string
}

export interface ForwardPorts<Name> {
  readonly core: AppCore
  readonly data: AccountData
  /** What can be forwarded now. */
  source(): readonly Source<Name>[]
  /** Whether that was written where people are anonymous. */
  readonly privacySource?: boolean
}

const LEFT: readonly ChatMessage['status'][] = ['sent', 'delivered', 'read']

/** One message on its way to one target. */
interface ForwardEntry<Name = unknown> {
  readonly targetId: string
  readonly messageId: Name
  status: 'pending' | 'succeeded' | 'failed'
  /** Where it was written. */
  conversationId?: string
  /** The row that it has become there. */
  rowId?: string
}

/** Quotes and mentions name people, and neither leave a privacy group nor enter one. */
function withoutNames(text: string): string {
  const content = contentOf(text)
  return content.kind === 'words' ? content.words : text
}

const itemOf = <Name>({ messageId, targetId, status }: ForwardEntry<Name>): ForwardItem<Name> =>
  status === 'failed'
    ? { messageId, targetId, status, error: { code: 'ERR_SEND_FAILED' } }
    : { messageId, targetId, status }

export type ForwardBatch = ReturnType<typeof createChatForward>

/**
 * Messages that go to other conversations, and what becomes of each. Its owner calls `refresh` when
 * the account's data has changed, and for each text that has left.
 */
export function createChatForward<Name>(ports: ForwardPorts<Name>) {
  const { core, data, source, privacySource = false } = ports
  const { messages } = core
  const state = messageStateOf(core)
  const targets = createForwardTargets(core, data)
  let chosen: readonly Name[] | undefined
  let batchId = ''
  let entries: readonly ForwardEntry<Name>[] = []
  /** Of the messages that were sent last, or sent again. */
  let outcome: PromiseWithResolvers<void> | undefined

  const has = (status: ForwardEntry['status']) => entries.some((entry) => entry.status === status)

  function view(): ForwardView<Name> {
    if (chosen) return { status: 'choosing', messageIds: chosen }
    const status = has('pending') ? 'sending' : has('failed') ? 'partial-failure' : 'closed'
    return status === 'closed' ? { status } : { status, batchId, items: entries.map(itemOf) }
  }

  function settle(): void {
    if (!outcome || has('pending')) return
    const { resolve, reject } = outcome
    outcome = undefined
    if (has('failed')) reject(new DesktopSessionError('ERR_SEND_FAILED'))
    else resolve()
  }

  const rowFor = ({ conversationId = '', rowId = '' }: ForwardEntry) =>
    rowOf(messages.getConversation(conversationId), rowId)

  /** Gives the row that has come of it, if any has. */
  function write(conversationId: string, text: string): string | undefined {
    const before = state.idSequence
    data.actions.forwardText(conversationId, text)
    const made = state.idSequence
    if (made === before) return
    return messages
      .getConversation(conversationId)
      ?.messages.findLast(
        ({ status, order }) =>
          status === 'sending' && order?.dev === LOCAL_SYSTEM_DEV && order.seq === made,
      )?.id
  }

  function sendAgain(entry: ForwardEntry): void {
    const row = rowFor(entry)
    if (!row || !entry.conversationId) throw new DesktopSessionError('ERR_MESSAGE_NOT_FOUND')
    // Else the outbox is at it by itself.
    if (row.status !== 'failed') return
    Promise.resolve(messages.resend(entry.conversationId, row.id)).catch(() => refresh())
  }

  function send(
    entry: ForwardEntry,
    target?: FoundTarget,
    message?: Pick<Source<Name>, 'text'>,
  ): void {
    if (!target?.selectable || !message) throw new DesktopSessionError('ERR_FORBIDDEN')
    if (entry.rowId) {
      sendAgain(entry)
      return
    }
    const { id, name, kind, peerDid } = target
    entry.conversationId ??= peerDid ? messages.addConversation(peerDid, name) : id
    const isPrivate = privacySource || kind === 'privacy'
    const text = isPrivate ? withoutNames(message.text) : message.text
    entry.rowId = write(entry.conversationId, text)
    if (!entry.rowId) throw new DesktopSessionError('ERR_SEND_FAILED')
  }

  /** Target by target, so that each gets the messages in their order. */
  function dispatch(
    known: ReadonlyMap<string, FoundTarget>,
    written: ReadonlyMap<Name, Source<Name>>,
  ): Promise<void> {
    outcome = Promise.withResolvers()
    const { promise } = outcome
    for (const entry of entries) {
      if (entry.status !== 'pending') continue
      const target = known.get(entry.conversationId ?? '') ?? known.get(entry.targetId)
      try {
        send(entry, target, written.get(entry.messageId))
      } catch {
        entry.status = 'failed'
      }
    }
    settle()
    return promise
  }

  const sources = () => new Map(source().map((message) => [message.name, message]))

  function refresh(sent?: SentText): void {
    for (const entry of entries) {
      if (sent && entry.rowId === sent.rowId) {
        entry.rowId = sent.id
        entry.status = 'succeeded'
      } else if (entry.status === 'pending') {
        const row = rowFor(entry)
        if (!row || row.status === 'failed') entry.status = 'failed'
        else if (LEFT.includes(row.status)) entry.status = 'succeeded'
      }
    }
    settle()
  }

  return {
    view,
    targets: targets.page,
    refresh,

    begin(messageIds: readonly Name[]): void {
      if (view().status !== 'closed') throw new DesktopSessionError('ERR_BUSY')
      chosen = messageIds
    },

    /** Done once all messages have left. It fails where one could not; the others are sent. */
    submit(targetIds: readonly string[]): Promise<void> {
      if (!chosen) throw new DesktopSessionError('ERR_INVALID_STATE')
      const messageIds = chosen
      const known = targets.byId()
      const written = sources()
      const wanted = new Set(
        targetIds.map((id) => {
          const target = known.get(id)
          if (!target?.selectable) throw new DesktopSessionError('ERR_FORBIDDEN')
          return target.id
        }),
      )
      if (wanted.size === 0) throw new DesktopSessionError('ERR_FORBIDDEN')
      if (!messageIds.every((id) => written.has(id))) {
        throw new DesktopSessionError('ERR_MESSAGE_NOT_FOUND')
      }
      entries = [...wanted].flatMap((targetId) =>
        messageIds.map((messageId) => ({ targetId, messageId, status: 'pending' as const })),
      )
      batchId = randomUUID()
      chosen = undefined
      return dispatch(known, written)
    },

    /** Sends again what has failed, and nothing else. */
    retry(id: string): Promise<void> {
      if (view().status !== 'partial-failure' || id !== batchId) {
        throw new DesktopSessionError('ERR_INVALID_STATE')
      }
      const known = targets.byId()
      const written = sources()
      for (const entry of entries) if (entry.status === 'failed') entry.status = 'pending'
      return dispatch(known, written)
    },
  }
}

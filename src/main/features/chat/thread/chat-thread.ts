import type { AppCore } from '@quorl/app-core/api'
import { isVisible, sessionIdOf } from '@quorl/app-core/domains/conversation'
import { type ChatMessage, rowOf } from '@quorl/app-core/domains/message'
import { createListeners } from '@quorl/app-core/lib'
import type {
  ChatScope,
  ChatThreadHandle,
  MessageAction,
  ThreadCommand,
  ThreadSnapshot,
} from '../../../../bridge/chat/index.ts'
import type {
  BridgeResult,
  ErrorCode,
  FlowSnapshot,
  SnapshotChange,
} from '../../../../bridge/index.ts'
import {
  type ConversationData,
  conversationName,
  oncePerTurn,
} from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { failure, publicCode } from '../../../ipc/index.ts'
import { createCommandRecords } from './command-records.ts'
import { createComposer, type OpenConversation } from './composer.ts'
import { describeMessage } from './message-content.ts'
import { createMessageViews } from './message-views.ts'
import { createPaging } from './paging.ts'
import { createSelection } from './selection.ts'

export interface ChatThreadOptions {
  readonly core: AppCore
  readonly data: ConversationData
  readonly scope: ChatScope
  /** Fails once the page's session, or its window, is over. */
  assertCurrent(): void
  copyText(text: string): Promise<void>
}

type Reaction = Extract<ThreadCommand, { action: 'set-reaction' }>

const PUBLIC: readonly ErrorCode[] = [
  'ERR_ARGUMENT',
  'ERR_BUSY',
  'ERR_CAPABILITY_UNAVAILABLE',
  'ERR_CONFIRMATION_REQUIRED',
  'ERR_CURSOR_INVALID',
  'ERR_DESKTOP_STOPPED',
  'ERR_EMPTY_SELECTION',
  'ERR_EMPTY_TEXT',
  'ERR_FORBIDDEN',
  'ERR_MESSAGES_LOAD',
  'ERR_MESSAGE_NOT_FOUND',
  'ERR_MESSAGE_TOO_LONG',
  'ERR_OFFLINE',
  'ERR_REQUEST_CONFLICT',
  'ERR_STALE_SESSION',
]

const codeOf = (error: unknown): ErrorCode =>
  publicCode(error, (code) => PUBLIC.includes(code), 'ERR_SEND_FAILED')

/** Tells of the failure instead of failing. */
async function answer<T>(work: () => T): Promise<BridgeResult<T>> {
  try {
    return { ok: true, value: work() }
  } catch (error) {
    return failure(codeOf(error))
  }
}

function unavailable(): never {
  throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
}

/**
 * One open one-to-one conversation in one window. The page keeps nothing of it: it draws the
 * snapshots and sends commands, and what it sees is read anew each time.
 */
export function createChatThread(options: ChatThreadOptions): ChatThreadHandle {
  const { core, data, scope, assertCurrent, copyText } = options
  const { messages } = core
  const listeners = createListeners<[SnapshotChange<ThreadSnapshot>]>(() =>
    console.warn('[desktop-chat] listener_failed', { code: 'ERR_LISTENER' }),
  )
  const viewsOf = createMessageViews()
  const reacting = new Set<string>()
  const leave = { cancelled: false }
  let revision = 0
  let isClosed = false

  function read(): OpenConversation {
    if (isClosed) throw new DesktopSessionError('ERR_STALE_SESSION')
    assertCurrent()
    const conversation = messages.getConversation(scope.conversationId)
    const sessionId = conversation && sessionIdOf(conversation, messages.ownerDid())
    if (!sessionId || conversation.groupId || !isVisible(data.prefs.getPref(sessionId))) {
      throw new DesktopSessionError('ERR_FORBIDDEN')
    }
    return { conversation, sessionId, peerName: conversationName(conversation) }
  }

  function messageFor(messageId: string, action?: MessageAction): ChatMessage {
    const row = rowOf(read().conversation, messageId)
    if (!row) throw new DesktopSessionError('ERR_MESSAGE_NOT_FOUND')
    if (action && !describeMessage(row).actions.includes(action)) {
      throw new DesktopSessionError('ERR_FORBIDDEN')
    }
    return row
  }

  const actions = () => data.actions ?? unavailable()
  const records = createCommandRecords(codeOf, () => notify())
  const paging = createPaging('ERR_CURSOR_INVALID')
  const composer = createComposer({ data, read, messageFor, actions, codeOf })
  const selection = createSelection({
    check: messageFor,
    deleteAll(messageIds) {
      messages.beginMergeBatch()
      try {
        for (const id of messageIds) messages.deleteMessageLocal(scope.conversationId, id)
      } finally {
        messages.endMergeBatch()
      }
    },
  })

  function snapshot(): FlowSnapshot<ThreadSnapshot> {
    const open = read()
    const { conversation, peerName: name } = open
    return {
      session: scope.session,
      revision: ++revision,
      data: {
        header: { conversationId: conversation.id, presence: 'unknown', name },
        messages: messages.isLoaded()
          ? { status: 'ready', value: viewsOf(conversation, name) }
          : { status: 'loading' },
        olderCursor: paging.cursorFor(conversation),
        composer: composer.view(open),
        lastComposerSendRequestId: composer.lastSendRequestId(),
        selection: selection.view(),
        forward: { status: 'closed' },
        operations: records.operations(),
        attachments: { status: 'closed' },
        downloads: {},
        viewer: { status: 'closed' },
      },
    }
  }

  const notify = oncePerTurn(() => {
    if (isClosed || listeners.size === 0) return
    try {
      listeners.emit({ kind: 'snapshot', snapshot: snapshot() })
    } catch (error) {
      listeners.emit({ kind: 'error', error: { code: codeOf(error) } })
    }
  })

  function react({ messageId, emoji, selected }: Reaction): Promise<void> | undefined {
    const { reactions } = messageFor(messageId, 'react')
    const key = JSON.stringify([messageId, emoji])
    if (reacting.has(key)) throw new DesktopSessionError('ERR_BUSY')
    const { react: send } = actions()
    const isSelected = reactions?.me?.includes(emoji) ?? false
    if (isSelected === selected) return
    reacting.add(key)
    const sending = send(scope.conversationId, messageId, emoji, selected)
    return sending.finally(() => reacting.delete(key))
  }

  function fetchMissedReactions({ conversation }: OpenConversation): void {
    const ids = conversation.messages.map(({ id }) => id)
    data.actions
      ?.reconcile(conversation.did, ids, leave)
      .catch(() => console.warn('[desktop-chat] reconcile_failed', { code: 'ERR_REACTIONS_LOAD' }))
  }

  function retry(messageId: string): Promise<void> {
    const { fromMe, status } = messageFor(messageId)
    if (!fromMe || status !== 'failed') throw new DesktopSessionError('ERR_FORBIDDEN')
    return messages.resend(scope.conversationId, messageId)
  }

  /** What it does at once is done when it returns; its answer is for the rest. */
  function run(requestId: string, command: ThreadCommand): void | Promise<void> {
    switch (command.action) {
      case 'set-text':
        return composer.setText(command.text)
      case 'begin-edit':
        return composer.beginEdit(command.messageId)
      case 'begin-reply':
        return composer.beginReply(command.messageId)
      case 'cancel-composer':
        return composer.cancel()
      case 'submit-composer':
        return composer.submit(requestId)
      case 'copy':
        return copyText(describeMessage(messageFor(command.messageId, 'copy')).summary)
      case 'set-reaction':
        return react(command)
      case 'retry-message':
        return retry(command.messageId)
      case 'delete-local':
        return messages.deleteMessageLocal(scope.conversationId, messageFor(command.messageId).id)
      case 'select':
        return selection.select(command.messageIds)
      case 'cancel-selection':
        return selection.cancel()
      case 'request-delete':
        return selection.requestDelete()
      case 'cancel-delete':
        return selection.cancelDelete()
      case 'confirm-delete':
        return selection.confirmDelete()
      case 'load-older':
        return paging.loadOlder(messages, scope.conversationId, command.cursor)
      default:
        return unavailable()
    }
  }

  fetchMissedReactions(read())
  const releaseData = data.subscribe(notify)

  return {
    scope,
    getSnapshot: () => answer(snapshot),

    async subscribe(listener) {
      listener({ kind: 'snapshot', snapshot: snapshot() })
      return listeners.add(listener)
    },

    execute: ({ requestId, command }) =>
      answer(() => {
        read()
        records.run(requestId, command, () => run(requestId, command))
        notify()
        return { outcome: 'accepted', requestId }
      }),

    targets: () => answer(unavailable),

    /** What was handed on already goes on, and nobody here hears of it. */
    close() {
      if (isClosed) return
      isClosed = true
      leave.cancelled = true
      releaseData()
      listeners.emit({ kind: 'invalidated' })
      listeners.clear()
    },
  }
}

/*
 * Gives the page one direct conversation as snapshots of simple lines, and takes its draft and its
 * requests for older messages. The snapshot getter and the subscription share one synchronous
 * read, which turns a thrown error into a failure with a code. Drafts and paging go through
 * access.execute instead. Reads and commands alike name the session that was current when the
 * thread was made.
 */
import type { AppCore } from '@quorl/app-core/api'
import { makeDraft, sessionIdOf } from '@quorl/app-core/domains/conversation'
import type { ChatMessage } from '@quorl/app-core/domains/message'
import type { MessageLine, MessagesThread, MessagesThreadData } from '../../../bridge/chat/index.ts'
import type { BridgeResult, DesktopSession, FlowSnapshot } from '../../../bridge/index.ts'
import { oncePerTurn } from '../../account/data/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { failure } from '../../ipc/index.ts'
import { type AccountAccess, codeOf, directConversation } from './account-access.ts'
import { messageContent } from './thread/message-content.ts'
import { statusOf } from './thread/message-view.ts'
import { createPaging } from './thread/paging.ts'

/**
 * Both halves are needed: a row whose text holds a NUL character, such as '\0\0poll:{…}', does not
 * count as plain even if its content were found to be so. Retrying a message relies on the same
 * test.
 */
export const isPlainMessage = (row: ChatMessage): boolean =>
  messageContent(row).plain && !row.text.includes('\0')

function lineOf(row: ChatMessage): MessageLine {
  const { id, text, fromMe, ts: timestamp } = row
  // Leaves the text out, so the page learns that a message is there but never gets its raw
  // payload.
  if (!isPlainMessage(row)) return { id, kind: 'other', fromMe, timestamp }
  return { id, kind: 'text', text, fromMe, timestamp, status: statusOf(row) }
}

export interface MessagesThreadOptions {
  readonly owner: DesktopOwner<AppCore>
  readonly access: AccountAccess
  readonly conversationId: string
  nextRevision(): number
}

/** A one-to-one conversation as lines of text, for the session in which it was made. */
export function createMessagesThread(options: MessagesThreadOptions): MessagesThread {
  const { owner, access, conversationId, nextRevision } = options
  // Taken once and not at each call: after a change of account the thread must fail, not read the
  // same id from another account.
  const session: DesktopSession = owner.session()
  const paging = createPaging('ERR_MESSAGE_CURSOR')

  function read(): BridgeResult<FlowSnapshot<MessagesThreadData>> {
    try {
      const data = access.readNow(session, (core, account): MessagesThreadData => {
        const conversation = directConversation(core, conversationId)
        const sessionId = sessionIdOf(conversation, core.messages.ownerDid())
        // A missing session id and a missing draft both give ''. The projection is spread last, so
        // a presence that it brings replaces 'unknown'.
        return {
          draftText: (sessionId && account.prefs.getPref(sessionId).draft?.text) || '',
          header: {
            conversationId,
            presence: 'unknown',
            ...account.display.project(conversation),
          },
          messages: core.messages.isLoaded()
            ? { status: 'ready', value: conversation.messages.map(lineOf) }
            : { status: 'loading' },
          olderCursor: paging.cursorFor(conversation),
        }
      })
      // The revision is drawn after the data was read, so a read that throws uses up no number.
      return { ok: true, value: { session, revision: nextRevision(), data } }
    } catch (error) {
      return failure(codeOf(error))
    }
  }

  return {
    conversationId,
    getSnapshot: async () => read(),

    /** In place of the whole draft, with what it answered. */
    setDraft: (text) =>
      access.execute(session, (core, { prefs, serverTimeNow }) => {
        const conversation = directConversation(core, conversationId)
        const sessionId = sessionIdOf(conversation, core.messages.ownerDid())
        if (!sessionId) throw new DesktopSessionError('ERR_MESSAGE_CONVERSATION')
        prefs.setDraft(sessionId, makeDraft(text, { now: serverTimeNow() }))
        return undefined
      }),

    loadOlder: (cursor) =>
      access.execute(session, async (core) => {
        directConversation(core, conversationId)
        await paging.loadOlder(core.messages, conversationId, cursor)
        return undefined
      }),

    async subscribe(listener) {
      let isOver = false
      // A call put off by oncePerTurn may still run after the unsubscribe; isOver keeps it from
      // the listener.
      const tell = oncePerTurn(() => {
        if (isOver) return
        const answer = read()
        if (answer.ok) listener({ kind: 'snapshot', snapshot: answer.value })
        else listener({ kind: 'error', error: answer.error })
      })
      // A first read that fails rejects the subscription, while later failures reach the listener
      // as errors. Nothing is awaited from here to data.subscribe, so no other task can change the
      // data unnoticed in between.
      const first = read()
      if (!first.ok) throw new DesktopSessionError(first.error.code)
      listener({ kind: 'snapshot', snapshot: first.value })
      const stop = access.readNow(session, (_, data) => data.subscribe(tell))
      return () => {
        isOver = true
        stop()
      }
    },
  }
}

/*
 * Serves the message commands of one window and keeps track of the conversation its user looks at.
 * Commands pass through the account access, are checked against the conversation, and answer with
 * a receipt; sending and retrying also pass through the request log, so a repeated request has no
 * second effect. What the page shows is held apart from what the core treats as active: the two
 * agree only while the window is seen. Calls to show something, changes of the owner and resets
 * share one ticket, by which a slow call notices that it is outdated.
 */
import type { AppCore } from '@quorl/app-core/api'
import { isVisible, sessionIdOf } from '@quorl/app-core/domains/conversation'
import { rowOf } from '@quorl/app-core/domains/message'
import { exceedsChatTextLimit } from '@quorl/app-core/lib'
import type { MessagesClient } from '../../../bridge/chat/index.ts'
import type { CommandReceipt, DesktopSession } from '../../../bridge/index.ts'
import type { AccountData, FindData } from '../../account/data/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { DONE, failure, type WindowController } from '../../ipc/index.ts'
import { codeOf, createAccountAccess, directConversation } from './account-access.ts'
import { createMessagesThread, isPlainMessage } from './messages-thread.ts'
import { runOnce } from './request-log.ts'
import { deleteRows } from './thread/deleting.ts'

export interface MessagesService {
  readonly api: MessagesClient
  /** Another document may come: nobody looks at a conversation any more. */
  reset(): void
  dispose(): void
}

/** The way of one window into the account's conversations, and which of them the user looks at. */
export function createMessages(
  owner: DesktopOwner<AppCore>,
  findData: FindData,
  window: WindowController,
): MessagesService {
  let isDisposed = false
  /** What the page shows. It is read only while the user can see the window. */
  let shown: string | null = null
  /** Of several calls the last one counts. */
  let ticket = 0
  // One count for all threads of this window, so revisions rise across conversations and not
  // within each one.
  let revision = 0
  const access = createAccountAccess(owner, findData, () => isDisposed)

  function isWindowSeen(): boolean {
    const { focused, visible, minimized } = window.getSnapshot()
    return focused && visible && !minimized
  }

  // Passes null to the core while the window is not seen, but leaves `shown` as it is, so the
  // conversation can become active again when the window returns. One that is active already is
  // only told of the foreground, not set anew.
  function activate({ messages }: AppCore): void {
    const seen = shown !== null && isWindowSeen() ? shown : null
    if (seen !== null && seen === messages.activeConversationId()) messages.onAppForeground()
    else messages.setActiveConversation(seen)
  }

  /** Nothing where nobody is signed in. */
  function update(event: string): void {
    const session = owner.session()
    if (!owner.ready || session.account === null) return
    try {
      owner.readLocal(session, activate)
    } catch (error) {
      // Logged and not thrown, because window events and resets have no caller to answer.
      console.warn(`[desktop-messages] ${event}`, { code: codeOf(error) })
    }
  }

  // Raising the ticket matters as much as clearing `shown`: a call still loading would otherwise
  // put its conversation back afterwards.
  function forgetShown(): void {
    ticket++
    shown = null
  }

  /** Whoever is looked at may have changed their name or picture since. */
  function meet(
    { messages }: AppCore,
    { prefs, display }: AccountData,
    conversationId: string,
  ): void {
    const conversation = messages.getConversation(conversationId)
    const sessionId = conversation && sessionIdOf(conversation, messages.ownerDid())
    // Refuses an unknown conversation, one without a session id, and one that is hidden.
    if (!sessionId || !isVisible(prefs.getPref(sessionId))) {
      throw new DesktopSessionError('ERR_MESSAGE_CONVERSATION')
    }
    if (!conversation.groupId) display.refreshPeer(conversation.did)
  }

  async function show(conversationId: string | null, session: DesktopSession): Promise<void> {
    // Done before loading, so nothing counts as shown while the load runs or after it fails.
    forgetShown()
    const mine = ticket
    try {
      await access.withLoadedLocal(session, (core, data) => {
        // With two calls under way holding tickets 1 and 2, the first stops here and leaves
        // everything to the second.
        if (mine !== ticket) return
        // Must come before `shown` is set, as it throws for a conversation that may not be shown.
        if (conversationId !== null) meet(core, data, conversationId)
        shown = conversationId
        activate(core)
      })
    } catch (error) {
      // The one from before is no longer looked at either.
      if (mine === ticket) update('reset_active_failed')
      throw error
    }
  }

  const accepted = (requestId: string): CommandReceipt => ({ outcome: 'accepted', requestId })

  const api: MessagesClient = {
    capability: { available: true },

    thread: (conversationId) =>
      createMessagesThread({
        owner,
        access,
        conversationId,
        nextRevision: () => ++revision,
      }),

    sendText: ({ conversationId, text, requestId }) =>
      access.execute(owner.session(), (core, { prefs, actions }) => {
        const conversation = directConversation(core, conversationId)
        // The checks stand before runOnce, so a refused text does not take up the request id.
        if (text.trim() === '' || text.includes('\0')) {
          throw new DesktopSessionError('ERR_MESSAGE_ARGUMENT')
        }
        if (exceedsChatTextLimit(text)) throw new DesktopSessionError('ERR_MESSAGE_TOO_LONG')
        // The text belongs to the fields: the same id with another text is refused, not taken for
        // a repeat.
        runOnce(core, requestId, ['send', conversationId, text], () => {
          actions.sendText(conversationId, text)
          const sessionId = sessionIdOf(conversation, core.messages.ownerDid())
          // Compared exactly, so a draft that differs from what was sent is kept.
          const isDraft = sessionId && prefs.getPref(sessionId).draft?.text === text
          if (isDraft) prefs.clearDraft(sessionId)
        })
        return accepted(requestId)
      }),

    retry: ({ conversationId, messageId, requestId }) =>
      access.execute(owner.session(), (core) => {
        const conversation = directConversation(core, conversationId)
        runOnce(core, requestId, ['retry', conversationId, messageId], () => {
          // Checked inside the run, unlike in sendText: a retried row need not be 'failed' any
          // more, and a repeat of the same request must still be accepted.
          const row = rowOf(conversation, messageId)
          if (!row?.fromMe || row.status !== 'failed' || !isPlainMessage(row)) {
            throw new DesktopSessionError('ERR_MESSAGE_NOT_RETRYABLE')
          }
          // Not awaited: the receipt says that the retry was taken on, not that the message went
          // out.
          void core.messages.resend(conversationId, messageId)
        })
        return accepted(requestId)
      }),

    deleteLocal: (conversationId, messageId) =>
      access.execute(owner.session(), async (core) => {
        if (!rowOf(directConversation(core, conversationId), messageId)) {
          throw new DesktopSessionError('ERR_MESSAGE_NOT_FOUND')
        }
        await deleteRows(core, conversationId, [messageId])
        return undefined
      }),

    async setVisibleConversation(conversationId, session = owner.session()) {
      try {
        // Comes before show(), so a call from an old session cannot clear what the present one
        // shows.
        owner.assertSession(session)
        await show(conversationId, session)
        return DONE
      } catch (error) {
        return failure(codeOf(error))
      }
    },
  }

  const stopWatching = window.subscribe(() => {
    if (shown !== null) update('window_focus_failed')
  })
  // An owner change also outdates calls that are still loading.
  const stopListening = owner.onChange(forgetShown)

  function reset(): void {
    forgetShown()
    update('reset_active_failed')
  }

  return {
    api,
    reset,

    dispose() {
      if (isDisposed) return
      // Set first, so a second dispose does nothing. The reset at the end can still clear the
      // active conversation, since update() goes through the owner and not through `access`.
      isDisposed = true
      stopWatching()
      stopListening()
      reset()
    },
  }
}

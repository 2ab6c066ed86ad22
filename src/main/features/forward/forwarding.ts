/*
 * Connects an open chat's commands with the forward that does the choosing and sending. One
 * forward at a time is current and shown in the view; closing the dialog replaces it, and one
 * still sending is set aside until it is done. News of sent messages and changed data reach both
 * kinds, so that an operation can end after its dialog is gone.
 */
import { messageStateOf } from '@quorl/app-core/api'
import { oncePerTurn } from '../../account/data/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { CreateThreadFeature } from '../chat/index.ts'
import { createChatForward } from './chat-forward.ts'

/** Forwards the messages of an open chat. */
export const createForwarding: CreateThreadFeature = (thread) => {
  const { core, data, readConversation, getMessage, run, notify } = thread
  const { shownAs } = data.messageNames
  const privacySource = readConversation().conversation.kind === 'privacy'
  // Read anew at each call, so later deletions count. Messages go by their shown name, which stays
  // the same when sending gives them another id.
  const source = () =>
    readConversation().conversation.messages.map(({ id, text }) => ({ name: shownAs(id), text }))
  const create = () => createChatForward({ core, data, source, privacySource })
  let current = create()
  /** Those whose dialog was closed while they were sent. */
  const detached = new Set<typeof current>()
  let unwatch = () => {}

  const isSending = ({ view }: typeof current) => view().status === 'sending'

  function stopWatching(): void {
    unwatch()
    unwatch = () => {}
  }

  function refresh(...sent: Parameters<typeof current.refresh>): void {
    for (const forward of [...detached, current]) forward.refresh(...sent)
    // Only after the refresh is it known who has finished. Removing an entry from a Set while
    // walking through it is allowed.
    for (const forward of detached) if (!isSending(forward)) detached.delete(forward)
  }

  const releaseSent = messageStateOf(core).onSent(refresh)
  const unsubscribe = data.subscribe(
    oncePerTurn(() => {
      if (detached.size === 0 && !isSending(current)) return
      refresh()
      notify()
    }),
  )

  function leaveChoice(requestId: string): void {
    stopWatching()
    void run({ action: 'cancel-selection' }, requestId)
  }

  return {
    view: () => ({ forward: current.view() }),

    async targets(query) {
      if (query.source === 'contacts') {
        await data.contacts.localReady()
        // The chat may have ended during the wait. The result isn't used; the call is there to
        // fail in that case.
        readConversation()
      }
      return current.targets(query)
    },

    commands: {
      'begin-forward'({ messageIds }) {
        if (messageIds.length === 0) throw new DesktopSessionError('ERR_EMPTY_SELECTION')
        const wanted = new Set(messageIds)
        for (const name of wanted) getMessage(name, 'forward')
        // Walking through the chat rather than the given ids puts them in its order and drops
        // duplicates.
        current.begin(source().flatMap(({ name }) => (wanted.has(name) ? [name] : [])))
        // Comes after `begin`, so that a refused second one doesn't overwrite the stop function of
        // the watch still running.
        unwatch = data.display.watchForwardContacts()
      },

      'submit-forward'({ targetIds }, requestId) {
        const view = current.view()
        if (view.status === 'choosing')
          for (const name of view.messageIds) getMessage(name, 'forward')
        // Submits before leaving the selection: if this throws, the choice stays open for another
        // try.
        const sent = current.submit(targetIds)
        leaveChoice(requestId)
        return sent
      },

      'retry-forward'({ batchId }, requestId) {
        const sent = current.retry(batchId)
        leaveChoice(requestId)
        return sent
      },

      'close-forward'() {
        stopWatching()
        if (isSending(current)) detached.add(current)
        current = create()
      },
    },

    close() {
      stopWatching()
      releaseSent()
      unsubscribe()
    },
  }
}

import { oncePerTurn } from '../../account/data/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { CreateThreadFeature } from '../chat/index.ts'
import { createChatForward } from './chat-forward.ts'

/** Forwards the messages of an open chat. */
export const createForwarding: CreateThreadFeature = (thread) => {
  const { core, data, readConversation, getMessage, run, notify } = thread
  const privacySource = readConversation().conversation.kind === 'privacy'
  const create = () =>
    createChatForward({
      core,
      data,
      source: () => readConversation().conversation.messages,
      privacySource,
    })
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
    for (const forward of detached) if (!isSending(forward)) detached.delete(forward)
  }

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
    onSent: refresh,

    async targets(query) {
      if (query.source === 'contacts') {
        await data.contacts.localReady()
        readConversation()
      }
      return current.targets(query)
    },

    commands: {
      'begin-forward'({ messageIds }) {
        if (messageIds.length === 0) throw new DesktopSessionError('ERR_EMPTY_SELECTION')
        const wanted = new Set(messageIds.map((id) => getMessage(id, 'forward').id))
        const rows = readConversation().conversation.messages
        current.begin(rows.flatMap(({ id }) => (wanted.has(id) ? [id] : [])))
        unwatch = data.display.watchForwardContacts()
      },

      'submit-forward'({ targetIds }, requestId) {
        const view = current.view()
        if (view.status === 'choosing') for (const id of view.messageIds) getMessage(id, 'forward')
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
      unsubscribe()
    },
  }
}

/*
 * Sends message commands by conversation and opens each conversation when a call first needs it. A
 * thread keeps its handle to itself: calls wait for a shared opening, and events are matched
 * against that handle. Threads are kept by conversation until they fail to open, their session
 * ends or their last listener leaves.
 */
import { beginWith, createSubscription } from '../clients/subscription.ts'
import { type Call, createCall, type Transport } from '../clients/transport.ts'
import type { BridgeResult, Capability, HandleEvent, SnapshotChange } from '../contract/records.ts'
import type { MessagesClient, MessagesThread, MessagesThreadData } from './messages.ts'

interface OpenThread {
  readonly thread: MessagesThread
  readonly call: Call
}

export function createMessagesClient(transport: Transport, capability: Capability): MessagesClient {
  const channel = createCall(transport, 'ERR_MESSAGES_TRANSPORT')
  const threads = new Map<string, OpenThread>()

  function openThread(conversationId: string): OpenThread {
    // Shared by the calls that come while it is under way, and kept after success.
    let opening: Promise<BridgeResult<string>> | undefined
    let handle: string | undefined
    let isOver = false

    /** A newer thread of the conversation may have taken its place already. */
    function forget(): void {
      // `entry` is declared further down, which works because this first runs after `openThread`
      // has returned.
      if (threads.get(conversationId) === entry) threads.delete(conversationId)
    }

    function end(): void {
      isOver = true
      forget()
    }

    async function open(): Promise<BridgeResult<string>> {
      const opened = await channel<string>({ operation: 'open', conversationId })
      if (opened.ok) {
        handle = opened.value
        return opened
      }
      // Lets a later call on this same thread try again.
      opening = undefined
      const { code } = opened.error
      // These two codes close the thread for good. After any other the caller's thread stays
      // usable, though the map lets go of it.
      if (code === 'ERR_UNAUTHENTICATED' || code === 'ERR_STALE_SESSION') end()
      else forget()
      return opened
    }

    const call: Call = async (request) => {
      // Answered here without a request, since the handle died with its session.
      if (isOver) return { ok: false, error: { code: 'ERR_STALE_SESSION' } }
      opening ??= open()
      const opened = await opening
      if (!opened.ok) return opened
      const answer = await channel<never>({ ...request, handle: opened.value })
      if (!answer.ok && answer.error.code === 'ERR_STALE_SESSION') end()
      return answer
    }

    const getSnapshot: MessagesThread['getSnapshot'] = () => call({ operation: 'getSnapshot' })

    const thread: MessagesThread = {
      conversationId,
      getSnapshot,
      setDraft: (text) => call({ operation: 'setDraft', text }),
      loadOlder: (cursor) => call({ operation: 'loadOlder', cursor }),
      subscribe: createSubscription<SnapshotChange<MessagesThreadData>>({
        call,
        listen: (listener) =>
          transport.listen<HandleEvent<MessagesThreadData>>((event) => {
            // Until the opening has succeeded `handle` is undefined, so no event matches.
            if (event.handle !== handle) return
            // Ended before the listener hears of it, so that asking for the conversation from
            // there yields a new thread.
            if (event.change.kind === 'invalidated') end()
            listener(event.change)
          }),
        area: 'desktop-messages',
        begin: beginWith(getSnapshot),
        onIdle: forget,
      }),
    }
    const entry = { thread, call }
    return entry
  }

  function threadOf(conversationId: string): OpenThread {
    const entry = threads.get(conversationId) ?? openThread(conversationId)
    threads.set(conversationId, entry)
    return entry
  }

  return {
    capability,
    thread: (conversationId) => threadOf(conversationId).thread,
    // Uses the thread that the page may have open already, and otherwise opens one for the
    // sending.
    sendText: ({ conversationId, text, requestId }) =>
      threadOf(conversationId).call({ operation: 'sendText', text, requestId }),
    retry: ({ conversationId, messageId, requestId }) =>
      threadOf(conversationId).call({ operation: 'retry', messageId, requestId }),
    deleteLocal: (conversationId, messageId) =>
      threadOf(conversationId).call({ operation: 'deleteLocal', messageId }),
    // Goes straight to the channel: it needs no handle, so it neither opens the conversation nor
    // waits for one.
    setVisibleConversation: (conversationId, session) =>
      channel({
        operation: 'setVisibleConversation',
        conversationId,
        ...(session && { session }),
      }),
  }
}

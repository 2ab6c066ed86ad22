import type {
  ChatMessageView,
  ChatThreadHandle,
  ErrorCode,
  ThreadCommand,
  ThreadSnapshot,
} from '../../bridge/index.ts'
import type { ChatPlace } from '../chat-place.ts'
import { createStore, observeProductQuery } from '../state/index.ts'
import { painted } from './painted.ts'

export interface ThreadView {
  /** The conversation as the main process told it last. */
  readonly page?: ThreadSnapshot
  /** Why there is nothing to show, and nobody to write to. */
  readonly error?: ErrorCode
  /** What the user has typed, until the main process has taken it, under the id of that request. */
  readonly typing?: { readonly text: string; readonly requestId: string }
  readonly tooLong: boolean
  /** Each new value asks the composer to take the focus. */
  readonly focusRequest: number
  readonly isLoadingOlder: boolean
  /** The newest message, if it came in while the chat was open. */
  readonly arrival?: ChatMessageView
}

const messagesOf = (page?: ThreadSnapshot) =>
  page?.messages.status === 'ready' ? page.messages.value : undefined

function arrivalIn(page: ThreadSnapshot, before?: ThreadSnapshot): ChatMessageView | undefined {
  const newest = messagesOf(page)?.at(-1)
  const known = messagesOf(before)
  const isNew = known && newest && !known.findLast(({ id }) => id === newest.id)
  return isNew && !newest.fromMe ? newest : undefined
}

export type Thread = ReturnType<typeof createThread>

/**
 * The open chat. Its messages and drafts live in the main process: every gesture goes there as a
 * command, after the page has shown it, and comes back in a snapshot.
 */
export function createThread(
  { chat, api, session, conversation, onError }: ChatPlace,
  shown: () => Promise<void> = painted,
) {
  const scope = { session, conversationId: conversation.id }
  const view = createStore<ThreadView>({ tooLong: false, focusRequest: 0, isLoadingOlder: false })
  /** What the commands do whose outcome isn't known yet, by their request ids. */
  const watched = new Map<string, ThreadCommand['action']>()
  let isClosed = false
  let active: ChatThreadHandle | undefined
  let observation: { close(): void } | undefined
  let isSubmitting = false
  /** Where loading went on by itself last, so that a failure isn't tried for ever. */
  let filledFrom: string | undefined

  const change = (changes: Partial<ThreadView>) => view.set({ ...view.get(), ...changes })
  const isLoadingOlder = () => [...watched.values()].includes('load-older')

  async function execute(
    command: ThreadCommand,
    requestId: string = crypto.randomUUID(),
  ): Promise<boolean> {
    const handle = active
    if (!handle) return false
    watched.set(requestId, command.action)
    await shown()
    let answer = await handle.execute({ requestId, command })
    if (!answer.ok && answer.error.code === 'ERR_MESSAGES_TRANSPORT' && handle === active) {
      // Under the same id it runs once, even if only the answer was lost.
      answer = await handle.execute({ requestId, command })
    }
    if (handle !== active) return false
    if (answer.ok) return true
    watched.delete(requestId)
    const { code } = answer.error
    if (code === 'ERR_MESSAGE_TOO_LONG') change({ tooLong: true })
    else onError(code)
    return false
  }

  function show(page: ThreadSnapshot): void {
    const before = view.get()
    const typed = before.typing && page.operations[before.typing.requestId]
    const settled = [...watched.keys()].flatMap((requestId) => {
      const operation = page.operations[requestId]
      if (!operation || operation.status === 'pending') return []
      watched.delete(requestId)
      return operation
    })
    change({
      page,
      error: undefined,
      typing: typed && typed.status !== 'pending' ? undefined : before.typing,
      isLoadingOlder: isLoadingOlder(),
      arrival: arrivalIn(page, before.page) ?? before.arrival,
    })
    for (const operation of settled) {
      if (operation.status === 'failed') onError(operation.error.code)
    }
  }

  /** The handle goes last, so that it still takes what was typed a moment ago. */
  function release(): void {
    const handle = active
    if (!handle) return
    active = undefined
    watched.clear()
    observation?.close()
    void shown().then(() => handle.close())
    void api.setVisibleConversation(null, session)
  }

  function fail(error: ErrorCode): void {
    release()
    change({ page: undefined, typing: undefined, error })
  }

  async function open(): Promise<void> {
    const opened = await chat.open(scope)
    if (isClosed) {
      if (opened.ok) opened.value.close()
      return
    }
    if (!opened.ok) return change({ error: opened.error.code })
    const handle = opened.value
    active = handle
    observation = observeProductQuery(handle, {
      snapshot: ({ data }) => show(data),
      invalidated: () => fail('ERR_STALE_SESSION'),
      error: ({ code }) => fail(code),
    })
    const seen = await api.setVisibleConversation(scope.conversationId, session)
    if (!seen.ok && handle === active) onError(seen.error.code)
  }

  async function changeText(text: string): Promise<void> {
    const requestId = crypto.randomUUID()
    change({ typing: { text, requestId } })
    const isTaken = await execute({ action: 'set-text', text }, requestId)
    if (!isTaken && view.get().typing?.requestId === requestId) change({ typing: undefined })
  }

  async function loadOlder(): Promise<void> {
    const cursor = view.get().page?.olderCursor
    if (!cursor || isLoadingOlder()) return
    const isTaken = execute({ action: 'load-older', cursor })
    change({ isLoadingOlder: isLoadingOlder() })
    if (!(await isTaken)) change({ isLoadingOlder: isLoadingOlder() })
  }

  void open()

  return {
    view,
    changeText,
    loadOlder,

    /** For a list that doesn't fill its place: nobody could scroll to its start to ask for more. */
    fill(): void {
      const cursor = view.get().page?.olderCursor
      if (!cursor || cursor === filledFrom || isLoadingOlder()) return
      filledFrom = cursor
      void loadOlder()
    },

    /** The composer is empty at once: what is typed next belongs to the next message. */
    async submit(text: string): Promise<void> {
      if (isSubmitting) return
      isSubmitting = true
      const requestId = crypto.randomUUID()
      const isEdit = view.get().page?.composer.mode === 'edit'
      if (!isEdit) change({ typing: { text: '', requestId } })
      const isTaken = await execute({ action: 'submit-composer' }, requestId)
      isSubmitting = false
      if (!isTaken && !isEdit && active) await changeText(text + (view.get().typing?.text ?? ''))
    },

    async retry(messageId: string): Promise<void> {
      change({ focusRequest: view.get().focusRequest + 1 })
      await execute({ action: 'retry-message', messageId })
    },

    async cancelContext(): Promise<void> {
      await execute({ action: 'cancel-composer' })
    },

    returnToEditor: () => change({ tooLong: false, focusRequest: view.get().focusRequest + 1 }),

    close(): void {
      isClosed = true
      release()
    },
  }
}

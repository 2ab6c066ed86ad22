import type {
  ChatMessageView,
  ChatThreadHandle,
  ThreadCommand,
  ThreadSnapshot,
} from '../../bridge/chat/index.ts'
import type { ErrorCode } from '../../bridge/index.ts'
import { createStore, observeProductQuery } from '../state/index.ts'
import type { ChatPlace } from './chat-place.ts'
import { intoBlocks, type MessageBlock } from './message-blocks.ts'

export interface ThreadView {
  /** The conversation as the main process told it last. */
  readonly page?: ThreadSnapshot
  /** Its messages, once they are loaded. */
  readonly blocks?: readonly MessageBlock[]
  /** Why there is nothing to show, and nobody to write to. */
  readonly error?: ErrorCode
  readonly tooLong: boolean
  /** Each new value asks the composer to take the focus. */
  readonly focusRequest: number
  /** The request for older messages whose outcome isn't known yet. */
  readonly pagingRequestId?: string
  /** The peer's last message that came in while the chat was open. */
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
 * command, once the page has `painted` it, and comes back in a snapshot.
 */
export function createThread(
  { chat, api, session, conversation, onError }: ChatPlace,
  painted: () => Promise<void>,
) {
  const scope = { session, conversationId: conversation.id }
  const view = createStore<ThreadView>({ tooLong: false, focusRequest: 0 })
  /** The composer's text. It is apart from the view, so that a key draws nothing else anew. */
  const draft = createStore({ text: '' })
  /** What the composer shows until a snapshot tells the outcome of that request. */
  let typing: { readonly text: string; readonly requestId: string } | undefined
  /** The requests whose outcome a snapshot has yet to tell. */
  const watched = new Set<string>()
  let isClosed = false
  let active: ChatThreadHandle | undefined
  let observation: { close(): void } | undefined
  let lastCommand = Promise.resolve(true)
  /** Whether the main process has taken the text that was typed last. */
  let isTextTaken = Promise.resolve(true)
  let isSavingEdit = false
  /** Where loading went on by itself last, so that a failure isn't tried for ever. */
  let filledFrom: string | undefined

  async function send(handle: ChatThreadHandle, requestId: string, command: ThreadCommand) {
    watched.add(requestId)
    let answer = await handle.execute({ requestId, command })
    if (!answer.ok && answer.error.code === 'ERR_MESSAGES_TRANSPORT' && handle === active) {
      // Under the same id it runs once, even if only the answer was lost.
      answer = await handle.execute({ requestId, command })
    }
    if (answer.ok) return true
    watched.delete(requestId)
    if (handle !== active) return false
    if (answer.error.code === 'ERR_MESSAGE_TOO_LONG') view.update({ tooLong: true })
    else onError(answer.error.code)
    return false
  }

  /**
   * Tells whether the command was accepted. Each waits for the answer to the one before it: else a
   * text that is sent again would overtake a newer one, and Enter would send the older.
   */
  function execute(
    command: ThreadCommand,
    requestId: string = crypto.randomUUID(),
    isWanted = Promise.resolve(true),
  ): Promise<boolean> {
    const handle = active
    if (!handle) return Promise.resolve(false)
    lastCommand = Promise.all([isWanted, lastCommand, painted()]).then(
      ([wanted]) => wanted && send(handle, requestId, command),
    )
    return lastCommand
  }

  function showTyping(next: typeof typing): void {
    typing = next
    draft.update({ text: typing?.text ?? view.get().page?.composer.text ?? '' })
  }

  /** Stops waiting for a request. What a newer one shows is left alone. */
  function settle(requestId: string): void {
    if (typing?.requestId === requestId) showTyping(undefined)
    if (view.get().pagingRequestId === requestId) view.update({ pagingRequestId: undefined })
  }

  function show(page: ThreadSnapshot): void {
    const before = view.get()
    const messages = messagesOf(page)
    const isSame = messages === messagesOf(before.page)
    view.update({
      page,
      blocks: isSame ? before.blocks : messages && intoBlocks(messages, before.blocks),
      arrival: arrivalIn(page, before.page) ?? before.arrival,
    })
    showTyping(typing)
    for (const requestId of watched) {
      const operation = page.operations[requestId]
      if (!operation || operation.status === 'pending') continue
      watched.delete(requestId)
      settle(requestId)
      if (operation.status === 'failed') onError(operation.error.code)
    }
  }

  /** The handle goes last, so that it still takes what was typed a moment ago. */
  function release(): void {
    const handle = active
    if (!handle) return
    active = undefined
    observation?.close()
    void lastCommand.then(() => handle.close())
    void api.setVisibleConversation(null, session)
  }

  function fail(error: ErrorCode): void {
    release()
    view.update({ page: undefined, blocks: undefined, error })
    showTyping(undefined)
  }

  async function open(): Promise<void> {
    const opened = await chat.open(scope)
    if (isClosed) {
      if (opened.ok) opened.value.close()
      return
    }
    if (!opened.ok) return fail(opened.error.code)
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
    showTyping({ text, requestId })
    isTextTaken = execute({ action: 'set-text', text }, requestId)
    if (!(await isTextTaken)) settle(requestId)
  }

  async function loadOlder(): Promise<void> {
    const { page, pagingRequestId } = view.get()
    if (!page?.olderCursor || pagingRequestId) return
    const requestId = crypto.randomUUID()
    view.update({ pagingRequestId: requestId })
    const isTaken = await execute({ action: 'load-older', cursor: page.olderCursor }, requestId)
    if (!isTaken) settle(requestId)
  }

  const requestFocus = () => view.update({ focusRequest: view.get().focusRequest + 1 })

  void open()

  return {
    view,
    draft,
    changeText,
    loadOlder,

    /** For a list that doesn't fill its place: nobody could scroll to its start to ask for more. */
    fill(): void {
      const { page, pagingRequestId } = view.get()
      if (!page?.olderCursor || page.olderCursor === filledFrom || pagingRequestId) return
      filledFrom = page.olderCursor
      void loadOlder()
    },

    async submit(): Promise<void> {
      const { text } = draft.get()
      if (text.trim() === '' || isSavingEdit) return
      const requestId = crypto.randomUUID()
      // The main process sends the text that it holds, which must be the one that the user saw.
      const isWanted = typing && isTextTaken
      const submitted = execute({ action: 'submit-composer' }, requestId, isWanted)
      if (view.get().page?.composer.mode === 'edit') {
        isSavingEdit = true
        await submitted
        isSavingEdit = false
        return
      }
      // Empty at once: a second Enter finds nothing to send, and the next keys begin a new message.
      showTyping({ text: '', requestId })
      if (!(await submitted) && active) await changeText(text + draft.get().text)
    },

    async retry(messageId: string): Promise<void> {
      requestFocus() // the button that has it is about to go
      await execute({ action: 'retry-message', messageId })
    },

    async cancelContext(): Promise<void> {
      await execute({ action: 'cancel-composer' })
    },

    returnToEditor(): void {
      view.update({ tooLong: false })
      requestFocus()
    },

    close(): void {
      isClosed = true
      release()
    },
  }
}

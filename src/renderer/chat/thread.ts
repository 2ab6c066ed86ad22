import { isAnsweredAtEnd, type TargetQuery, type ThreadHandle } from '../../bridge/chat/index.ts'
import type { ComposerMention } from '../../bridge/groups/index.ts'
import type { ErrorCode } from '../../bridge/index.ts'
import { createStore, observeProductQuery } from '../state/index.ts'
import type { ChatPlace } from './chat-place.ts'
import { intoBlocks, type MessageBlock } from './message-blocks.ts'
import { isShownInChat, OUTCOMES, type Outcomes } from './outcomes.ts'
import {
  type ChatCommand,
  isMessage,
  type MessageRow,
  type ThreadPage,
  type ThreadRow,
} from './thread-page.ts'

export interface ThreadView {
  /** The conversation as the main process told it last. */
  readonly page?: ThreadPage
  /** Its messages, once they are loaded. */
  readonly blocks?: readonly MessageBlock<ThreadRow>[]
  /** Why there is nothing to show, and nobody to write to. */
  readonly error?: ErrorCode
  /** Whether the user sees the chat. */
  readonly visible: boolean
  readonly tooLong: boolean
  /** Each new value asks the composer to take the focus. */
  readonly focusRequest: number
  /** The composer takes the focus as soon as it can. */
  readonly justOpened: boolean
  /** The request for older messages whose outcome isn't known yet. */
  readonly pagingRequestId?: string
  /** The last message of somebody else that came in while the chat was open. */
  readonly arrival?: MessageRow
}

/** The composer's text, with those whom it names. */
export interface Draft {
  readonly text: string
  readonly mentions?: readonly ComposerMention[]
}

/** Whether the user may write here. */
export interface Writing {
  /** Nobody can write here, so not a key is taken. */
  readonly disabled: boolean
  readonly canSend: boolean
  /** While nobody knows yet, what is entered waits for it. */
  readonly isAllowed?: Promise<boolean>
  /** In place of how to send. */
  readonly hint?: string
}

type Handle = ThreadHandle<ThreadPage, ChatCommand>

interface ExecuteOptions {
  requestId?: string
  /** The command goes out if this says so. */
  isWanted?: Promise<boolean>
  /** Tells whether it sees to the refusal itself. It hears of it also once the chat is closed. */
  refused?: (code: ErrorCode) => boolean
  /** It was taken, and came to nothing. */
  lost?: (page: ThreadPage) => void
}

interface Watched extends Pick<ExecuteOptions, 'lost'> {
  readonly action: ChatCommand['action']
  readonly before?: ThreadPage
}

const messagesOf = (page?: ThreadPage) =>
  page?.messages.status === 'ready' ? page.messages.value : undefined

function arrivalIn(page: ThreadPage, before?: ThreadPage): MessageRow | undefined {
  const newest = messagesOf(page)?.at(-1)
  const known = messagesOf(before)
  const isNew = known && newest && !known.findLast(({ id }) => id === newest.id)
  return isNew && isMessage(newest) && !newest.fromMe ? newest : undefined
}

const setText = ({ text, mentions }: Draft): ChatCommand =>
  mentions
    ? {
        action: 'set-group-text',
        text,
        mentions: mentions.map(({ key, start, end }) => ({ key, start, end })),
      }
    : { action: 'set-text', text }

/** As a text area holds it, whose lines end with "\n" alone. */
const storedIn = (page?: ThreadPage): Draft => ({
  text: page?.composer.text.replace(/\r\n?/g, '\n') ?? '',
  mentions: page?.composerMentions,
})

function joined(first: Draft, second: Draft): Draft {
  const text = first.text + second.text
  if (!first.mentions && !second.mentions) return { text }
  const later = (second.mentions ?? []).map((mention) => ({
    ...mention,
    start: mention.start + first.text.length,
    end: mention.end + first.text.length,
  }))
  return { text, mentions: [...(first.mentions ?? []), ...later] }
}

export type Thread = ReturnType<typeof createThread>

/** By conversation, until all is taken that was written there before the user has left. */
const leaving = new Map<string, Promise<void>>()

/**
 * The open chat. Its messages and drafts live in the main process: every gesture goes there as a
 * command, once the page has `painted` it, and comes back in a snapshot. Only Enter goes at once.
 */
export function createThread(
  { chat, api, files, session, conversation, onError, onNotice }: ChatPlace,
  painted: () => Promise<void>,
  outcomes: Outcomes = OUTCOMES,
) {
  const scope = { session, conversationId: conversation.id }
  const earlier = leaving.get(conversation.id)
  /** Completes once the user has left and the main process has taken all that was written. */
  const handedIn = Promise.withResolvers<void>()
  const view = createStore<ThreadView>({
    visible: true,
    tooLong: false,
    focusRequest: 0,
    justOpened: false,
  })
  /** What the composer shows. It is apart from the view, so that a key draws nothing else anew. */
  const draft = createStore<Draft>({ text: '' })
  const writing = createStore<Writing>({ disabled: false, canSend: true })
  /** What the composer shows until a snapshot tells the outcome of that request. */
  let typing: { readonly draft: Draft; readonly requestId: string } | undefined
  /** With what the user pressed Enter before the first snapshot was there. */
  let entered: string | undefined
  /** The requests whose outcome a snapshot has yet to tell, and the chat as they found it. */
  const watched = new Map<string, Watched>()
  let isClosed = false
  let active: Handle | undefined
  /** That of a chat which the user has left. Until all is answered, it still takes the draft. */
  let left: Handle | undefined
  let observation: { close(): void } | undefined
  let lastCommand = Promise.resolve(true)
  /** Until then the handle stays: whoever is gone from it gets no answer. */
  let allAnswered: Promise<unknown> = lastCommand
  /** Whether the main process has taken the text that was typed last. */
  let isTextTaken = Promise.resolve(true)
  let isSavingEdit = false
  /** How many entered texts have no answer yet. */
  let unanswered = 0
  /** Those among them that were refused. */
  let turnedDown: Draft[] = []
  /** Where loading went on by itself last, so that a failure isn't tried for ever. */
  let filledFrom: string | undefined

  function tell(notice?: string): void {
    if (notice !== undefined) onNotice(notice)
  }

  function refuse(code: ErrorCode, action: ChatCommand['action']): void {
    const { refused } = outcomes[action] ?? {}
    // A draft may be longer than a message, but only its length can keep it from being taken.
    const isDraftTooLong = code === 'ERR_IPC_ARGUMENT' && /^set-(group-)?text$/.test(action)
    if (code === 'ERR_MESSAGE_TOO_LONG' || isDraftTooLong) view.update({ tooLong: true })
    else if (refused) tell(refused(code))
    else onError(code)
  }

  async function send(
    handle: Handle,
    requestId: string,
    command: ChatCommand,
    { refused, lost }: ExecuteOptions,
  ): Promise<boolean> {
    watched.set(requestId, { action: command.action, before: view.get().page, lost })
    let answer = await handle.execute({ requestId, command })
    const isOpen = handle === active || handle === left
    if (!answer.ok && answer.error.code === 'ERR_MESSAGES_TRANSPORT' && isOpen) {
      // Under the same id it runs once, even if only the answer was lost.
      answer = await handle.execute({ requestId, command })
    }
    if (answer.ok) return true // also to a user who has left: what they sent waits for their text
    watched.delete(requestId)
    const isSeenTo = refused?.(answer.error.code)
    if (!isSeenTo && handle === active) refuse(answer.error.code, command.action)
    return false
  }

  /**
   * Tells whether the command was accepted. Each waits for the answer to the one before it: else a
   * text that is sent again would overtake a newer one, and Enter would send the older.
   */
  function execute(
    command: ChatCommand,
    options: ExecuteOptions = {},
    handle = active,
  ): Promise<boolean> {
    const { requestId = crypto.randomUUID(), isWanted } = options
    if (!handle) return Promise.resolve(false)
    // Somebody waits for what is sent, and the user for its row.
    const shown = command.action === 'submit-composer' ? undefined : painted()
    const turn = Promise.all([isWanted ?? true, lastCommand, shown])
    const answer = turn.then(([wanted]) => wanted && send(handle, requestId, command, options))
    lastCommand = isAnsweredAtEnd(command) ? turn.then(() => true) : answer
    allAnswered = Promise.all([allAnswered, answer]).then(() => {}) // keeps none of the answers
    return answer
  }

  function showTyping(next: typeof typing): void {
    typing = next
    draft.update({ mentions: undefined, ...(typing?.draft ?? storedIn(view.get().page)) })
  }

  /** Stops waiting for a request. What a newer one shows is left alone. */
  function settle(requestId: string): void {
    if (typing?.requestId === requestId) showTyping(undefined)
    if (view.get().pagingRequestId === requestId) view.update({ pagingRequestId: undefined })
  }

  function tellOutcomes(page: ThreadPage): void {
    for (const [requestId, { action, before, lost }] of watched) {
      const operation = page.operations[requestId]
      if (!operation || operation.status === 'pending') continue
      watched.delete(requestId)
      settle(requestId)
      const { done, failed } = outcomes[action] ?? {}
      if (operation.status !== 'failed') {
        // Not before: what is typed until the text is there would take its place.
        if (action === 'begin-edit' || action === 'begin-reply') requestFocus()
        tell(done?.(page, before))
        continue
      }
      const { code } = operation.error
      lost?.(page)
      if (isShownInChat(code, page)) continue
      if (failed) tell(failed(code))
      else onError(code)
    }
  }

  function show(page: ThreadPage): void {
    const before = view.get()
    const messages = messagesOf(page)
    const isSame = messages === messagesOf(before.page)
    view.update({
      page,
      blocks: isSame ? before.blocks : messages && intoBlocks(messages, before.blocks),
      arrival: arrivalIn(page, before.page) ?? before.arrival,
    })
    if (before.page || !typing) showTyping(typing)
    else if (writing.get().disabled) showTyping(undefined)
    else void putBefore(storedIn(page))
    // Neither with a draft that nobody has seen yet, nor with what was typed since.
    if (!before.page && entered === draft.get().text) void submit()
    tellOutcomes(page)
    if (isClosed) release()
  }

  async function closeLast(handle: Handle): Promise<void> {
    if (isClosed) left = handle
    await lastCommand
    await lastCommand // by now also what has brought a refused text back
    handedIn.resolve()
    await allAnswered
    left = undefined
    handle.close()
  }

  /** The handle goes last, so that it still takes what was typed a moment ago. */
  function release(): void {
    const handle = active
    if (!handle) {
      handedIn.resolve()
      return
    }
    active = undefined
    observation?.close()
    void closeLast(handle)
    if (view.get().visible) void api.setVisibleConversation(null, session)
  }

  function fail(error: ErrorCode): void {
    release()
    view.update({ page: undefined, blocks: undefined, error })
    showTyping(undefined)
  }

  async function tellVisible(): Promise<void> {
    const handle = active
    const id = view.get().visible ? scope.conversationId : null
    const seen = await api.setVisibleConversation(id, session)
    if (!seen.ok && view.get().visible && handle === active) onError(seen.error.code)
  }

  async function open(): Promise<void> {
    // Both write into one draft: what is typed here would overwrite that, and be sent in its place.
    if (earlier !== undefined) await earlier
    const opened = await chat.open(scope)
    if (isClosed && !typing) {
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
    if (view.get().visible) await tellVisible()
  }

  /** Until the first snapshot is there, it stays here. */
  async function changeText(text: string, mentions?: Draft['mentions']): Promise<void> {
    const requestId = crypto.randomUUID()
    const next = { text, mentions }
    showTyping({ draft: next, requestId })
    if (!view.get().page) return
    isTextTaken = execute(setText(next), { requestId }, active ?? left)
    if (!(await isTextTaken)) settle(requestId)
  }

  function putBefore(first: Draft): Promise<void> {
    const { text, mentions } = joined(first, draft.get())
    return changeText(text, mentions)
  }

  async function loadOlder(): Promise<void> {
    const { page, pagingRequestId } = view.get()
    if (!page?.olderCursor || pagingRequestId) return
    const requestId = crypto.randomUUID()
    view.update({ pagingRequestId: requestId })
    const isTaken = await execute({ action: 'load-older', cursor: page.olderCursor }, { requestId })
    if (!isTaken) settle(requestId)
  }

  async function submit(): Promise<void> {
    const sent = draft.get()
    const { page } = view.get()
    if (!page) entered ??= sent.text
    if (!page || sent.text.trim() === '' || isSavingEdit || !writing.get().canSend) return
    const requestId = crypto.randomUUID()
    const isEdit = page.composer.mode === 'edit'
    /** The draft has the text back by then, but not what was typed a moment ago. */
    function lost({ operations }: ThreadPage): void {
      if (!isEdit && typing && !operations[typing.requestId]) void putBefore(sent)
    }
    // The main process sends the text that it holds, which must be the one that the user saw.
    const conditions = [typing && isTextTaken, writing.get().isAllowed]
    const isWanted = Promise.all(conditions).then((all) => !all.includes(false))
    const submitted = execute({ action: 'submit-composer' }, { requestId, isWanted, lost })
    if (isEdit) {
      isSavingEdit = true
      await submitted
      isSavingEdit = false
      return
    }
    // Empty at once: a second Enter finds nothing to send, and the next keys begin a new message.
    showTyping({ draft: { text: '' }, requestId })
    unanswered++
    if (!(await submitted)) turnedDown.push(sent)
    if (--unanswered > 0 || turnedDown.length === 0) return
    const back = turnedDown.reduce(joined) // together, and so in their order
    turnedDown = []
    if (active ?? left) await putBefore(back)
  }

  const requestFocus = () => view.update({ focusRequest: view.get().focusRequest + 1 })

  void open()

  return {
    view,
    draft,
    /** Whoever knows more of the conversation changes it. */
    writing,
    execute,
    changeText,
    loadOlder,
    /** Outside the program. */
    async openLink(url: string): Promise<void> {
      const handle = active
      if (!handle) return
      const opened = await files.openLink({ session, url })
      if (!opened.ok && handle === active) onError(opened.error.code)
    },
    /** Where messages can be forwarded to. */
    async targets(query: TargetQuery): ReturnType<Handle['targets']> {
      return active?.targets(query) ?? { ok: false, error: { code: 'ERR_STALE_SESSION' } }
    },
    /** Brings the user back to the composer. */
    requestFocus,

    /** For a list that doesn't fill its place: nobody could scroll to its start to ask for more. */
    fill(): void {
      const { page, pagingRequestId } = view.get()
      if (!page?.olderCursor || page.olderCursor === filledFrom || pagingRequestId) return
      filledFrom = page.olderCursor
      void loadOlder()
    },

    submit,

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

    setJustOpened: (justOpened: boolean) => view.update({ justOpened }),

    /** Messages count as read only while the user can see the chat. */
    setVisible(visible: boolean): void {
      if (visible === view.get().visible) return
      view.update({ visible })
      if (active) void tellVisible()
    },

    close(): void {
      isClosed = true
      const isLeft = Promise.all([earlier, handedIn.promise]).then(() => {
        if (leaving.get(scope.conversationId) === isLeft) leaving.delete(scope.conversationId)
      })
      leaving.set(scope.conversationId, isLeft)
      // What was typed before the first snapshot is handed in with that.
      if (view.get().page || !typing) release()
      view.update({ visible: false })
      if (active) void tellVisible()
    },
  }
}

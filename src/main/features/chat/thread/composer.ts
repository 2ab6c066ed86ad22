/*
 * Keeps what the user is writing and sends it. Text and reply target live in the stored draft of
 * the conversation, blanks in memory, and an edit stands apart from both, so that the draft
 * survives it. A submit goes out at once when what it answers is loaded and nothing is waiting;
 * otherwise it joins a queue that keeps the order of sending. A queued draft is hidden from the
 * composer while it waits, and given back if it fails.
 */
import {
  type ConversationDraft,
  makeDraft,
  restoreDraft,
} from '@quorl/app-core/domains/conversation'
import { type ChatMessage, frameReply, type Quote, rowOf } from '@quorl/app-core/domains/message'
import { parseMention } from '@quorl/app-core/domains/message/chat/wire'
import { createSerialQueue, exceedsChatTextLimit } from '@quorl/app-core/lib'
import {
  type ComposerView,
  type EditDraft,
  excerpt,
  type ReplyQuote,
} from '../../../../bridge/chat/index.ts'
import type { ErrorCode } from '../../../../bridge/index.ts'
import type { ChatActions, MessageName } from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { messageContent } from './message-content.ts'
import { codeOf } from './public-codes.ts'
import type { CreateThreadFeature, OpenConversation } from './thread-feature.ts'

interface Input {
  readonly text: string
  readonly mentions: readonly string[]
  readonly replyToMessageId?: string
}

type EditText = Pick<EditDraft<MessageName>, 'text' | 'originalText' | 'messageId' | 'savedDraft'>

type EditProgress =
  | { readonly status: 'editing' | 'saving' }
  | { readonly status: 'failed'; readonly error: { readonly code: ErrorCode } }

/** Without a row it is being looked for, or gone. */
interface Above {
  readonly id: string
  readonly isSought: boolean
  readonly row?: ChatMessage
}

const DIGEST_LENGTH = 60

const EMPTY: Input = { text: '', mentions: [] }
const EDITING: EditProgress = { status: 'editing' }

/** Also where what it answers has got another id. */
const isSame = (a?: ConversationDraft, b?: ConversationDraft): boolean =>
  a?.text === b?.text && a?.updatedAt === b?.updatedAt

/** What the user is writing: a text, an answer, or another wording of an earlier message. */
export const createComposer: CreateThreadFeature = (thread) => {
  const { readConversation, getMessage, findMessage, authorOf, senderOf, mentions } = thread
  const { actions, assertCurrent, maySend, notify } = thread
  const { messageNames, prefs, serverTimeNow } = thread.data
  const { idOf, shownAs } = messageNames
  /** Blanks are no draft: they stay here, with what they answer. */
  let emptyInput = EMPTY
  /** A draft that was entered and waits for what it answers. It stays stored until it has left. */
  let entered: ConversationDraft | undefined
  // Sends that have not finished. While it is above zero, later submits must queue too, or they
  // would overtake the earlier ones.
  let waiting = 0
  const inTurn = createSerialQueue()
  /** What the draft answers, where that stands above the loaded rows. */
  let above: Above | undefined
  let edit: EditText | undefined
  let progress: EditProgress = EDITING
  let lastComposerSendRequestId: string | undefined

  // A stored draft that has been entered is passed over, so the composer looks empty although the
  // draft is still stored. The id in emptyInput is looked up anew, because it may have changed
  // since it was kept.
  function input({ sessionId } = readConversation()): Input {
    const { draft } = prefs.getPref(sessionId)
    if (draft && !isSame(draft, entered)) return restoreDraft(draft)
    const { replyToMessageId: id } = emptyInput
    return id ? { ...emptyInput, replyToMessageId: idOf(id) } : emptyInput
  }

  function save({ text, ...context }: Input, { sessionId } = readConversation()): void {
    const draft = makeDraft(text, { now: serverTimeNow(), ...context })
    // Where makeDraft gives no draft, the text and its reply target are kept here and the stored
    // draft is removed. Mentions are dropped.
    emptyInput = draft ? EMPTY : { ...context, text, mentions: [] }
    prefs.setDraft(sessionId, draft)
  }

  function assertNotSaving(): void {
    if (progress.status === 'saving') throw new DesktopSessionError('ERR_BUSY')
  }

  async function lookAbove(id: string): Promise<void> {
    // Marked before the first await, so that the next drawing does not start a second search for
    // the same id.
    above = { id, isSought: true }
    const row = await findMessage(id).catch(() => undefined)
    // The user may have turned to another message meanwhile; a late result must not replace that
    // one.
    if (above?.id !== id) return
    above = { id, isSought: false, row }
    notify()
  }

  // Called for each drawing, and starts a search where one is needed. It looks further only if
  // older rows exist: otherwise a row that is not loaded counts as deleted.
  function quote(messageId: string, open: OpenConversation): ReplyQuote<MessageName> {
    const loaded = rowOf(open.conversation, messageId)
    if (loaded || !open.conversation.hasMore) above = undefined
    else if (above?.id !== messageId) void lookAbove(messageId)
    const row = loaded ?? above?.row
    const name = shownAs(messageId)
    if (!row && above?.isSought) {
      // Until the search ends the message counts as available, so that the page does not call it
      // deleted too early.
      return { messageId: name, available: true, summary: '', author: '' }
    }
    return {
      messageId: name,
      available: row !== undefined,
      summary: row ? excerpt(messageContent(row).summary) : '消息已删除',
      author: authorOf(row, open),
    }
  }

  function startEdit(next: EditText | undefined): void {
    edit = next
    progress = EDITING
  }

  async function saveEdit(
    send: ChatActions['edit'],
    messageId: string,
    text: string | Promise<string>,
  ): Promise<void> {
    // Set before anything is awaited, so the other composer commands meet ERR_BUSY from here on.
    progress = { status: 'saving' }
    try {
      await send(readConversation().conversation.id, messageId, await text)
      startEdit(undefined)
    } catch (error) {
      // The edit stays open with its text, so the user can submit it again. The error is thrown
      // on, for the command's record to fail as well.
      progress = { status: 'failed', error: { code: codeOf(error) } }
      throw error
    }
  }

  /** What others get of an answered message, if it is still here. */
  function quoteFor(row: ChatMessage | undefined, id: string, open: OpenConversation): Quote {
    const digest = row ? messageContent(row).summary.slice(0, DIGEST_LENGTH) : '消息已删除'
    return { id, sender: row ? senderOf(row, open) : authorOf(row, open), digest }
  }

  /** An anonymous quote is made anew: what stood there before is not looked at. */
  async function withNewQuote(text: string, { id }: Quote): Promise<string> {
    const open = readConversation()
    const row = await findMessage(id).catch(() => undefined)
    return frameReply(text, quoteFor(row, id, open))
  }

  function submitEdit(name: MessageName, text: string): Promise<void> | undefined {
    assertNotSaving()
    const row = getMessage(name, 'edit')
    const { summary, quote } = messageContent(row)
    // An unchanged text sends nothing and just leaves the edit.
    if (text !== summary) {
      const isAnonymous = readConversation().conversation.kind === 'privacy'
      const answer = (to: Quote) => (isAnonymous ? withNewQuote(text, to) : frameReply(text, to))
      return saveEdit(actions().edit, row.id, quote ? answer(quote) : text)
    }
    startEdit(undefined)
  }

  /** What leaves. An answer is plain text, with those whom it names as others know them. */
  function wordsOf({ text, mentions: saved, replyToMessageId }: Input): string {
    const wire = mentions?.frame(text, saved) ?? text.trim()
    return replyToMessageId ? (parseMention(wire)?.text ?? wire).trim() : wire
  }

  function send(
    requestId: string,
    words: string,
    open: OpenConversation,
    answered?: ChatMessage,
  ): void {
    const { id } = open.conversation
    const rows = () => thread.core.messages.getConversation(id)?.messages
    const before = rows()
    const wire = answered ? frameReply(words, quoteFor(answered, answered.id, open)) : words
    actions().sendText(id, wire)
    // Compares the lists by identity: the request id is published only if sendText has put another
    // list of rows in place.
    if (rows() !== before) lastComposerSendRequestId = requestId
  }

  /** Puts it in front of what was written since. */
  function giveBack(draft: Input, open: OpenConversation): void {
    const since = input(open)
    const moved = mentions?.moved(since.mentions, draft.text.length) ?? []
    const back = {
      text: draft.text + since.text,
      mentions: [...draft.mentions, ...moved],
      replyToMessageId: since.replyToMessageId ?? draft.replyToMessageId,
    }
    save(back, open)
  }

  /** Sends the draft as it is now, whatever the user writes or opens until its turn has come. */
  async function sendInTurn(
    requestId: string,
    draft: Input,
    open: OpenConversation,
  ): Promise<void> {
    const { sessionId } = open
    const { replyToMessageId: id } = draft
    // Words and answered message are fixed now, before the turn comes, so later changes to the
    // draft do not reach this send.
    const words = wordsOf(draft)
    const found = id ? findMessage(id, 'reply') : undefined
    const stored = prefs.getPref(sessionId).draft
    // From here input passes over this draft, and the user starts with an empty composer.
    entered = stored
    waiting++
    try {
      const sent = inTurn(async () => {
        const answered = await found
        // Time has passed in the queue, so the session and the right to send are checked again
        // just before sending.
        assertCurrent()
        maySend()
        send(requestId, words, open, answered)
        // Removes the draft only if it is still the one that was sent; what the user has written
        // since stays.
        if (isSame(prefs.getPref(sessionId).draft, stored)) prefs.setDraft(sessionId, undefined)
      })
      // Waiting for both lets a failed lookup be told at once, without waiting for the sends ahead
      // in the queue.
      await Promise.all([found, sent])
    } catch (error) {
      // Must come before entered is cleared: otherwise input would return the stored draft again,
      // and "hi" would come back as "hihi".
      giveBack(draft, open)
      if (entered === stored) entered = undefined
      throw error
    } finally {
      waiting--
    }
  }

  // Fails at once for a blank or overlong text, which leaves the draft untouched. An open edit is
  // submitted in place of the draft.
  function submit(requestId: string): void | Promise<void> {
    maySend()
    const open = readConversation()
    const draft = input(open)
    const { text } = edit ?? draft
    if (text.trim() === '') throw new DesktopSessionError('ERR_EMPTY_TEXT')
    if (exceedsChatTextLimit(text)) throw new DesktopSessionError('ERR_MESSAGE_TOO_LONG')
    if (edit) return submitEdit(edit.messageId, text.trim())
    const { replyToMessageId: id } = draft
    const isAbove = id && !rowOf(open.conversation, id) && open.conversation.hasMore
    // If a first answer waits for its older message and a second text is submitted, waiting is 1
    // and the second lines up behind it.
    if (isAbove || waiting > 0) return sendInTurn(requestId, draft, open)
    send(requestId, wordsOf(draft), open, id ? getMessage(id, 'reply') : undefined)
    // Comes after the send, so that a send that throws leaves the draft in place.
    save(EMPTY)
  }

  function view(open: OpenConversation): ComposerView<MessageName> {
    if (edit) return { mode: 'edit', ...edit, ...progress }
    const { text, replyToMessageId } = input(open)
    if (!replyToMessageId) return { mode: 'text', text }
    return { mode: 'reply', text, target: quote(replyToMessageId, open) }
  }

  return {
    view: (open) => ({ composer: view(open), lastComposerSendRequestId }),

    commands: {
      'set-text'({ text }) {
        if (text.includes('\0')) throw new DesktopSessionError('ERR_ARGUMENT')
        assertNotSaving()
        // During an edit the typed text goes to the edit alone, and the stored draft is not
        // touched.
        if (edit) startEdit({ ...edit, text })
        else save({ ...input(), text, mentions: [] })
      },

      'set-group-text'(command) {
        const { text } = command
        if (!mentions || edit) throw new DesktopSessionError('ERR_INVALID_STATE')
        if (text.includes('\0')) throw new DesktopSessionError('ERR_ARGUMENT')
        save({ ...input(), text, mentions: mentions.encode(command) })
      },

      'begin-edit'({ messageId }) {
        assertNotSaving()
        const { summary: text } = messageContent(getMessage(messageId, 'edit'))
        startEdit({ text, originalText: text, messageId, savedDraft: input().text })
      },

      'begin-reply'({ messageId }) {
        assertNotSaving()
        // Keeps the id of the row itself, not the name by which the page asked for it.
        const { id } = getMessage(messageId, 'reply')
        startEdit(undefined)
        save({ ...input(), replyToMessageId: id })
      },

      'cancel-composer'() {
        assertNotSaving()
        // Cancels one thing: an open edit, or else the reply target. The draft's text stays in
        // both cases.
        if (edit) startEdit(undefined)
        else save({ ...input(), replyToMessageId: undefined })
      },

      'submit-composer': (_, requestId) => submit(requestId),
    },
  }
}

import { makeDraft, restoreDraft } from '@quorl/app-core/domains/conversation'
import { type ChatMessage, frameReply, type Quote, rowOf } from '@quorl/app-core/domains/message'
import { parseMention } from '@quorl/app-core/domains/message/chat/wire'
import { exceedsChatTextLimit } from '@quorl/app-core/lib'
import {
  type ComposerView,
  type EditDraft,
  excerpt,
  type ReplyQuote,
} from '../../../../bridge/chat/index.ts'
import type { ErrorCode } from '../../../../bridge/index.ts'
import type { ChatActions } from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { messageContent } from './message-content.ts'
import { codeOf } from './public-codes.ts'
import type { CreateThreadFeature, OpenConversation } from './thread-feature.ts'

interface Input {
  readonly text: string
  readonly mentions: readonly string[]
  readonly replyToMessageId?: string
}

type EditText = Pick<EditDraft, 'text' | 'originalText' | 'messageId' | 'savedDraft'>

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

/** What the user is writing: a text, an answer, or another wording of an earlier message. */
export const createComposer: CreateThreadFeature = (thread) => {
  const { readConversation, getMessage, findMessage, authorOf, senderOf, mentions } = thread
  const { actions, maySend, notify } = thread
  const { prefs, serverTimeNow } = thread.data
  /** Blanks are no draft: they stay here, with what they answer. */
  let emptyInput = EMPTY
  /** What the draft answers, where that stands above the loaded rows. */
  let above: Above | undefined
  let edit: EditText | undefined
  let progress: EditProgress = EDITING
  let lastComposerSendRequestId: string | undefined

  function input({ sessionId } = readConversation()): Input {
    const { draft } = prefs.getPref(sessionId)
    return draft ? restoreDraft(draft) : emptyInput
  }

  function save({ text, ...context }: Input): void {
    const draft = makeDraft(text, { now: serverTimeNow(), ...context })
    emptyInput = draft ? EMPTY : { ...context, text, mentions: [] }
    prefs.setDraft(readConversation().sessionId, draft)
  }

  function assertNotSaving(): void {
    if (progress.status === 'saving') throw new DesktopSessionError('ERR_BUSY')
  }

  async function lookAbove(id: string): Promise<void> {
    above = { id, isSought: true }
    const row = await findMessage(id).catch(() => undefined)
    if (above?.id !== id) return
    above = { id, isSought: false, row }
    notify()
  }

  function quote(messageId: string, open: OpenConversation): ReplyQuote {
    const loaded = rowOf(open.conversation, messageId)
    if (loaded || !open.conversation.hasMore) above = undefined
    else if (above?.id !== messageId) void lookAbove(messageId)
    const row = loaded ?? above?.row
    if (!row && above?.isSought) return { messageId, available: true, summary: '', author: '' }
    return {
      messageId,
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
    progress = { status: 'saving' }
    try {
      await send(readConversation().conversation.id, messageId, await text)
      startEdit(undefined)
    } catch (error) {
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
    const row = await findMessage(id).catch(() => undefined)
    return frameReply(text, quoteFor(row, id, readConversation()))
  }

  function submitEdit(messageId: string, text: string): Promise<void> | undefined {
    assertNotSaving()
    const { summary, quote } = messageContent(getMessage(messageId, 'edit'))
    if (text !== summary) {
      const isAnonymous = readConversation().conversation.kind === 'privacy'
      const answer = (to: Quote) => (isAnonymous ? withNewQuote(text, to) : frameReply(text, to))
      return saveEdit(actions().edit, messageId, quote ? answer(quote) : text)
    }
    startEdit(undefined)
  }

  function send(requestId: string, { text, mentions: saved }: Input, answered?: ChatMessage): void {
    const open = readConversation()
    const { conversation } = open
    let wire = mentions?.frame(text, saved) ?? text.trim()
    if (answered) {
      // An answer is plain text, with those whom it names as others know them.
      const words = parseMention(wire)?.text ?? wire
      wire = frameReply(words.trim(), quoteFor(answered, answered.id, open))
    }
    actions().sendText(conversation.id, wire)
    const isAdded = readConversation().conversation.messages !== conversation.messages
    if (isAdded) lastComposerSendRequestId = requestId
    save(EMPTY)
  }

  /** `found`: what is answered, once it was looked for by this id. Its own may be another by now. */
  function submit(
    requestId: string,
    found?: { readonly id: string; readonly row: ChatMessage },
  ): void | Promise<void> {
    maySend()
    const draft = input()
    const { text } = edit ?? draft
    if (text.trim() === '') throw new DesktopSessionError('ERR_EMPTY_TEXT')
    if (exceedsChatTextLimit(text)) throw new DesktopSessionError('ERR_MESSAGE_TOO_LONG')
    if (edit) return submitEdit(edit.messageId, text.trim())
    const { replyToMessageId: id } = draft
    if (!id) return send(requestId, draft)
    if (id === found?.id) return send(requestId, draft, found.row)
    const { conversation } = readConversation()
    const isAbove = !rowOf(conversation, id) && conversation.hasMore
    if (!isAbove) return send(requestId, draft, getMessage(id, 'reply'))
    return findMessage(id, 'reply').then((row) => submit(requestId, { id, row }))
  }

  function view(open: OpenConversation): ComposerView {
    if (edit) return { mode: 'edit', ...edit, ...progress }
    const { text, replyToMessageId } = input(open)
    if (!replyToMessageId) return { mode: 'text', text }
    return { mode: 'reply', text, target: quote(replyToMessageId, open) }
  }

  return {
    view: (open) => ({ composer: view(open), lastComposerSendRequestId }),

    onSent({ rowId, id }) {
      // A draft is kept with the account, which sees to it.
      if (emptyInput.replyToMessageId !== rowId) return
      emptyInput = { ...emptyInput, replyToMessageId: id }
    },

    commands: {
      'set-text'({ text }) {
        if (text.includes('\0')) throw new DesktopSessionError('ERR_ARGUMENT')
        assertNotSaving()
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
        const row = getMessage(messageId, 'edit')
        const { summary: text } = messageContent(row)
        startEdit({ text, originalText: text, messageId: row.id, savedDraft: input().text })
      },

      'begin-reply'({ messageId }) {
        assertNotSaving()
        const { id } = getMessage(messageId, 'reply')
        startEdit(undefined)
        save({ ...input(), replyToMessageId: id })
      },

      'cancel-composer'() {
        assertNotSaving()
        if (edit) startEdit(undefined)
        else save({ ...input(), replyToMessageId: undefined })
      },

      'submit-composer': (_, requestId) => submit(requestId),
    },
  }
}

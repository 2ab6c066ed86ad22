import { makeDraft, restoreDraft } from '@quorl/app-core/domains/conversation'
import {
  type ChatMessage,
  type Conversation,
  frameReply,
  parseReply,
  rowOf,
} from '@quorl/app-core/domains/message'
import { exceedsChatTextLimit } from '@quorl/app-core/lib'
import type {
  ComposerView,
  EditDraft,
  MessageAction,
  ReplyQuote,
} from '../../../../bridge/chat/index.ts'
import type { ErrorCode } from '../../../../bridge/index.ts'
import type { ChatActions, ConversationData } from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { excerpt } from './excerpt.ts'
import { messageContent } from './message-content.ts'
import { authorOf } from './message-views.ts'

/** The conversation as it is at this moment. */
export interface OpenConversation {
  readonly conversation: Conversation
  readonly sessionId: string
  readonly peerName: string
}

export interface ComposerPorts {
  readonly data: Pick<ConversationData, 'prefs' | 'serverTimeNow'>
  read(): OpenConversation
  /** Fails where the message is gone, or does not allow that. */
  messageFor(messageId: string, action: MessageAction): ChatMessage
  actions(): ChatActions
  codeOf(error: unknown): ErrorCode
}

interface Input {
  readonly text: string
  readonly replyToMessageId?: string
}

type EditText = Pick<EditDraft, 'text' | 'originalText' | 'messageId' | 'savedDraft'>

type EditProgress =
  | { readonly status: 'editing' | 'saving' }
  | { readonly status: 'failed'; readonly error: { readonly code: ErrorCode } }

const DIGEST_LENGTH = 60

const EMPTY: Input = { text: '' }
const EDITING: EditProgress = { status: 'editing' }

/** What the user is writing: a text, an answer, or another wording of an earlier message. */
export function createComposer(ports: ComposerPorts) {
  const { read, messageFor, actions, codeOf } = ports
  const { prefs, serverTimeNow } = ports.data
  /** Blanks are no draft: they stay here, with what they answer. */
  let blank = EMPTY
  let edit: EditText | undefined
  let progress: EditProgress = EDITING
  let lastSendRequestId: string | undefined

  function input({ sessionId } = read()): Input {
    const { draft } = prefs.getPref(sessionId)
    return draft ? restoreDraft(draft) : blank
  }

  function save(text: string, replyToMessageId?: string): void {
    const draft = makeDraft(text, { now: serverTimeNow(), replyToMessageId })
    blank = draft ? EMPTY : { text, replyToMessageId }
    prefs.setDraft(read().sessionId, draft)
  }

  function assertNotSaving(): void {
    if (progress.status === 'saving') throw new DesktopSessionError('ERR_BUSY')
  }

  function quote(messageId: string, { conversation, peerName } = read()): ReplyQuote {
    const row = rowOf(conversation, messageId)
    return {
      messageId,
      available: row !== undefined,
      summary: row ? excerpt(messageContent(row).summary) : '消息已删除',
      author: row ? authorOf(row, peerName) : peerName,
    }
  }

  function startEdit(next: EditText | undefined): void {
    edit = next
    progress = EDITING
  }

  async function saveEdit(
    send: ChatActions['edit'],
    messageId: string,
    text: string,
  ): Promise<void> {
    progress = { status: 'saving' }
    try {
      await send(read().conversation.id, messageId, text)
      startEdit(undefined)
    } catch (error) {
      progress = { status: 'failed', error: { code: codeOf(error) } }
      throw error
    }
  }

  function submitEdit(messageId: string, text: string): Promise<void> | undefined {
    assertNotSaving()
    const row = messageFor(messageId, 'edit')
    const reply = parseReply(row.text)
    const wire = reply ? frameReply(text, reply.quote) : text
    if (wire !== row.text) return saveEdit(actions().edit, messageId, wire)
    startEdit(undefined)
  }

  function send(requestId: string, text: string, replyToMessageId?: string): void {
    const { conversation } = read()
    let wire = text
    if (replyToMessageId) {
      messageFor(replyToMessageId, 'reply')
      const { author, summary } = quote(replyToMessageId)
      const digest = summary.slice(0, DIGEST_LENGTH)
      wire = frameReply(text, { id: replyToMessageId, sender: author, digest })
    }
    actions().sendText(conversation.id, wire)
    const isAdded = read().conversation.messages !== conversation.messages
    if (isAdded) lastSendRequestId = requestId
    save('')
  }

  return {
    lastSendRequestId: (): string | undefined => lastSendRequestId,

    view(open: OpenConversation): ComposerView {
      if (edit) return { mode: 'edit', ...edit, ...progress }
      const { text, replyToMessageId } = input(open)
      if (!replyToMessageId) return { mode: 'text', text }
      return { mode: 'reply', text, target: quote(replyToMessageId, open) }
    },

    setText(text: string): void {
      if (text.includes('\0')) throw new DesktopSessionError('ERR_ARGUMENT')
      assertNotSaving()
      if (edit) startEdit({ ...edit, text })
      else save(text, input().replyToMessageId)
    },

    beginEdit(messageId: string): void {
      assertNotSaving()
      const { summary: text } = messageContent(messageFor(messageId, 'edit'))
      startEdit({ text, originalText: text, messageId, savedDraft: input().text })
    },

    beginReply(messageId: string): void {
      assertNotSaving()
      messageFor(messageId, 'reply')
      startEdit(undefined)
      save(input().text, messageId)
    },

    cancel(): void {
      assertNotSaving()
      if (edit) startEdit(undefined)
      else save(input().text)
    },

    submit(requestId: string): Promise<void> | undefined {
      const { text, replyToMessageId } = edit ? { text: edit.text } : input()
      const value = text.trim()
      if (value === '') throw new DesktopSessionError('ERR_EMPTY_TEXT')
      if (exceedsChatTextLimit(text)) throw new DesktopSessionError('ERR_MESSAGE_TOO_LONG')
      if (edit) return submitEdit(edit.messageId, value)
      send(requestId, value, replyToMessageId)
    },
  }
}

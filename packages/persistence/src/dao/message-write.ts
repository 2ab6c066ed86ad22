/*
 * Builds the column values under which a message is stored, the counterpart of rowToMessage.
 * Absent fields become NULL, flags become 0 or 1, and what has no column goes through packPayload.
 * The caller passes in the functions that read the text, for the search column and for deciding
 * whether a local file path is kept.
 */
import type { ChatMessage, MediaFrame } from '@quorl/app-core/domains/message'
import type { SqlValue } from '../database/index.ts'
import { encodeBody } from '../migrations/index.ts'
import { packPayload } from './message-payload.ts'

export interface MessageTexts {
  /** The words a person wrote, the same that the search index was filled with. */
  searchableText(text: string): string
  parseMedia(text: string): MediaFrame | null
}

/** Images and albums are found again by account and reference; a picker's path soon ends. */
function keepsLocalFile(text: string, { parseMedia }: MessageTexts): boolean {
  const frame = parseMedia(text)
  // A single video keeps its path; text without a media frame, an image, or a frame with items
  // does not.
  return frame?.mediaType === 'video' && frame.items === undefined
}

export function messageColumns(
  conversationId: string,
  message: ChatMessage,
  texts: MessageTexts,
): Record<string, SqlValue> {
  // Pending files are packed for own messages only. The mediaUri that rowToMessage derives from
  // them is dropped for an image and derived again on the next read. An empty reactions object is
  // stored as NULL, the same as none.
  const { id, fromMe, text, ts, order, reactions, mediaUri } = message
  return {
    id,
    conv_id: conversationId,
    created_at: ts,
    key_epoch: null,
    server_seq: null,
    sender: message.senderDid ?? null,
    sender_sign_pub: message.senderSignPub ?? null,
    pseudonym: message.pseudonym ?? null,
    from_me: Number(fromMe),
    type: message.system ? 'system' : 'text',
    body: encodeBody(text),
    status: message.status ?? null,
    ts,
    order_l: order?.l ?? null,
    order_c: order?.c ?? null,
    order_dev: order?.dev ?? null,
    order_seq: order?.seq ?? null,
    sent_seq: message.sentSeq ?? null,
    sent_dev: message.sentDev ?? null,
    undecryptable: Number(message.undecryptable ?? false),
    error: message.error ?? null,
    reactions: reactions && Object.keys(reactions).length > 0 ? JSON.stringify(reactions) : null,
    payload: packPayload({
      ...message,
      pendingMediaUris: fromMe ? message.pendingMediaUris : undefined,
      mediaUri: mediaUri && keepsLocalFile(text, texts) ? mediaUri : undefined,
    }),
    search_text: texts.searchableText(text),
  }
}

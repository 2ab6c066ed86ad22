import type { ChatMessage } from '@quorl/app-core/domains/message'
import { asList, asRecord, type JsonRecord, parseJson } from '@quorl/app-core/lib'

/** A record that is still being put together. */
export type Draft<T> = { -readonly [Name in keyof T]: T[Name] }

/** What a message carries besides its text. */
export type MessagePayload = Pick<
  ChatMessage,
  | 'pendingMediaUris'
  | 'mediaUri'
  | 'mediaSendSeq'
  | 'meeting'
  | 'call'
  | 'editedAt'
  | 'edits'
  | 'linkPreview'
  | 'originalText'
  | 'translatedFrom'
>

const MAX_PENDING = 9

export function packPayload(payload: MessagePayload): string | null {
  const { pendingMediaUris, mediaUri, mediaSendSeq, meeting, call } = payload
  const { editedAt, edits, linkPreview, originalText, translatedFrom } = payload
  const carries =
    pendingMediaUris?.length ||
    mediaUri ||
    mediaSendSeq !== undefined ||
    meeting ||
    call ||
    editedAt ||
    edits?.length ||
    linkPreview ||
    originalText ||
    translatedFrom
  if (!carries) return null
  return JSON.stringify({
    pendingMediaUris,
    mediaUri,
    mediaSendSeq,
    meeting,
    call,
    editedAt,
    edits,
    linkPreview,
    originalText,
    translatedFrom,
  })
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Files that the program may send: a path that climbs out of its folder is none of them. */
const isPendingUri = (value: unknown): value is string =>
  isText(value) &&
  (value.startsWith('file://') ||
    (/^pending-(video|media)\//.test(value) && !value.split('/').includes('..')))

const isEdit = (value: unknown): value is { text: string; ts: number } => {
  const { text, ts } = asRecord(value)
  return typeof text === 'string' && typeof ts === 'number'
}

const isLink = (value: unknown): value is ChatMessage['linkPreview'] =>
  typeof asRecord(value).url === 'string'

function parse(stored: string): JsonRecord {
  const fields = parseJson(stored)
  // Not the parser's own message, which quotes the text: earlier versions of a message are in it.
  if (fields === undefined) console.warn('[db] 消息附件解析失败,按普通消息渲染:', 'invalid JSON')
  return asRecord(fields)
}

/** A field that is not what it should be is left out; the others stay. */
export function unpackPayload(stored: string | null): MessagePayload {
  if (!stored) return {}
  const fields = parse(stored)
  const payload: Draft<MessagePayload> = {}
  const pending = asList(fields.pendingMediaUris)
  if (pending.length > 0 && pending.length <= MAX_PENDING && pending.every(isPendingUri)) {
    payload.pendingMediaUris = [...pending]
  }
  if (isText(fields.mediaUri)) payload.mediaUri = fields.mediaUri
  const { mediaSendSeq, editedAt } = fields
  if (typeof mediaSendSeq === 'number' && Number.isSafeInteger(mediaSendSeq) && mediaSendSeq >= 0) {
    payload.mediaSendSeq = mediaSendSeq
  }
  if (fields.meeting) payload.meeting = fields.meeting
  if (fields.call) payload.call = fields.call
  if (typeof editedAt === 'number') payload.editedAt = editedAt
  const edits = asList(fields.edits).filter(isEdit)
  if (edits.length > 0) payload.edits = edits.map(({ text, ts }) => ({ text, ts }))
  if (isLink(fields.linkPreview)) payload.linkPreview = fields.linkPreview
  if (isText(fields.originalText)) payload.originalText = fields.originalText
  if (isText(fields.translatedFrom)) payload.translatedFrom = fields.translatedFrom
  return payload
}

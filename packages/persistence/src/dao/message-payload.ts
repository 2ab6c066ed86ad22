import type { ChatMessage } from '@quorl/app-core/domains/message'
import { asList, asRecord, type JsonRecord, parseJson } from '@quorl/app-core/lib'

/** A record that is still being put together. */
export type Draft<T> = { -readonly [Name in keyof T]: T[Name] }

/** What a message carries besides its text. */
export type MessagePayload = Pick<
  ChatMessage,
  | 'nonce'
  | 'pendingMediaUris'
  | 'mediaUri'
  | 'mediaSendSeq'
  | 'meeting'
  | 'call'
  | 'editedAt'
  | 'edits'
  | 'editTimes'
  | 'reactionTimes'
  | 'linkPreview'
  | 'originalText'
  | 'translatedFrom'
>

const MAX_PENDING = 9

export function packPayload(payload: MessagePayload): string | null {
  const { nonce, pendingMediaUris, mediaUri, mediaSendSeq, meeting, call } = payload
  const { editedAt, edits, editTimes, reactionTimes } = payload
  const { linkPreview, originalText, translatedFrom } = payload
  const carries =
    nonce ||
    pendingMediaUris?.length ||
    mediaUri ||
    mediaSendSeq !== undefined ||
    meeting ||
    call ||
    editedAt ||
    edits?.length ||
    editTimes ||
    reactionTimes ||
    linkPreview ||
    originalText ||
    translatedFrom
  if (!carries) return null
  return JSON.stringify({
    nonce, // the first, by which the index knows such a row
    pendingMediaUris,
    mediaUri,
    mediaSendSeq,
    meeting,
    call,
    editedAt,
    edits,
    editTimes,
    reactionTimes,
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

function timesIn(value: unknown): Record<string, number> | undefined {
  const times = Object.entries(asRecord(value)).filter(
    (entry): entry is [string, number] => typeof entry[1] === 'number',
  )
  return times.length > 0 ? Object.fromEntries(times) : undefined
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
  if (isText(fields.nonce)) payload.nonce = fields.nonce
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
  const editTimes = timesIn(fields.editTimes)
  if (editTimes) payload.editTimes = editTimes
  const reactionTimes = timesIn(fields.reactionTimes)
  if (reactionTimes) payload.reactionTimes = reactionTimes
  if (isLink(fields.linkPreview)) payload.linkPreview = fields.linkPreview
  if (isText(fields.originalText)) payload.originalText = fields.originalText
  if (isText(fields.translatedFrom)) payload.translatedFrom = fields.translatedFrom
  return payload
}

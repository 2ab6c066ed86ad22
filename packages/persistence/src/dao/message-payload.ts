import type { ChatMessage } from '@quorl/app-core/domains/message'
import { asList, asRecord, type JsonRecord, parseJson } from '@quorl/app-core/lib'

/** What a message carries besides its text: all that has no column and outlasts the program. */
export type MessagePayload = Omit<
  ChatMessage,
  | 'id'
  | 'fromMe'
  | 'text'
  | 'ts'
  | 'order'
  | 'status'
  | 'error'
  | 'sentSeq'
  | 'sentDev'
  | 'senderDid'
  | 'senderSignPub'
  | 'pseudonym'
  | 'system'
  | 'undecryptable'
  | 'reactions'
  | 'progress'
  | 'mediaUris'
>

const MAX_PENDING = 9

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

const isNumber = (value: unknown): value is number => typeof value === 'number'

const isCount = (value: unknown): value is number =>
  isNumber(value) && Number.isSafeInteger(value) && value >= 0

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

const only =
  <T>(is: (value: unknown) => value is T) =>
  (value: unknown): T | undefined =>
    is(value) ? value : undefined

const anything = (value: unknown) => value || undefined

function pendingIn(value: unknown): string[] | undefined {
  const pending = asList(value)
  if (pending.length > 0 && pending.length <= MAX_PENDING && pending.every(isPendingUri)) {
    return [...pending]
  }
}

function editsIn(value: unknown): ChatMessage['edits'] {
  const edits = asList(value).filter(isEdit)
  if (edits.length > 0) return edits.map(({ text, ts }) => ({ text, ts }))
}

function timesIn(value: unknown): Record<string, number> | undefined {
  const times = Object.entries(asRecord(value)).filter(
    (entry): entry is [string, number] => typeof entry[1] === 'number',
  )
  return times.length > 0 ? Object.fromEntries(times) : undefined
}

/** How each field is read back, in the order in which they are stored. */
const FIELDS: {
  readonly [Name in keyof MessagePayload]-?: (stored: unknown) => MessagePayload[Name]
} = {
  nonce: only(isText), // the first, by which the index knows such a row
  pendingMediaUris: pendingIn,
  mediaUri: only(isText),
  mediaSendSeq: only(isCount),
  meeting: anything,
  call: anything,
  editedAt: only(isNumber),
  edits: editsIn,
  editTimes: timesIn,
  reactionTimes: timesIn,
  linkPreview: only(isLink),
  originalText: only(isText),
  translatedFrom: only(isText),
}

const NAMES = Object.keys(FIELDS) as (keyof MessagePayload)[]

export function packPayload(payload: MessagePayload): string | null {
  const { pendingMediaUris, mediaSendSeq, edits } = payload
  const carried = {
    ...payload,
    pendingMediaUris: pendingMediaUris?.length,
    mediaSendSeq: mediaSendSeq !== undefined, // zero is a number too
    edits: edits?.length,
  }
  if (!NAMES.some((name) => carried[name])) return null
  return JSON.stringify(Object.fromEntries(NAMES.map((name) => [name, payload[name]])))
}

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
  const sound = NAMES.map((name) => [name, FIELDS[name](fields[name])])
  return Object.fromEntries(sound.filter(([, value]) => value !== undefined))
}

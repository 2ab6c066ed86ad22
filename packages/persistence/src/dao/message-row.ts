/*
 * Turns rows of the message table into ChatMessage records and supplies the column list for
 * selecting them. Plain columns are copied first, then the payload is unpacked over the draft, and
 * reactions come last. Values that are missing in the row leave their field absent instead of
 * null. Whether a message is the account's own must be known before its payload is added, as files
 * waiting to be sent are taken over for own messages alone.
 */
import type { ChatMessage } from '@quorl/app-core/domains/message'
import { asRecord, LOCAL_SYSTEM_DEV, parseJson } from '@quorl/app-core/lib'
import { decodeBody } from '../migrations/index.ts'
import { unpackPayload } from './message-payload.ts'

/** A record that is still being put together. */
type Draft<T> = { -readonly [Name in keyof T]: T[Name] }

export interface MessageRow {
  id: string
  from_me: number
  sender: string | null
  sender_sign_pub: string | null
  pseudonym: string | null
  type: string
  body: string | null
  status: ChatMessage['status'] | null
  ts: number
  order_l: number | null
  order_c: number | null
  order_dev: string | null
  order_seq: number | null
  sent_seq: number | null
  sent_dev: string | null
  undecryptable: number
  error: string | null
  reactions: string | null
  payload: string | null
}

/**
 * The type rejects a name that MessageRow lacks, but not a column left out here. Such a column
 * would be undefined in the row and slip through the checks against null below.
 */
const COLUMNS: readonly (keyof MessageRow)[] = [
  'id',
  'from_me',
  'sender',
  'sender_sign_pub',
  'pseudonym',
  'type',
  'body',
  'status',
  'ts',
  'order_l',
  'order_c',
  'order_dev',
  'order_seq',
  'sent_seq',
  'sent_dev',
  'undecryptable',
  'error',
  'reactions',
  'payload',
]

/**
 * The table prefix keeps the names unambiguous where a query joins message with another source.
 */
export const MSG_COLS = COLUMNS.map((column) => `message.${column}`).join(', ')

/** Earlier builds kept one emoji for each person, not a list. */
function reactionsOf(stored: string): Record<string, string[]> | undefined {
  // A single emoji and a list end up alike: 'a' and ['a', ''] both give ['a']. A reactor left
  // without any emoji is dropped.
  const entries = Object.entries(asRecord(parseJson(stored))).flatMap(([reactor, value]) => {
    const emojis = [value].flat().filter((emoji) => typeof emoji === 'string' && emoji !== '')
    return emojis.length > 0 ? [[reactor, emojis]] : []
  })
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}

function addPayload(message: Draft<ChatMessage>, stored: string): void {
  // These two are held back from the plain copy: an editedAt of 0 is left out, and pending files
  // depend on fromMe.
  const { pendingMediaUris, editedAt, ...others } = unpackPayload(stored)
  Object.assign(message, others)
  if (editedAt) message.editedAt = editedAt
  if (message.fromMe && pendingMediaUris) {
    message.pendingMediaUris = pendingMediaUris
    // The first pending file replaces any stored mediaUri. With files a and b, mediaUri is a and
    // mediaUris holds both; with a alone, mediaUris stays absent.
    message.mediaUri = pendingMediaUris[0]
    if (pendingMediaUris.length > 1) message.mediaUris = pendingMediaUris
  }
}

export function rowToMessage(row: MessageRow): ChatMessage {
  const message: Draft<ChatMessage> = {
    id: row.id,
    fromMe: row.from_me !== 0,
    text: decodeBody(row.body),
    ts: row.ts,
  }
  // order_l alone decides whether there is an order; the other parts get defaults if they are
  // NULL.
  if (row.order_l !== null) {
    message.order = {
      l: row.order_l,
      c: row.order_c ?? 0,
      dev: row.order_dev ?? LOCAL_SYSTEM_DEV,
      seq: row.order_seq ?? 0,
    }
  }
  if (row.type === 'system') message.system = true
  if (row.sender) message.senderDid = row.sender
  if (row.sender_sign_pub) message.senderSignPub = row.sender_sign_pub
  if (row.pseudonym) message.pseudonym = row.pseudonym
  if (row.status) message.status = row.status
  // Compared with null because 0 is a valid number here and a truth test would lose it.
  if (row.sent_seq !== null) message.sentSeq = row.sent_seq
  if (row.sent_dev !== null) message.sentDev = row.sent_dev
  if (row.undecryptable) message.undecryptable = true
  if (row.error !== null) message.error = row.error
  if (row.payload) addPayload(message, row.payload)
  const reactions = row.reactions ? reactionsOf(row.reactions) : undefined
  if (reactions) message.reactions = reactions
  return message
}

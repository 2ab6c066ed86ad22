import { sha256 } from '@quorl/crypto-app-sdk'
import { bytesToHex, utf8 } from '../../../lib/index.ts'
import type { ChatMessage, Conversation } from './message.ts'

const hashOf = (text: string): string => bytesToHex(sha256(utf8(text)))

const firstText = ({ edits, text }: Pick<ChatMessage, 'text' | 'edits'>): string =>
  edits?.[0]?.text ?? text

export const anchorOfRowId = (rowId: string): string => rowId.split('~', 1)[0]

/** For a message whose id belongs to another one. */
export const suffixedRowId = (row: Pick<ChatMessage, 'id' | 'text' | 'edits'>): string =>
  `${anchorOfRowId(row.id)}~${hashOf(firstText(row))}`

/**
 * Where members are anonymous, nothing but the text tells two messages apart that were sent under
 * one number.
 */
export function privacyMessageRowId(
  anchor: string,
  text: string,
  existing: ChatMessage | undefined,
): string {
  const isFree = !existing || existing.undecryptable || firstText(existing) === text
  return isFree ? anchor : suffixedRowId({ id: anchor, text })
}

/** Nobody can tell which of its rows an edit or a reaction means. */
export const ambiguousPrivacyAnchor = ({ kind, messages }: Conversation, anchor: string): boolean =>
  kind === 'privacy' && messages.some(({ id }) => id.startsWith(`${anchor}~`))

const ANCHOR = /^[0-9a-f]{64}:[1-9]\d*$/

const references = new WeakMap<ChatMessage, string | undefined>()

function referenceTo(row: ChatMessage): string | undefined {
  const anchor = anchorOfRowId(row.id)
  if (row.undecryptable || row.system || row.meeting || !ANCHOR.test(anchor)) return
  return hashOf(`${anchor}\0${firstText(row)}`)
}

/** Names exactly one row to its author. An edit does not change it. */
export function privacyReadReference(row: ChatMessage): string | undefined {
  if (!references.has(row)) references.set(row, referenceTo(row))
  return references.get(row)
}

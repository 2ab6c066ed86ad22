import { type ParsedMention, parseMention } from '../chat/wire/index.ts'
import { type MediaFrame, parseMedia } from './media.ts'
import {
  type ContactCard,
  type InviteCard,
  parseContactCard,
  parseInviteCard,
  parseReply,
  type Quote,
} from './rich-text.ts'

/** What a message's text is. With a new kind, the compiler names each place that has to know it. */
export type TextContent =
  | {
      /** What a person has written. */
      readonly kind: 'words'
      readonly words: string
      readonly quote?: Quote
      readonly mention?: ParsedMention
    }
  | { readonly kind: 'media'; readonly frame: MediaFrame }
  | { readonly kind: 'contact'; readonly card: ContactCard }
  | { readonly kind: 'invite'; readonly card: InviteCard }
  /** Of a later version, or damaged. */
  | { readonly kind: 'unknown' }

export function contentOf(text: string): TextContent {
  if (!text.includes('\0')) return { kind: 'words', words: text }
  const frame = parseMedia(text)
  if (frame) return { kind: 'media', frame }
  const reply = parseReply(text)
  const answer = reply?.text ?? text
  // Other programs may send an answer that names somebody.
  const mention = parseMention(answer) ?? undefined
  const words = mention?.text ?? answer
  if (!words.includes('\0')) return { kind: 'words', words, quote: reply?.quote, mention }
  const person = parseContactCard(text)
  if (person) return { kind: 'contact', card: person }
  const group = parseInviteCard(text)
  return group ? { kind: 'invite', card: group } : { kind: 'unknown' }
}

import { parseMention } from '../../message/chat/wire/index.ts'
import { parseContactCard, parseInviteCard, parseMedia, parseReply } from '../../message/index.ts'

/** The words in a message that a person would look for. Keys and addresses are none. */
export function searchableText(body: string): string {
  if (!body.startsWith('\0\0')) return body.trim()
  const media = parseMedia(body)
  if (media) return [media.caption, media.name].filter(Boolean).join(' ').trim()
  const contact = parseContactCard(body)
  if (contact) return contact.name?.trim() ?? ''
  const words = parseInviteCard(body)?.name ?? parseReply(body)?.text ?? parseMention(body)?.text
  return (words ?? body).trim()
}

import type { ChatMessage } from '@quorl/app-core/domains/message'
import { firstUrl } from '@quorl/app-core/lib'
import type {
  ChatMessageView,
  LinkPreviewView,
  MessageStatus,
  ReactionGroup,
} from '../../../../bridge/chat/index.ts'
import { excerpt } from './excerpt.ts'
import { describeMessage } from './message-content.ts'

/** In the order in which they are offered. */
const REACTIONS = ['❤️', '👍', '👎', '🔥', '🥰', '👏', '😄']

const rankOf = (emoji: string): number => {
  const rank = REACTIONS.indexOf(emoji)
  return rank < 0 ? REACTIONS.length : rank
}

function reactionGroups({ reactions = {} }: ChatMessage): ReactionGroup[] {
  const groups = new Map<string, ReactionGroup>()
  for (const [reactor, emojis] of Object.entries(reactions)) {
    for (const emoji of new Set(emojis)) {
      if (emoji === '') continue
      const { count, mine } = groups.get(emoji) ?? { count: 0, mine: false }
      groups.set(emoji, { emoji, count: count + 1, mine: mine || reactor === 'me' })
    }
  }
  return [...groups.values()].sort((a, b) => rankOf(a.emoji) - rankOf(b.emoji))
}

/** Whoever sent the preview may claim any page: it has to be the one that the text names. */
function linkPreview(text: string, { linkPreview }: ChatMessage): LinkPreviewView | undefined {
  if (typeof linkPreview?.url !== 'string') return
  const url = firstUrl(text)
  const claimed = URL.parse(linkPreview.url)
  if (!url || claimed?.href !== url || claimed.username || claimed.password) return
  const title = linkPreview.title?.trim() ?? ''
  const description = linkPreview.desc?.trim() || undefined
  return title || description ? { url, title, description } : undefined
}

const STATUSES: readonly MessageStatus[] = ['sending', 'sent', 'delivered', 'read', 'failed']

export const statusOf = (row: ChatMessage): MessageStatus | null =>
  STATUSES.find((status) => status === row.status) ?? null

/** `authorOf` gives the name of a loaded message's author, by the message's id. */
export function messageView(
  row: ChatMessage,
  authorOf: (messageId: string) => string | undefined,
): ChatMessageView {
  const { id, ts: timestamp, fromMe, editedAt, undecryptable } = row
  const { isPlain, summary, quote, actions } = describeMessage(row)
  const preview = isPlain ? linkPreview(summary, row) : undefined
  const isQuote = quote && !Object.values(quote).some((value) => value.includes('\0'))
  const author = quote && authorOf(quote.id)
  return {
    id,
    timestamp,
    fromMe,
    status: statusOf(row),
    ...(editedAt && { editedAt }),
    body: isPlain
      ? { kind: 'text', text: summary }
      : { kind: undecryptable ? 'undecryptable' : 'unsupported' },
    ...(preview && { linkPreview: preview }),
    ...(isQuote && {
      reply: {
        messageId: quote.id,
        author: author ?? excerpt(quote.sender),
        summary: excerpt(quote.digest),
        available: author !== undefined,
      },
    }),
    reactions: reactionGroups(row),
    actions,
  }
}

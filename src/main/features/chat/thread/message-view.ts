/*
 * Turns one stored message row into the record that the page draws. projectChatMessage has
 * describeMessage sum up the row, offers that content to the body projectors, and puts status,
 * preview, quote and reactions around the body it gets. Nothing is remembered between calls: the
 * `isStale` and `release` hooks of the chosen body go back to the caller, who has to keep them.
 */
import type { ChatMessage } from '@quorl/app-core/domains/message'
import { firstUrl } from '@quorl/app-core/lib'
import { REACTION_EMOJIS } from '@quorl/ui-shared/emoji'
import {
  type ChatMessageView,
  excerpt,
  type LinkPreviewView,
  type MessageStatus,
  type ReactionGroup,
} from '../../../../bridge/chat/index.ts'
import type { MessageName, MessageNames } from '../../../account/data/index.ts'
import type { BodyView, ProjectBody } from './message-body.ts'
import { describeMessage, type MessageContent } from './message-content.ts'

function rank(emoji: string): number {
  const place = REACTION_EMOJIS.indexOf(emoji)
  // An emoji that is not offered ranks behind the last one that is.
  return place < 0 ? REACTION_EMOJIS.length : place
}

function reactionGroups({ reactions = {} }: ChatMessage): ReactionGroup[] {
  const groups = new Map<string, ReactionGroup>()
  for (const [reactor, emojis] of Object.entries(reactions)) {
    // Cutting comes before the set, so two long strings that are equal once cut count once for a
    // reactor.
    for (const emoji of new Set(emojis.map(excerpt))) {
      if (emoji === '') continue
      const { count, mine } = groups.get(emoji) ?? { count: 0, mine: false }
      groups.set(emoji, { emoji, count: count + 1, mine: mine || reactor === 'me' })
    }
  }
  // The sort is stable: emojis of equal rank stay in the order in which they were first met.
  return [...groups.values()].sort((a, b) => rank(a.emoji) - rank(b.emoji))
}

/** Whoever sent the preview may claim any page: it has to be the one that the text names. */
function projectLinkPreview(
  text: string,
  { linkPreview }: ChatMessage,
): LinkPreviewView | undefined {
  if (typeof linkPreview?.url !== 'string') return
  const url = firstUrl(text)
  const claimed = URL.parse(linkPreview.url)
  if (!url || claimed?.href !== url || claimed.username || claimed.password) return
  const title = excerpt(linkPreview.title?.trim() ?? '')
  const description = excerpt(linkPreview.desc?.trim() ?? '') || undefined
  return title || description ? { url, title, description } : undefined
}

function projectBody(
  row: ChatMessage,
  content: MessageContent,
  bodies: readonly ProjectBody[],
): BodyView {
  // The first projector that answers wins, so their order decides between two that could both take
  // a row.
  for (const project of bodies) {
    const view = project(row, content)
    if (view) return view
  }
  return { body: { kind: 'unsupported' } }
}

const STATUSES: readonly MessageStatus[] = ['sending', 'sent', 'delivered', 'read', 'failed']

/**
 * A missing status, or one outside the list, becomes null.
 */
export const statusOf = (row: ChatMessage): MessageStatus | null =>
  STATUSES.find((status) => status === row.status) ?? null

/** What a message looks like, and what its body has to be asked later. */
export interface ShownMessage extends Pick<BodyView, 'isStale' | 'release'> {
  readonly view: ChatMessageView<MessageName>
}

/** `bodies` in their order; `authorOf` gives the name of a loaded message's author, by the message's id. */
export function projectChatMessage(
  row: ChatMessage,
  bodies: readonly ProjectBody[],
  authorOf: (messageId: string) => string | undefined,
  shownAs: MessageNames['shownAs'],
): ShownMessage {
  const { id, ts: timestamp, fromMe, editedAt } = row
  const content = describeMessage(row)
  const { plain, summary, quote, actions } = content
  const { body, upload, isStale, release } = projectBody(row, content, bodies)
  const preview = plain ? projectLinkPreview(summary, row) : undefined
  const isQuote = quote && !Object.values(quote).some((value) => value.includes('\0'))
  // Undefined means that the quoted message is not loaded; an empty name would still count as
  // loaded.
  const author = isQuote ? authorOf(quote.id) : undefined
  // Optional parts leave out their key altogether instead of setting it to undefined.
  const view: ChatMessageView<MessageName> = {
    id: shownAs(id),
    timestamp,
    fromMe,
    status: statusOf(row),
    ...(editedAt && { editedAt }),
    body,
    ...(preview && { linkPreview: preview }),
    ...(upload && { upload }),
    ...(isQuote && {
      reply: {
        messageId: shownAs(quote.id),
        author: author ?? excerpt(quote.sender),
        summary: excerpt(quote.digest),
        available: author !== undefined,
      },
    }),
    reactions: reactionGroups(row),
    actions,
  }
  return { view, isStale, release }
}

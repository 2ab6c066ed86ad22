import { isDeepStrictEqual } from 'node:util'
import { CREATION_NOTICE } from '@quorl/app-core/domains/group/services'
import { type ChatMessage, type Conversation, rowOf } from '@quorl/app-core/domains/message'
import { isValidDid } from '@quorl/app-core/lib'
import type { ChatMessageView, MessageBody, ReplyQuote } from '../../../../bridge/chat/index.ts'
import type { GroupAuthor, GroupThreadEntry } from '../../../../bridge/groups/index.ts'
import type { AccountData, MessageName } from '../../../account/data/index.ts'
import { describeMessage, excerpt } from '../../chat/index.ts'
import { createMentionSpanProjection } from '../../mentions/index.ts'
import { type Authors, type ChatGroup, isCode, isSigningKey, nameOf, SOMEBODY } from './authors.ts'
import type { PageIds } from './page-ids.ts'

/** A privacy group says nothing of who comes and goes. */
export const groupMessageVisible = (
  { meeting, system, text }: ChatMessage,
  { kind }: Pick<Conversation, 'kind'>,
): boolean => kind !== 'privacy' || (!meeting && (!system || text === CREATION_NOTICE))

type MessageRow = Extract<GroupThreadEntry, { kind: 'message' }>
type Participants = NonNullable<MessageRow['reactionParticipants']>

interface GroupRowsPorts {
  readonly data: AccountData
  readonly group: ChatGroup
  readonly authors: Authors
  readonly ids: PageIds
}

/**
 * The messages of a group with their authors. Only changed records cross to the page, so a row whose
 * message and people look as before stays the same one.
 */
export function createGroupRows({ data, group, authors, ids }: GroupRowsPorts) {
  const { groupId, kind } = group
  const isAnonymous = kind === 'privacy'
  const { idOf } = data.messageNames
  const known = new WeakMap<
    ChatMessageView<MessageName>,
    { readonly row: GroupThreadEntry; readonly look: unknown }
  >()
  let last: {
    readonly views: readonly ChatMessageView<MessageName>[]
    readonly look: unknown
    readonly rows: readonly GroupThreadEntry[]
  } = { views: [], look: undefined, rows: [] }

  function senderKeyOf(message: ChatMessage, author: GroupAuthor): string | undefined {
    const name = author.kind === 'anonymous' && isCode(author.code) ? author.code : undefined
    const identity = message.fromMe ? 'self' : (authors.memberOf(message) ?? name)
    return identity && ids.senders.tokenOf(identity)
  }

  function participantsOf({ reactions = {} }: ChatMessage): Participants | undefined {
    // No plain object: a stranger may send the name of something that every object has.
    const participants = new Map<string, Participants[string][number][]>()
    for (const [reactor, emojis] of Object.entries(reactions)) {
      const mine = reactor === 'me'
      const member = mine ? authors.self() : reactor
      if (!member || !(isAnonymous ? isSigningKey(member) : isValidDid(member))) continue
      const entry = { author: authors.authorOf(member), mine }
      for (const emoji of new Set(emojis.map(excerpt))) {
        const others = participants.get(emoji)
        if (others) others.push(entry)
        else participants.set(emoji, [entry])
      }
    }
    return participants.size > 0 ? Object.fromEntries(participants) : undefined
  }

  /** What is quoted is read here: whoever answers could call its author what they like. */
  function anonymousQuote(messageId: MessageName, conversation: Conversation): ReplyQuote {
    const quoted = rowOf(conversation, idOf(messageId))
    const available = quoted !== undefined && groupMessageVisible(quoted, conversation)
    return {
      messageId: ids.message(messageId),
      available,
      author: available ? nameOf(authors.of(quoted)) : SOMEBODY,
      summary: available ? excerpt(describeMessage(quoted).summary) : '原消息不可用',
    }
  }

  /** An anonymous quote says what another message is now. */
  const quotesAnybody = ({ reply }: ChatMessageView) => isAnonymous && reply !== undefined

  function anonymousBody(body: MessageBody): MessageBody {
    if ('asset' in body) {
      return { ...body, asset: { ...body.asset, id: ids.asset(body.asset.id) } }
    }
    if (body.kind !== 'album') return body
    return { ...body, images: body.images.map((image) => ({ ...image, id: ids.asset(image.id) })) }
  }

  function shownMessage(
    view: ChatMessageView<MessageName>,
    conversation: Conversation,
  ): ChatMessageView {
    if (!isAnonymous) return view
    const { id, body, reply } = view
    return {
      ...view,
      id: ids.message(id),
      body: anonymousBody(body),
      ...(reply && { reply: anonymousQuote(reply.messageId, conversation) }),
    }
  }

  type SpansOf = ReturnType<typeof createMentionSpanProjection>

  function project(
    view: ChatMessageView<MessageName>,
    message: ChatMessage,
    conversation: Conversation,
    spansOf: SpansOf,
    before?: GroupThreadEntry,
  ): GroupThreadEntry {
    const { id, timestamp, body } = view
    if (message.system) {
      return { kind: 'system', id: ids.message(id), timestamp, text: message.text }
    }
    const author = authors.of(message)
    return {
      kind: 'message',
      author,
      senderKey: senderKeyOf(message, author),
      mentions: body.kind === 'text' ? spansOf(message.text) : undefined,
      reactionParticipants: participantsOf(message),
      message:
        before?.kind === 'message' && !quotesAnybody(view)
          ? before.message
          : shownMessage(view, conversation),
    }
  }

  function show(
    views: readonly ChatMessageView<MessageName>[],
    conversation: Conversation,
  ): readonly GroupThreadEntry[] {
    const spansOf = createMentionSpanProjection(kind, {
      self: authors.self(),
      members: () => data.groups.facts.mentionMembers(groupId),
    })
    const look = authors.look()
    return views.flatMap((view) => {
      const before = known.get(view)
      if (before && before.look === look && !quotesAnybody(view)) return before.row
      const message = rowOf(conversation, idOf(view.id))
      if (!message) return []
      const next = project(view, message, conversation, spansOf, before?.row)
      const row = before && isDeepStrictEqual(before.row, next) ? before.row : next
      known.set(view, { row, look })
      return row
    })
  }

  return {
    /** Each key that the user presses asks for them. */
    of(
      views: readonly ChatMessageView<MessageName>[],
      conversation: Conversation,
    ): readonly GroupThreadEntry[] {
      const look = authors.look()
      if (last.views === views && last.look === look) return last.rows
      last = { views, look, rows: show(views, conversation) }
      return last.rows
    },

    quote: anonymousQuote,
  }
}

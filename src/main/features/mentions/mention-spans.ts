import { hasMentionOfMe } from '@quorl/app-core/domains/conversation'
import type { Conversation } from '@quorl/app-core/domains/message'
import { MENTION_ALL, mentionsDid, parseMention } from '@quorl/app-core/domains/message/chat/wire'
import { didHex } from '@quorl/app-core/lib'
import type { MentionSpan } from '../../../bridge/groups/index.ts'

type Kind = Conversation['kind']

/** Equal for the same member: in a privacy group they are known by their keys. */
const mentionIdentity = (kind: Kind, member: string): string =>
  kind === 'privacy' ? member.toLowerCase() : didHex(member)

/** The newest unread message that names the account, by its DID or its key in that group. */
export function latestUnreadMention(
  { kind, messages, lastReadTs = 0 }: Conversation,
  self: string | undefined,
): string | undefined {
  if (!self || (kind !== 'group' && kind !== 'privacy')) return

  function isMentioningMe(text: string): boolean {
    const mention = parseMention(text)
    // A text with another frame in it is none that a person has written.
    if (!mention || mention.text.includes('\0')) return false
    if (kind === 'group' && mention.all) return true
    return mentionsDid(mention, (did) => mentionIdentity(kind, did), self as string)
  }

  return messages.findLast(
    (row) =>
      row.ts > lastReadTs && !row.meeting && !row.call && hasMentionOfMe([row], isMentioningMe),
  )?.id
}

export interface MentionPeople {
  /** The account's own identity in the group, if it is known. */
  readonly self?: string
  /** All who are in it now. Nothing while nobody knows. */
  members(): readonly string[] | undefined
}

/** Which parts of a message name somebody who is in the group at this moment. */
export function createMentionSpanProjection(kind: Kind, { self, members }: MentionPeople) {
  const own = self && mentionIdentity(kind, self)
  let known: ReadonlySet<string> | undefined

  function isMember(identity: string): boolean {
    known ??= new Set(members()?.map((member) => mentionIdentity(kind, member)) ?? (own && [own]))
    return known.has(identity)
  }

  function targetOf(did: string): MentionSpan['target'] | undefined {
    if (did === MENTION_ALL) return kind === 'group' ? 'all' : undefined
    const identity = mentionIdentity(kind, did)
    if (isMember(identity)) return identity === own ? 'me' : 'other'
  }

  return (text: string): readonly MentionSpan[] | undefined => {
    const spans = parseMention(text)?.mentions.flatMap(({ did, start, end }) => {
      const target = targetOf(did)
      return target ? [{ start, end, target }] : []
    })
    return spans && spans.length > 0 ? spans : undefined
  }
}

import type { ConversationPreference } from '@quorl/app-core/domains/conversation'
import type { ChatMessage, Conversation } from '@quorl/app-core/domains/message'
import { isolated } from '@quorl/ui-shared/i18n'
import type { AccountData } from '../../account/data/index.ts'

const OUTSIDE = ['not-member', 'dissolved']

/** What a group's entry is made of beside its messages. Other conversations have nothing of it. */
export function groupStanding({ kind, groupId }: Conversation, data: AccountData) {
  if (kind === 'group') return { self: data.accountDid }
  if (kind !== 'privacy' || !groupId) return {}
  const { mySignPub, memberCount } = data.groups.facts
  const count = memberCount(groupId)
  return {
    self: mySignPub(groupId) ?? undefined,
    privacyMemberCount: count.status === 'ready' ? count.value : undefined,
  }
}

/** Nobody can go on with a draft in a group that they are not in. It waits until they are back. */
export function draftIn(
  { groupId }: Conversation,
  { draft }: ConversationPreference,
  { groups }: AccountData,
): ConversationPreference['draft'] {
  const permission = draft && groupId ? groups.facts.sendPermission(groupId) : undefined
  const isOut = permission && !permission.allowed && OUTSIDE.includes(permission.reason)
  return isOut ? undefined : draft
}

/** In a group the list says who has written. */
export function authorPrefix(
  { kind }: Conversation,
  { fromMe, senderDid, system, meeting }: ChatMessage,
  { display }: AccountData,
): string {
  if (kind !== 'group' || system || meeting) return ''
  if (fromMe) return '我：'
  if (!senderDid) return '群成员：'
  return `${isolated(display.peerName(senderDid))}：`
}

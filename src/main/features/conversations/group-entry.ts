import type { ChatMessage, Conversation } from '@quorl/app-core/domains/message'
import { shortDid } from '@quorl/app-core/lib'
import type { ConversationData } from '../../account/data/index.ts'

/** What a group's entry is made of beside its messages. Other conversations have nothing of it. */
export function groupStanding({ kind, groupId }: Conversation, data: ConversationData) {
  if (kind === 'group') return { self: data.accountDid }
  if (kind !== 'privacy' || !groupId || !data.groups) return {}
  const { mySignPub, memberCount } = data.groups.facts
  const count = memberCount(groupId)
  return {
    self: mySignPub(groupId) ?? undefined,
    privacyMemberCount: count.status === 'ready' ? count.value : undefined,
  }
}

/** In a group the list says who has written. */
export function authorPrefix(
  { kind }: Conversation,
  { fromMe, senderDid, system, meeting }: ChatMessage,
  { display }: ConversationData,
): string {
  if (kind !== 'group' || system || meeting) return ''
  if (fromMe) return '我：'
  return `${senderDid ? (display?.peerName(senderDid) ?? shortDid(senderDid)) : '群成员'}：`
}

import type { Conversation } from '@quorl/app-core/domains/message'

/** For as long as nobody knows more of the people. */
export function conversationName({ kind, name, did }: Conversation): string {
  const given = name?.trim()
  if (given) return given
  if (kind === 'privacy') return '隐私群'
  return kind === 'group' ? '群聊' : did
}

import { LOCAL_SYSTEM_DEV } from '../../../lib/index.ts'
import type { Conversation } from '../../message/index.ts'

export interface ListContext {
  /** The user has neither hidden nor deleted the conversation. */
  readonly visible: boolean
  readonly draftText?: string
  readonly localDeviceId?: string
}

/** A group in which nobody has written yet stays out, unless something was done to it here. */
export function isListedInConversationList(
  { kind, messages, hasMore }: Conversation,
  { visible, draftText = '', localDeviceId }: ListContext,
): boolean {
  if (!visible) return false
  if (draftText.trim() !== '') return true
  if (messages.length === 0) return false
  if (hasMore || (kind !== 'group' && kind !== 'privacy')) return true
  const own = [LOCAL_SYSTEM_DEV, localDeviceId?.toLowerCase()]
  return messages.some(
    ({ system, order }) => !system || own.includes((order?.dev ?? LOCAL_SYSTEM_DEV).toLowerCase()),
  )
}

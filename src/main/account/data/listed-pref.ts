/*
 * Looks up a conversation's preference and returns it only if the conversation belongs in the
 * list, judged by its visibility, its draft and this device.
 */
import {
  type ConversationPreference,
  defaultPref,
  isListedInConversationList,
  isVisible,
  sessionIdOf,
} from '@quorl/app-core/domains/conversation'
import type { Conversation } from '@quorl/app-core/domains/message'
import type { ConversationData } from './conversation-data.ts'

/** How the account keeps a conversation; nothing for one that is not in its list. */
export function listedConversationPref(
  conversation: Conversation,
  ownerDid: string | null,
  { prefs, deviceId }: Pick<ConversationData, 'prefs' | 'deviceId'>,
): ConversationPreference | undefined {
  const sessionId = sessionIdOf(conversation, ownerDid)
  // Without a session id there is no stored preference to look up, so the defaults decide.
  const pref = sessionId ? prefs.getPref(sessionId) : defaultPref('')
  const isListed = isListedInConversationList(conversation, {
    visible: isVisible(pref),
    draftText: pref.draft?.text,
    localDeviceId: deviceId,
  })
  return isListed ? pref : undefined
}

import type { AppCore } from '@quorl/app-core/api'
import {
  type ConversationPreference,
  comparePrefForList,
  defaultPref,
  isListedInConversationList,
  isMutedNow,
  isVisible,
  lastActiveAtOf,
  sessionIdOf,
} from '@quorl/app-core/domains/conversation'
import type { ChatMessage, Conversation } from '@quorl/app-core/domains/message'
import type {
  ConversationEntry,
  ConversationListData,
  EntryPreview,
} from '../../../bridge/conversations/index.ts'
import { type ConversationData, conversationName } from '../../account/data/index.ts'
import { excerpt, messageContent, statusOf } from '../chat/index.ts'

/** How the account keeps a conversation; nothing for one that is not in its list. */
export function listedConversationPref(
  conversation: Conversation,
  ownerDid: string | null,
  { prefs, deviceId }: Pick<ConversationData, 'prefs' | 'deviceId'>,
): ConversationPreference | undefined {
  const sessionId = sessionIdOf(conversation, ownerDid)
  const pref = sessionId ? prefs.getPref(sessionId) : defaultPref('')
  const isListed = isListedInConversationList(conversation, {
    visible: isVisible(pref),
    draftText: pref.draft?.text,
    localDeviceId: deviceId,
  })
  return isListed ? pref : undefined
}

function previewContent(row: ChatMessage): Pick<EntryPreview, 'text' | 'mediaType'> {
  if (row.undecryptable) return { text: '无法解密' }
  const { summary, media } = messageContent(row)
  const text = row.system ? row.text : summary
  return { text: text.includes('\0') ? '' : excerpt(text), mediaType: media?.mediaType }
}

function receiptOf(row: ChatMessage): EntryPreview['receipt'] {
  const status = row.fromMe && !row.system ? statusOf(row) : null
  return status === 'delivered' ? 'sent' : (status ?? undefined)
}

/** Members of a private group keep what they say out of the list. */
function conversationPreview({ kind, messages }: Conversation): EntryPreview | null {
  const row = messages.at(-1)
  if (!row || kind === 'privacy') return null
  return {
    ...previewContent(row),
    timestamp: row.ts,
    failed: row.status === 'failed',
    receipt: receiptOf(row),
  }
}

function entryOf(
  conversation: Conversation,
  pref: ConversationPreference,
  now: number,
): ConversationEntry {
  const { id, kind = 'direct', groupId, unread } = conversation
  const draftText = pref.draft?.text
  return {
    id,
    kind,
    name: conversationName(conversation),
    unread,
    groupId,
    draftText,
    muted: isMutedNow(pref, now),
    pinned: pref.pinned,
    preview: conversationPreview(conversation),
  }
}

/** The conversations that the account sees, in the order in which they are shown. */
export function projectConversations(
  { messages }: AppCore,
  data: ConversationData,
): ConversationListData {
  const connection = data.connection()
  if (data.loadError) {
    const error = { code: data.loadError }
    return { connection, conversations: { status: 'failed', error } }
  }
  if (!messages.isLoaded()) return { connection, conversations: { status: 'loading' } }

  const now = data.serverTimeNow()
  const owner = messages.ownerDid()
  const listed = messages.snapshot().flatMap((conversation) => {
    const pref = listedConversationPref(conversation, owner, data)
    if (!pref) return []
    const lastActiveAt = lastActiveAtOf(pref.draft, conversation.messages.at(-1)?.ts ?? 0)
    return [{ conversation, pref, lastActiveAt }]
  })
  const value = listed
    .sort(comparePrefForList)
    .map(({ conversation, pref }) => entryOf(conversation, pref, now))
  return { connection, conversations: { status: 'ready', value } }
}

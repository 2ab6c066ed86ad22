/*
 * Projects the conversations of the core into the list that a page shows. A failed load or one
 * still running is answered first; otherwise the conversations without a listed preference are
 * dropped, the rest sorted by preference, draft and last activity, and each turned into an entry.
 * `entryOf` hands back the earlier record while nothing it was made of has changed, so unchanged
 * entries can be told by identity. The preview comes from the last message alone.
 */
import type { AppCore } from '@quorl/app-core/api'
import { callOf } from '@quorl/app-core/domains/call'
import {
  type ConversationPreference,
  comparePrefForList,
  isMutedNow,
  lastActiveAtOf,
} from '@quorl/app-core/domains/conversation'
import type { ChatMessage, Conversation } from '@quorl/app-core/domains/message'
import { callRecordSummary } from '../../../bridge/calls/index.ts'
import { excerpt } from '../../../bridge/chat/index.ts'
import type {
  ConversationEntry,
  ConversationListData,
  EntryPreview,
} from '../../../bridge/conversations/index.ts'
import { type AccountData, listedConversationPref } from '../../account/data/index.ts'
import { messageContent, statusOf } from '../chat/index.ts'
import { latestUnreadMention } from '../mentions/index.ts'
import { authorPrefix, draftIn, groupStanding } from './group-entry.ts'
import { meetingSummary } from './meeting-summary.ts'

function previewContent(
  row: ChatMessage,
  { display }: AccountData,
): Pick<EntryPreview, 'text' | 'mediaType'> {
  // The order matters: a row that could not be decrypted is not looked into any further, and calls
  // and meetings get their own summary before the general content is asked for.
  if (row.undecryptable) return { text: '无法解密' }
  const call = callOf(row)
  if (call) return { text: callRecordSummary({ ...call, fromMe: row.fromMe }) }
  if (row.meeting) {
    const nameOf = (did: string) => display.peerName(did)
    return { text: excerpt(meetingSummary(row.meeting, nameOf)) }
  }
  const { summary, media } = messageContent(row)
  const text = row.system ? row.text : summary
  // Text with a NUL character is dropped whole and not cut: '\0\0poll:…' gives ''. The media type
  // is still passed on.
  return { text: text.includes('\0') ? '' : excerpt(text), mediaType: media?.mediaType }
}

function receiptOf(row: ChatMessage): EntryPreview['receipt'] {
  const status = row.fromMe && !row.system ? statusOf(row) : null
  // The list does not tell delivery apart, so 'delivered' becomes 'sent'. Messages of others and
  // system rows have no receipt.
  return status === 'delivered' ? 'sent' : (status ?? undefined)
}

/** Members of a private group keep what they say out of the list. */
function conversationPreview(conversation: Conversation, data: AccountData): EntryPreview | null {
  const row = conversation.messages.at(-1)
  if (!row || conversation.kind === 'privacy') return null
  const { text, mediaType } = previewContent(row, data)
  return {
    text: text && `${authorPrefix(conversation, row, data)}${text}`,
    mediaType,
    timestamp: row.ts,
    failed: row.status === 'failed',
    receipt: receiptOf(row),
  }
}

/** Each message that comes in asks for all entries, and the page is sent those that are new. */
const known = new WeakMap<
  Conversation,
  { readonly madeOf: readonly unknown[]; readonly entry: ConversationEntry }
>()

function entryOf(
  conversation: Conversation,
  pref: ConversationPreference,
  draftText: string | undefined,
  data: AccountData,
  now: number,
): ConversationEntry {
  const look = data.display.project(conversation)
  const muted = isMutedNow(pref, now)
  const { self, privacyMemberCount } = groupStanding(conversation, data)
  // What a group or a meeting shows names people. With news of anybody, the look is another record.
  const people = (conversation.groupId || conversation.messages.at(-1)?.meeting) && look
  const standing = [muted, self, privacyMemberCount, draftText]
  // Compared by position with `===`, so the order is fixed. Whatever else an entry comes to depend
  // on belongs in here, or the old entry is returned. Messages and unread count are absent because
  // the conversation object is the key: a change to them must arrive as a new object.
  const madeOf = [pref, look.name, look.avatarUrl, people, ...standing]
  const earlier = known.get(conversation)
  if (earlier?.madeOf.every((part, index) => part === madeOf[index])) return earlier.entry

  const { id, kind = 'direct', groupId, unread } = conversation
  const entry: ConversationEntry = {
    id,
    kind,
    ...look,
    unread,
    groupId,
    mentionedMe: latestUnreadMention(conversation, self) ? true : undefined,
    privacyMemberCount,
    draftText,
    muted,
    pinned: pref.pinned,
    preview: conversationPreview(conversation, data),
  }
  known.set(conversation, { madeOf, entry })
  return entry
}

/** The conversations that the account sees, in the order in which they are shown. */
export function projectConversations(
  { messages }: AppCore,
  data: AccountData,
): ConversationListData {
  const frame = {
    connection: data.connection(),
    accountAvatarUrl: data.display.accountAvatarUrl(),
    isDiskFull: data.isDiskFull(),
  }
  // Checked before `isLoaded`, so that a load that failed is not shown as still loading.
  if (data.loadError) {
    const error = { code: data.loadError }
    return { ...frame, conversations: { status: 'failed', error } }
  }
  if (!messages.isLoaded()) return { ...frame, conversations: { status: 'loading' } }

  // Taken once, so that the mutes of all entries are judged at the same moment.
  const now = data.serverTimeNow()
  const owner = messages.ownerDid()
  const listed = messages.snapshot().flatMap((conversation) => {
    const pref = listedConversationPref(conversation, owner, data)
    if (!pref) return []
    const draft = draftIn(conversation, pref, data)
    // A conversation without messages counts as last active at 0, unless its draft says otherwise.
    const lastActiveAt = lastActiveAtOf(draft, conversation.messages.at(-1)?.ts ?? 0)
    return [{ conversation, pref, draft, lastActiveAt }]
  })
  // `flatMap` has made a new array, so sorting in place leaves the core's snapshot as it was.
  const value = listed
    .sort(comparePrefForList)
    .map(({ conversation, pref, draft }) => entryOf(conversation, pref, draft?.text, data, now))
  return { ...frame, conversations: { status: 'ready', value } }
}

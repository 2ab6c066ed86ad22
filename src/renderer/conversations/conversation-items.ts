/*
 * Turns the conversations from the bridge into what the rows of the list draw, with the texts
 * already in the user's language. conversationListItems keeps the order of the entries and tells
 * conversationItem which one is open. From there the draft decides most: it takes the place of the
 * mention, the last message, its media icon and its receipt.
 */
import { formatClockTime } from '@quorl/ui-shared/formatters'
import { fill, text, type UiLocale } from '@quorl/ui-shared/i18n'
import type { ConversationEntry, EntryPreview } from '../../bridge/conversations/index.ts'

/** What a row of the list draws. */
export interface ConversationListItem {
  readonly id: string
  readonly name: string
  readonly avatarUrl?: string
  /**
   * Undefined for a direct chat, for which the row draws a profile picture.
   */
  readonly groupKind?: 'group' | 'privacy'
  readonly groupId?: string
  readonly draftPrefix?: string
  readonly mentionPrefix?: string
  readonly preview: string
  readonly previewMediaType?: EntryPreview['mediaType']
  /**
   * Empty while there is no last message. A draft does not change it.
   */
  readonly timeLabel: string
  /** The peer has read the user's own last message. */
  readonly read: boolean
  readonly pinned: boolean
  readonly muted: boolean
  /**
   * Undefined and not '0' when nothing is unread, so that the row draws no badge.
   */
  readonly unreadLabel?: string
}

function conversationItem(
  entry: ConversationEntry,
  locale: UiLocale,
  isOpen: boolean,
): ConversationListItem {
  const { id, kind, name, avatarUrl, groupId, preview, privacyMemberCount, unread } = entry
  const draft = isOpen ? undefined : entry.draftText
  // A mention is marked only in groups of either kind, and only while no draft is shown.
  const isMentioned = !draft && entry.mentionedMe && kind !== 'direct'
  // A privacy group whose count is known shows it in place of the text of its last message: 12
  // gives '12 名成员' in Chinese. Only undefined means unknown, so 0 would be shown too.
  const members =
    kind === 'privacy' && privacyMemberCount !== undefined
      ? fill(text(locale, '{privacyCount} 名成员'), { privacyCount: privacyMemberCount })
      : undefined

  return {
    id,
    name,
    avatarUrl,
    groupKind: kind === 'direct' ? undefined : kind,
    groupId,
    draftPrefix: draft && text(locale, '草稿：'),
    mentionPrefix: isMentioned ? text(locale, '[有人@我] ') : undefined,
    preview: draft ?? members ?? preview?.text ?? '',
    previewMediaType: draft ? undefined : preview?.mediaType,
    timeLabel: preview ? formatClockTime(preview.timestamp) : '',
    read: !draft && preview?.receipt === 'read',
    pinned: entry.pinned,
    muted: entry.muted,
    unreadLabel: unread > 0 ? String(unread) : undefined,
  }
}

/** The open conversation shows its last message, for its draft stands in the composer. */
export const conversationListItems = (
  entries: readonly ConversationEntry[],
  locale: UiLocale,
  openId?: string,
): readonly ConversationListItem[] =>
  entries.map((entry) => conversationItem(entry, locale, entry.id === openId))

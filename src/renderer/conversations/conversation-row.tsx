/*
 * Draws one conversation of the list from a finished ConversationListItem and reports by id when
 * it is chosen, focused or asked for its menu. It keeps no state: whether it is selected and
 * whether Tab stops at it come from outside. The menu can be asked for with the mouse or the
 * keyboard, and both ways end in onOpenMenu, with a different anchor.
 */
import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import { memo, type RefCallback } from 'react'
import {
  GroupAvatar,
  isMenuKey,
  ListRow,
  type MenuAnchor,
  Picture,
  ProfileAvatar,
} from '../product-ui/index.ts'
import type { ConversationListItem } from './conversation-items.ts'
import type { ConversationsText } from './conversations-text.ts'
import './conversation-row.css'

/**
 * The record has to be complete, so a new media type does not compile until it has an icon here.
 */
const MEDIA_ICONS: Readonly<
  Record<NonNullable<ConversationListItem['previewMediaType']>, ShellAssetName>
> = {
  image: 'rowPreviewImage',
  video: 'rowPreviewVideo',
  voice: 'rowPreviewVoice',
  file: 'rowPreviewFile',
}

interface ConversationRowProps extends ConversationListItem {
  selected: boolean
  /** Whether Tab leads here; the arrow keys lead on. */
  isTabStop: boolean
  labels: ConversationsText['row']
  /** Sees when the row comes into sight. */
  watch: RefCallback<HTMLLIElement>
  /**
   * This and the next two take the id, so that one function can serve all rows. A function made
   * anew for each drawing would defeat memo and redraw every row.
   */
  onSelect: (id: string) => void
  /**
   * The anchor is a point after a right click and the box of the row after a key.
   */
  onOpenMenu: (id: string, anchor: MenuAnchor) => void
  /**
   * The li hears of it although the focus lands on something inside, since focus events bubble in
   * React.
   */
  onFocus: (id: string) => void
}

/** Redrawn only when something in it has changed: the others come with every snapshot of the list. */
export const ConversationRow = memo(function ConversationRow({
  id,
  name,
  avatarUrl,
  groupKind,
  groupId,
  draftPrefix,
  mentionPrefix,
  preview,
  previewMediaType,
  timeLabel,
  read,
  pinned,
  muted,
  unreadLabel,
  selected,
  isTabStop,
  labels,
  watch,
  onSelect,
  onOpenMenu,
  onFocus,
}: ConversationRowProps) {
  // A draft goes before a mention. The mention's own space at the end is trimmed and a single one
  // put back, so '[有人@我] ' comes out unchanged and a text without a space gets one. Without
  // either, no prefix is drawn.
  const prefix = draftPrefix ?? (mentionPrefix && `${mentionPrefix.trimEnd()} `)

  return (
    <li
      ref={watch}
      className="conversation-item"
      data-conversation-id={id}
      onFocus={() => onFocus(id)}
    >
      <ListRow
        className="conversation-row"
        selected={selected}
        isTabStop={isTabStop}
        onClick={() => onSelect(id)}
        onContextMenu={(event) => {
          // Keeps the browser's own menu from opening as well.
          event.preventDefault()
          // Both anchors are measured from the edge of the window and not of the page: clientX and
          // clientY here, getBoundingClientRect below.
          onOpenMenu(id, { kind: 'point', x: event.clientX, y: event.clientY })
        }}
        onKeyDown={(event) => {
          // Any other key goes on untouched, or the row would swallow those that move through the
          // list or press it.
          if (!isMenuKey(event)) return
          event.preventDefault()
          // A key has no pointer position, so the menu hangs on the row. The four sides are taken
          // out by name because a DOMRect has them as getters on its prototype, which a spread
          // would miss.
          const { left, top, right, bottom } = event.currentTarget.getBoundingClientRect()
          onOpenMenu(id, { kind: 'rect', left, top, right, bottom })
        }}
      >
        {groupKind ? (
          <GroupAvatar kind={groupKind} size={40} url={avatarUrl} groupId={groupId} />
        ) : (
          <ProfileAvatar url={avatarUrl} size={40} />
        )}
        <span className="conversation-row-lines">
          <span className="conversation-row-line">
            <span className="conversation-row-name" data-lines="one" title={name}>
              {name}
            </span>
            {muted && <Picture {...shellAsset('rowMuted')} alt={labels.muted} />}
            <span className="conversation-row-time">
              {read && <Picture {...shellAsset('rowReceiptRead')} alt={labels.read} />}
              {timeLabel}
            </span>
          </span>
          <span className="conversation-row-line">
            {previewMediaType && <Picture {...shellAsset(MEDIA_ICONS[previewMediaType])} />}
            <span
              className="conversation-row-preview"
              data-lines="one"
              title={`${prefix ?? ''}${preview}`}
              data-draft={draftPrefix !== undefined}
            >
              {prefix && <span>{prefix}</span>}
              {preview}
            </span>
            {pinned && <Picture {...shellAsset('rowPinned')} alt={labels.pinned} />}
            {unreadLabel && (
              <span className="conversation-row-unread" data-muted={muted}>
                {unreadLabel}
              </span>
            )}
          </span>
        </span>
      </ListRow>
    </li>
  )
})

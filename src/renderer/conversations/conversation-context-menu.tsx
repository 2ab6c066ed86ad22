/*
 * Draws the menu of one conversation in the list and reports what was chosen, without carrying it
 * out. The keys of ICONS are the source of the rest: they give the action type, the items with
 * their order, and the entries that actionAvailability fills in. A choice goes to onAction, except
 * for deletion, which goes to onRequestDelete.
 */
import type { ConversationEntry } from '../../bridge/conversations/index.ts'
import type { LoadState } from '../../bridge/index.ts'
import { DesktopMenu, type MenuAnchor, MenuIcon } from '../product-ui/index.ts'
import type { ConversationsText } from './conversations-text.ts'

/**
 * Object.keys keeps this order, and so does the menu. Delete belongs at the end, where its
 * separator sets it apart.
 */
const ICONS = {
  'toggle-pin': 'menuPin',
  'toggle-mute': 'menuMute',
  'mark-read': 'menuMarkRead',
  hide: 'menuHide',
  delete: 'menuDelete',
} as const

export type ConversationAction = keyof typeof ICONS

const ACTIONS = Object.keys(ICONS) as ConversationAction[]

/** What can be done with a conversation of the list: nothing while the list may be out of date. */
export const actionAvailability = ({ status }: LoadState<unknown>) =>
  Object.fromEntries(ACTIONS.map((action) => [action, status === 'ready'])) as Readonly<
    Record<ConversationAction, boolean>
  >

interface ConversationContextMenuProps {
  row: Pick<ConversationEntry, 'pinned' | 'muted'>
  availability: ReturnType<typeof actionAvailability>
  anchor: MenuAnchor
  labels: ConversationsText
  /**
   * The type leaves out 'delete', so that a deletion cannot come this way unconfirmed.
   */
  onAction: (action: Exclude<ConversationAction, 'delete'>) => void
  /** Deleting has to be confirmed first. */
  onRequestDelete: () => void
  onClose: () => void
}

export function ConversationContextMenu({
  row,
  availability,
  anchor,
  labels,
  onAction,
  onRequestDelete,
  onClose,
}: ConversationContextMenuProps) {
  // The later spreads win: for a pinned conversation 'toggle-pin' reads labels.unpin, though the
  // reported action stays 'toggle-pin'. Spreading false adds nothing.
  const texts = {
    ...labels.actions,
    ...(row.pinned && { 'toggle-pin': labels.unpin }),
    ...(row.muted && { 'toggle-mute': labels.unmute }),
  }
  return (
    <DesktopMenu
      label={labels.conversationMenu}
      anchor={anchor}
      items={ACTIONS.map((id) => ({
        id,
        label: texts[id],
        icon: <MenuIcon name={ICONS[id]} />,
        disabled: !availability[id],
        danger: id === 'delete',
        separatorBefore: id === 'delete',
      }))}
      onAction={(action) => {
        if (action === 'delete') onRequestDelete()
        else onAction(action)
      }}
      onClose={onClose}
    />
  )
}

/*
 * Draws the menu for beginning a chat and reports the chosen kind. The keys of ICONS give the
 * kinds and their order, and availability decides which of them can be chosen.
 */
import { DesktopMenu, type MenuAnchor, MenuIcon } from '../product-ui/index.ts'
import type { ConversationsText } from './conversations-text.ts'

const ICONS = {
  group: 'menuCreateGroup',
  'privacy-group': 'menuCreatePrivacyGroup',
  contact: 'menuCreateContact',
} as const

export type CreateKind = keyof typeof ICONS

const KINDS = Object.keys(ICONS) as CreateKind[]

/**
 * Only whether a kind has a truthy value counts in availability: with { group: {} } the group can
 * be chosen, while the other two are still drawn, but disabled.
 */
interface ConversationCreateMenuProps {
  anchor: MenuAnchor
  /** The kinds that are there can be created. */
  availability: { readonly [Kind in CreateKind]?: unknown }
  labels: Pick<ConversationsText, 'createMenu' | 'createActions'>
  onCreate: (kind: CreateKind) => void
  onClose: () => void
}

/** Whom to begin a chat with. */
export const ConversationCreateMenu = ({
  anchor,
  availability,
  labels,
  onCreate,
  onClose,
}: ConversationCreateMenuProps) => (
  <DesktopMenu
    label={labels.createMenu}
    anchor={anchor}
    items={KINDS.map((kind) => ({
      id: kind,
      label: labels.createActions[kind],
      icon: <MenuIcon name={ICONS[kind]} />,
      disabled: !availability[kind],
    }))}
    onAction={onCreate}
    onClose={onClose}
  />
)

/*
 * Builds the two menus of a profile, one that copies a field and one that manages the contact, and
 * the props that make a field open the first. A right click or menu key on such a field is turned
 * into a target and given to `show`. Whoever keeps that target renders the menu with it, and the
 * target's kind picks which one. The menus carry nothing out themselves: a choice goes back
 * through the callbacks.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import type { HTMLAttributes } from 'react'
import type { ProfileEntries } from '../../bridge/contacts/index.ts'
import {
  DesktopMenu,
  isMenuKey,
  type MenuAnchor,
  type MenuItem,
  Picture,
} from '../product-ui/index.ts'
import { contactLabels } from './contacts-text.ts'
import { useMenuAnchor } from './use-menu-anchor.ts'
import './contact-profile-menu.css'

export type CopyField = 'did' | 'username'
export type ManageAction = 'edit-remark' | 'block' | 'remove'

/** The menu that is open, and what it hangs on. */
export type ProfileMenuTarget =
  | {
      /**
       * This one brings its own point, because it opens where the pointer was or at a spot worked
       * out from the field. The other is placed by the rectangle of its trigger.
       */
      readonly kind: 'copy'
      readonly field: CopyField
      readonly did: string
      readonly trigger: Element
      readonly anchor: MenuAnchor
    }
  | { readonly kind: 'more'; readonly did: string; readonly trigger: Element }

interface ContactProfileMenuProps {
  target: ProfileMenuTarget
  entries: ProfileEntries
  stranger?: boolean
  /**
   * Leaves blocking as the only item, in the compact look.
   */
  avatarCard?: boolean
  /**
   * Leaves out removing, and decides the gap even when `avatarCard` is set too.
   */
  sidePanel?: boolean
  onCopy: (field: CopyField) => void
  onManage: (action: ManageAction, trigger: Element) => void
  onUnavailable: () => void
  onClose: () => void
}

/** What can be done with a field, or with the contact. Another target is another menu: give it a key. */
export const ContactProfileMenu = ({ target, ...props }: ContactProfileMenuProps) =>
  target.kind === 'copy' ? (
    <CopyMenu {...props} target={target} />
  ) : (
    <MoreMenu {...props} target={target} />
  )

/**
 * Narrows the target to one kind, so that the copy menu can read `field` and `anchor` without
 * checking.
 */
type MenuOf<Kind extends ProfileMenuTarget['kind']> = Omit<ContactProfileMenuProps, 'target'> & {
  target: Extract<ProfileMenuTarget, { kind: Kind }>
}

function CopyMenu({ target: { field, trigger, anchor }, onCopy, onClose }: MenuOf<'copy'>) {
  const label = field === 'did' ? contactLabels.copyDid : contactLabels.copyUsername
  return (
    <DesktopMenu
      label={label}
      anchor={anchor}
      anchorElement={trigger}
      className="contact-menu"
      items={[{ id: 'copy', label, icon: <Picture {...shellAsset('contactProfileCopy')} /> }]}
      onAction={() => onCopy(field)}
      onClose={onClose}
    />
  )
}

/**
 * Leads from the id of an item to the entry that governs it. A new action needs a line here, or
 * its state cannot be looked up.
 */
const ENTRIES = { 'edit-remark': 'editRemark', block: 'block', remove: 'remove' } as const

function MoreMenu({
  target: { trigger },
  entries,
  stranger = false,
  avatarCard = false,
  sidePanel = false,
  onManage,
  onUnavailable,
  onClose,
}: MenuOf<'more'>) {
  const isCompact = stranger || avatarCard
  // Widens the trigger's rectangle above and below, so the distance is kept on either side. With a
  // gap of 4, a trigger from 100 to 130 counts as 96 to 134.
  const gap = sidePanel ? 8 : avatarCard ? 12 : 4
  const anchor = useMenuAnchor(trigger, ({ left, right, top, bottom }) => ({
    kind: 'rect',
    left,
    right,
    top: top - gap,
    bottom: bottom + gap,
    align: sidePanel || avatarCard ? 'right' : 'left',
  }))
  const items: readonly MenuItem<ManageAction>[] = [
    { id: 'edit-remark', label: contactLabels.editRemark },
    {
      id: 'block',
      label: isCompact ? contactLabels.blockUser : contactLabels.block,
      danger: true,
      icon: isCompact && <Picture {...shellAsset('contactProfileBlock')} />,
    },
    { id: 'remove', label: contactLabels.remove, danger: true },
  ]

  return (
    <DesktopMenu
      label={contactLabels.more}
      anchor={anchor}
      anchorElement={trigger}
      className={`contact-menu ${isCompact ? 'contact-menu-compact' : ''}`}
      items={items.filter(
        ({ id }) =>
          entries[ENTRIES[id]].state !== 'hidden' &&
          (!avatarCard || id === 'block') &&
          !(sidePanel && id === 'remove'),
      )}
      onAction={(id) => {
        // Items that are visible but not available stay in the list and only report that they are.
        if (entries[ENTRIES[id]].state === 'available') onManage(id, trigger)
        else onUnavailable()
      }}
      onClose={onClose}
    />
  )
}

/** What a field needs so that its text can be copied, by mouse and by keyboard. */
export function contactCopyProps(
  field: CopyField,
  did: string,
  show: (target: ProfileMenuTarget) => void,
  keyboardAnchor: 'bottom' | 'center' = 'bottom',
): HTMLAttributes<HTMLElement> {
  const open = (trigger: HTMLElement, x: number, y: number) => {
    // Focus comes first and must not scroll: the point was measured in the viewport, and the field
    // would move away from under it.
    trigger.focus({ preventScroll: true })
    show({ kind: 'copy', field, did, trigger, anchor: { kind: 'point', x, y } })
  }

  return {
    tabIndex: 0,
    'aria-haspopup': 'menu',
    onContextMenu(event) {
      // Keeps the browser's own context menu from opening as well.
      event.preventDefault()
      open(event.currentTarget, event.clientX, event.clientY)
    },
    onKeyDown(event) {
      if (!isMenuKey(event)) return
      event.preventDefault()
      const { left, width, top, height } = event.currentTarget.getBoundingClientRect()
      // The keyboard has no pointer position, so one is made up. For a field at left 20, top 100,
      // 200 wide and 40 high, x is 120 and y is 120 at the centre or 140 at the bottom.
      const depth = keyboardAnchor === 'center' ? height / 2 : height
      open(event.currentTarget, left + width / 2, top + depth)
    },
  }
}

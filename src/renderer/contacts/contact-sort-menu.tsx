/*
 * Offers the two orders of the contact list in a menu that hangs from the button which opened it.
 * The present order is ticked, and choosing it again closes nothing off and reports no change.
 */
import type { ContactListSnapshot } from '../../bridge/contacts/index.ts'
import { DesktopMenu, type MenuAnchor } from '../product-ui/index.ts'
import { contactLabels } from './contacts-text.ts'
import { useMenuAnchor } from './use-menu-anchor.ts'

type Sort = ContactListSnapshot['sort']

interface ContactSortMenuProps {
  trigger: Element
  sort: Sort
  onSortChange: (sort: Sort) => void
  onClose: () => void
}

/**
 * Widens the button's box so that the menu keeps its distance: a button from 100 to 124 with its
 * bottom at 40 counts as 92.5 to 131.5 with its bottom at 51.5.
 */
const sortAnchor = ({ left, right, top, bottom }: DOMRect): MenuAnchor => ({
  kind: 'rect',
  left: left - 7.5,
  right: right + 7.5,
  top,
  bottom: bottom + 11.5,
  align: 'right',
})

export const ContactSortMenu = ({ trigger, sort, onSortChange, onClose }: ContactSortMenuProps) => (
  <DesktopMenu<Sort>
    label={contactLabels.sort}
    anchor={useMenuAnchor(trigger, sortAnchor)}
    anchorElement={trigger}
    className="contact-sort-menu"
    items={[
      { id: 'last-seen', label: contactLabels.byLastSeen, checked: sort === 'last-seen' },
      { id: 'name', label: contactLabels.byName, checked: sort === 'name' },
    ]}
    onAction={(chosen) => {
      if (chosen !== sort) onSortChange(chosen)
    }}
    onClose={onClose}
  />
)

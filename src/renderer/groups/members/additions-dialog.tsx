/*
 * Draws the contact picker for adding members to a group. It keeps no state itself: the choice,
 * the search and the members are read from three stores of the control, and what the picker
 * reports goes straight back to the control. In between it locks contacts who are in already, and
 * picks the text for a full group or a failure.
 */
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useMemo } from 'react'
import { useStore } from '../../state/index.ts'
import { GroupContactPicker } from '../group-contact-picker.tsx'
import { groupCreateText } from '../group-create-text.ts'
import { type Additions, isGroupFull, placesIn } from './additions.ts'
import { membersText } from './members-text.ts'

interface AdditionsDialogProps {
  control: Additions
  locale: UiLocale
  onClose: () => void
}

/** Where the owner chooses who comes into the group. */
export function WorkspaceAddGroupMembers({ control, locale, onClose }: AdditionsDialogProps) {
  const view = useStore(control.view)
  const { query, rows } = useStore(control.search.view)
  const { data } = useStore(control.members)
  const labels = useMemo(() => membersText(locale), [locale])
  const texts = useMemo(
    () => ({ ...groupCreateText(locale), title: labels.addTitle, next: labels.add }),
    [locale, labels],
  )
  const { selectedIds, addedIds, busy, error } = view
  // Whoever came in during an attempt that failed for others stays listed, but can't be chosen
  // again.
  const contacts = useMemo(() => {
    if (rows?.status !== 'ready' || addedIds.size === 0) return rows
    const value = rows.value.map((contact) =>
      addedIds.has(contact.id) ? { ...contact, selectable: false } : contact,
    )
    return { ...rows, value }
  }, [rows, addedIds])

  // Stands below the hooks, which React needs in the same order at each render.
  if (!data) return null
  return (
    <GroupContactPicker
      labels={texts}
      locale={locale}
      search={query}
      contacts={contacts}
      selectedIds={selectedIds}
      limit={placesIn(view)}
      busy={busy}
      feedback={isGroupFull(view) ? labels.full : error && labels.operationFailed}
      onSearch={control.search.search}
      onMore={control.search.more}
      onSelect={control.select}
      onSubmit={control.add}
      onClose={onClose}
    />
  )
}

import { shellAsset } from '@quorl/ui-shared/assets'
import { NotoTypography } from '@quorl/ui-shared/components'
import type { ContactListSnapshot } from '../../bridge/contacts/index.ts'
import { EmptyState } from '../product-ui/index.ts'
import { contactLabels } from './contacts-text.ts'

interface ContactsEmptyStateProps {
  list: ContactListSnapshot
  /** What to do, where somebody could be selected. */
  unselectedLabel?: string
}

/** In place of a profile. Most of the time it is just blank. */
export function ContactsEmptyState({
  list: { query, sections, total },
  unselectedLabel,
}: ContactsEmptyStateProps) {
  if (unselectedLabel && total > 0) {
    return (
      <NotoTypography>
        <EmptyState hint={unselectedLabel} />
      </NotoTypography>
    )
  }
  if (query !== '' || sections.status !== 'ready' || total > 0) return null
  return (
    <EmptyState
      picture={{ ...shellAsset('contactsEmpty'), width: 240, height: 240 }}
      title={contactLabels.emptyTitle}
      hint={contactLabels.emptyDescription}
    />
  )
}

import { shellAsset } from '@quorl/ui-shared/assets'
import { AppText, NotoTypography } from '@quorl/ui-shared/components'
import type { ContactListSnapshot } from '../../bridge/contacts/index.ts'
import { Picture } from '../product-ui/index.ts'
import { contactLabels } from './contacts-text.ts'
import './contacts-empty-state.css'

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
        <p className="contacts-empty">{unselectedLabel}</p>
      </NotoTypography>
    )
  }
  if (query !== '' || sections.status !== 'ready' || total > 0) return null
  return (
    <div role="status" className="contacts-empty">
      <Picture {...shellAsset('contactsEmpty')} width={240} height={240} />
      <AppText as="p">{contactLabels.emptyTitle}</AppText>
      <AppText as="p">{contactLabels.emptyDescription}</AppText>
    </div>
  )
}

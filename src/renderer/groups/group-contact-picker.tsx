import { shellAsset } from '@quorl/ui-shared/assets'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { memo, type ReactNode } from 'react'
import type { GroupPickerContact } from '../../bridge/groups/index.ts'
import type { LoadState } from '../../bridge/index.ts'
import { DesktopDialog, Picture, ProfileAvatar, SearchList } from '../product-ui/index.ts'
import type { GroupCreateText } from './group-create-text.ts'
import './group-contact-picker.css'

export type PickerContact = Omit<GroupPickerContact, 'username'>

interface GroupContactPickerProps {
  labels: Pick<
    GroupCreateText,
    | 'title'
    | 'close'
    | 'cancel'
    | 'next'
    | 'search'
    | 'contacts'
    | 'loading'
    | 'failed'
    | 'empty'
    | 'noResults'
    | 'count'
  >
  /** Of the texts. It decides the direction, too. */
  locale: UiLocale
  /** What the contacts answer. */
  search: string
  contacts?: LoadState<readonly PickerContact[]>
  selectedIds: readonly string[]
  /** So many can be chosen. */
  limit: number
  /** Something has failed that the contacts don't tell of. */
  failed?: boolean
  /** Whether anybody can search, and try again. */
  enabled?: boolean
  /** What was chosen is being worked on. */
  busy?: boolean
  /** What stands above the contacts. */
  feedback?: ReactNode
  /** Exactly one is chosen, and the dialog leads back to where it was opened. Enter searches. */
  single?: { backLabel: string; onBack: () => void }
  onSearch: (query: string) => void
  /** The end of the list is near. It is said more than once. */
  onMore: () => void
  /** Best always the same one: rows are drawn anew for another. */
  onSelect: (id: string, checked: boolean) => void
  onSubmit: () => void
  onClose: () => void
}

/** Where people are chosen for a group, or from one. */
export function GroupContactPicker({
  labels,
  locale,
  search,
  contacts,
  selectedIds,
  limit,
  failed = false,
  enabled = true,
  busy = false,
  feedback,
  single,
  onSearch,
  onMore,
  onSelect,
  onSubmit,
  onClose,
}: GroupContactPickerProps) {
  const selected = new Set(selectedIds)
  const isFull = !single && selected.size >= limit
  const isComplete = selected.size > 0 && selected.size <= limit

  return (
    <DesktopDialog
      className="group-contact-picker"
      testId="group-contact-picker"
      title={labels.title}
      titleAside={
        !single && (
          <bdo dir="ltr" className="picker-count">
            {labels.count(selected.size, limit)}
          </bdo>
        )
      }
      back={single && { label: single.backLabel, onPress: single.onBack }}
      closeLabel={labels.close}
      locale={locale}
      initialFocus="input"
      returnFocus="[data-testid=conversations-create]"
      busy={busy}
      secondary={{ label: labels.cancel, disabled: busy, onPress: single?.onBack ?? onClose }}
      primary={{ label: labels.next, disabled: busy || !isComplete, onPress: onSubmit }}
      onClose={onClose}
    >
      <SearchList
        labels={{ ...labels, list: labels.contacts }}
        query={search}
        rows={contacts}
        failed={failed}
        byEnter={single !== undefined}
        readOnly={!enabled || busy}
        above={
          <>
            {!single && <h3>{labels.contacts}</h3>}
            {feedback && <p role="status">{feedback}</p>}
          </>
        }
        onSearch={onSearch}
        onReachEnd={onMore}
      >
        {(rows) =>
          rows.map((contact) => {
            const checked = selected.has(contact.id)
            return (
              <ContactRow
                key={contact.id}
                contact={contact}
                role={single ? 'radio' : 'checkbox'}
                checked={checked}
                disabled={busy || !contact.selectable || (isFull && !checked)}
                onSelect={onSelect}
              />
            )
          })
        }
      </SearchList>
    </DesktopDialog>
  )
}

interface ContactRowProps {
  contact: PickerContact
  role: 'checkbox' | 'radio'
  checked: boolean
  disabled: boolean
  onSelect: (id: string, checked: boolean) => void
}

/** Out of the tab order, because the arrow keys lead through the rows. */
const ContactRow = memo(function ContactRow({
  contact: { id, name, subtitle, did, avatarUrl },
  role,
  checked,
  disabled,
  onSelect,
}: ContactRowProps) {
  return (
    <button
      type="button"
      {...{ role, 'aria-checked': checked }}
      aria-label={name}
      tabIndex={-1}
      disabled={disabled}
      onClick={() => onSelect(id, !checked)}
    >
      <Picture {...shellAsset(checked ? 'messageSelectionChecked' : 'messageSelectionUnchecked')} />
      <ProfileAvatar url={avatarUrl} name={name} size={36} />
      <span className="picker-names" title={did}>
        <bdi data-lines="one">{name}</bdi>
        {subtitle && (
          <bdi data-lines="one" dir={role === 'checkbox' ? 'ltr' : undefined}>
            {subtitle}
          </bdi>
        )}
      </span>
    </button>
  )
})

/*
 * Lets the owner choose one member to mute, by fitting the paged search of the moderation
 * controller to the general contact picker. Rows from the search become picker contacts, and
 * typing or asking for more goes straight back to `control.search`. Submitting hands the chosen
 * row to `control.choose`, which makes the duration dialog take over.
 */
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useMemo, useState } from 'react'
import type { RosterRow } from '../../../bridge/groups/index.ts'
import type { LoadState } from '../../../bridge/index.ts'
import { contactsText } from '../../contacts/index.ts'
import { latest, useStore } from '../../state/index.ts'
import { GroupContactPicker, type PickerContact } from '../group-contact-picker.tsx'
import { groupCreateText } from '../group-create-text.ts'
import type { MembersText } from './members-text.ts'
import type { Moderation } from './moderation.ts'

interface MutePickerProps {
  control: Moderation
  locale: UiLocale
  labels: MembersText
  onBack: () => void
  onClose: () => void
}

/** Without a DID, which nobody needs to know here. */
function inPicker(
  rows: LoadState<readonly RosterRow[]>,
  locale: UiLocale,
): LoadState<readonly PickerContact[]> {
  // The spread would carry over `previous` with roster rows, which are not picker contacts, so it
  // is cleared.
  if (rows.status !== 'ready') return { ...rows, previous: undefined }
  const { presence: seen } = contactsText(locale)
  const value = rows.value.map(({ key, name, avatarUrl, presence }) => ({
    id: key,
    name,
    did: '',
    avatarUrl,
    selectable: true,
    subtitle: presence && seen(presence),
  }))
  return { status: 'ready', value }
}

/** Where the owner chooses whom to mute. */
export function MutePicker({ control, locale, labels, onBack, onClose }: MutePickerProps) {
  const { query, rows } = useStore(control.search.view)
  // Only the key is kept. The row is looked up again at each render, so what is submitted has the
  // newest data.
  const [selected, setSelected] = useState<string>()
  const contacts = useMemo(() => rows && inPicker(rows, locale), [rows, locale])
  // The texts for creating a group come first, so that those below replace them.
  const texts = useMemo(
    () => ({
      ...groupCreateText(locale),
      title: labels.pickMember,
      next: labels.next,
      cancel: labels.back,
      search: labels.searchMembers,
      empty: labels.empty,
      noResults: () => labels.empty,
    }),
    [locale, labels],
  )
  // A selected key that is not among the current rows counts as no selection: nothing is marked,
  // and submitting does nothing until somebody listed is picked.
  const member = rows && latest(rows)?.find(({ key }) => key === selected)

  return (
    <GroupContactPicker
      labels={texts}
      locale={locale}
      search={query}
      contacts={contacts}
      selectedIds={member ? [member.key] : []}
      limit={1}
      single={{ backLabel: labels.back, onBack }}
      onSearch={control.search.search}
      onMore={control.search.more}
      onSelect={setSelected}
      onSubmit={() => member && control.choose(member)}
      onClose={onClose}
    />
  )
}

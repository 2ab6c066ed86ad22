/*
 * Shows the dialog in which the announcement or the description is written, while the notes'
 * editor is not closed. Typing stays in local state; the text goes out on submit, through
 * `notes.save`. The dialog does not close itself: it disappears once the received state says that
 * the editor is closed. Both targets share one form and differ in title, limit, placeholder and
 * hint.
 */
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useId, useState } from 'react'
import {
  GROUP_ANNOUNCEMENT_MAX_LENGTH,
  GROUP_DESCRIPTION_MAX_LENGTH,
  type GroupNotesEditor,
} from '../../../bridge/groups/index.ts'
import { DesktopDialog } from '../../product-ui/index.ts'
import { useStore } from '../../state/index.ts'
import { groupAnnouncementText } from './group-announcement-text.ts'
import type { GroupInfoLabels } from './group-info-text.ts'
import type { GroupNotes } from './group-notes.ts'
import './group-text-editor-dialog.css'

interface GroupTextEditorProps {
  notes: GroupNotes
  labels: GroupInfoLabels
  locale: UiLocale
}

/** Where the owner writes an announcement, and everybody a note of their own about the group. */
export function GroupTextEditor(props: GroupTextEditorProps) {
  const { data } = useStore(props.notes.view)
  if (!data || data.editor.status === 'closed') return null
  // Keyed by target, so that switching between the two texts mounts a new dialog. Otherwise the
  // local text of one would stay in the editor of the other.
  return <GroupTextEditorDialog key={data.editor.target} {...props} editor={data.editor} />
}

/**
 * Without the closed state, `target` and `draft` can be read with no further checks.
 */
type OpenEditor = Exclude<GroupNotesEditor, { status: 'closed' }>

function GroupTextEditorDialog({
  notes,
  labels,
  locale,
  editor: { target, draft, status },
}: GroupTextEditorProps & { editor: OpenEditor }) {
  // The draft as it was on opening. Saving sends a new draft, so comparing with the prop would
  // make the text look unchanged after a failed save.
  const [initial] = useState(draft)
  const [text, setText] = useState(draft)
  // Covers what the received status cannot tell: the time before `saving` arrives, and a command
  // that was refused.
  const [save, setSave] = useState<'sending' | 'rejected'>()
  const failureId = useId()
  const isDescription = target === 'description'
  const own = groupAnnouncementText(locale)
  const limit = isDescription ? GROUP_DESCRIPTION_MAX_LENGTH : GROUP_ANNOUNCEMENT_MAX_LENGTH
  const title = isDescription ? labels.description : own.editTitle
  const isBusy = save === 'sending' || status === 'saving'
  // Surrounding spaces are no change: "walks" to " walks " leaves the button disabled. Emptying a
  // text is one, so it can be removed. The limit counts UTF-16 units, as `maxLength` does, and
  // also holds for a draft that was too long from the start.
  const isNew = text.trim() !== initial.trim() && text.length <= limit
  // Hidden while busy, so that a new attempt takes the old failure away.
  const hasFailed = !isBusy && (save === 'rejected' || status === 'failed')

  async function submit(): Promise<void> {
    setSave('sending')
    const isSaved = await notes.save(text.trim())
    // After success the button is free again, though the dialog stays until the closed state
    // comes.
    setSave(isSaved ? undefined : 'rejected')
  }

  return (
    <DesktopDialog
      className="group-text-editor"
      testId="group-text-editor"
      title={title}
      closeLabel={labels.close}
      locale={locale}
      initialFocus="textarea"
      returnFocus={`[data-group-info-row=${target}]`}
      busy={isBusy}
      secondary={{ label: labels.cancel, disabled: isBusy, onPress: notes.cancelEdit }}
      primary={{ label: labels.done, disabled: isBusy || !isNew, onPress: () => void submit() }}
      onClose={notes.cancelEdit}
    >
      <div className="group-text">
        <textarea
          aria-label={title}
          aria-describedby={hasFailed ? failureId : undefined}
          dir={text ? 'auto' : undefined} // the placeholder has that of the dialog
          value={text}
          maxLength={limit}
          readOnly={isBusy}
          placeholder={isDescription ? labels.descriptionPlaceholder : own.editPlaceholder}
          onChange={({ currentTarget }) => setText(currentTarget.value)}
        />
        <bdo dir="ltr">{labels.count(text.length, limit)}</bdo>
      </div>
      {hasFailed && (
        <p id={failureId} role="alert">
          {labels.textSaveFailed}
        </p>
      )}
      {isDescription && <p>{labels.privateHint}</p>}
    </DesktopDialog>
  )
}

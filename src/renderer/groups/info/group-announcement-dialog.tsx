/*
 * Shows a group's announcement in a dialog and reports it as read once its text is there. Two
 * stores feed it: the notes' data, and the reading request, which also tells where the user came
 * from. announcementOf joins both into one load state, and that state picks the text, the message
 * for an empty announcement, the waiting text or the failure with its retry button. Editing and
 * closing go back through the same notes object, so the dialog keeps no state of its own.
 */
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useEffect } from 'react'
import type { GroupAnnouncement } from '../../../bridge/groups/index.ts'
import { DesktopDialog, ProfileAvatar, waitingText } from '../../product-ui/index.ts'
import { latest, useStore } from '../../state/index.ts'
import { type GroupAnnouncementText, groupAnnouncementText } from './group-announcement-text.ts'
import { announcementOf, type GroupNotes } from './group-notes.ts'
import './group-announcement-dialog.css'

/** Once it was read, the banner is gone. */
const FORMER_PLACES = {
  banner: '.chat-banner button, .messages-pane textarea',
  panel: '[data-group-info-row=announcement]',
}

interface GroupAnnouncementDialogProps {
  notes: GroupNotes
  locale: UiLocale
}

/** A group's announcement, for whoever wants to read it. Its owner can go on to write another. */
export function GroupAnnouncementDialog({ notes, locale }: GroupAnnouncementDialogProps) {
  const { data } = useStore(notes.view)
  const { request } = useStore(notes.reading)
  const load = data && request && announcementOf(data.announcement, request)
  // Null is a valid ready value and means there is no announcement. The effect below skips it, so
  // an empty dialog is not reported as read.
  const shown = load?.status === 'ready' ? load.value : undefined
  const proof = data?.readReceipt

  // Reporting needs a text on screen, a receipt and a request that was sent. They may arrive in
  // any order, so they are dependencies, and a new receipt runs the effect again.
  useEffect(() => {
    if (shown && proof && request?.status === 'sent') notes.markRead()
  }, [notes, shown, proof, request])

  if (!data || !request || !load || data.role === 'former-member') return null
  const labels = groupAnnouncementText(locale)
  // Undefined means nothing is known, null means known to be empty. A failure drops an earlier
  // value, so the retry button doesn't stand beside old text.
  const value = load.status === 'failed' ? undefined : latest(load)
  const canEdit = data.role === 'owner' && load.status === 'ready'

  return (
    <DesktopDialog
      className="group-announcement"
      testId="group-announcement"
      title={labels.title}
      titleAside={
        canEdit && (
          <button
            type="button"
            className="announcement-action"
            onClick={() => notes.edit('announcement')}
          >
            {labels.edit}
          </button>
        )
      }
      closeLabel={labels.close}
      locale={locale}
      initialFocus="[data-testid=group-announcement-close]"
      returnFocus={FORMER_PLACES[request.origin]}
      onClose={notes.closeAnnouncement}
    >
      <div className="announcement-body" aria-busy={load.status === 'loading'}>
        {value ? (
          <Announcement value={value} labels={labels} />
        ) : (
          <p role="status">
            {load.status === 'failed' && labels.failed}
            {value === null && labels.empty}
            {load.status === 'loading' && value === undefined && waitingText(labels.loading)}
          </p>
        )}
        {value === null && <p>{labels.emptyHint}</p>}
        {load.status === 'failed' && (
          <button
            type="button"
            className="announcement-action"
            onClick={() => void notes.read(request.origin)}
          >
            {labels.retry}
          </button>
        )}
      </div>
    </DesktopDialog>
  )
}

interface AnnouncementProps {
  value: GroupAnnouncement
  labels: GroupAnnouncementText
}

function Announcement({ value, labels }: AnnouncementProps) {
  const { text, publishedAt, publisher } = value
  // A publisher that is not a member leaves the byline without name and picture.
  const author = publisher.kind === 'member' ? publisher : undefined
  return (
    <>
      <p className="announcement-text" dir="auto">
        {text}
      </p>
      <p className="announcement-byline">
        {author?.avatarUrl && <ProfileAvatar url={author.avatarUrl} size={20} />}
        {labels.byline(author?.name, publishedAt)}
      </p>
    </>
  )
}

/*
 * Draws the mute settings of a group as one of three dialogs: the manager with the muted members,
 * the picker, or the choice of a duration. Which one shows follows from the store in
 * `control.view`, and the buttons change it by calling the controller, so the dialogs keep no copy
 * of that state. A typical path goes from the manager to the picker, on to the durations, and back
 * to the manager once the mute has succeeded.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { Toggle } from '@quorl/ui-shared/components'
import { muteDeadline } from '@quorl/ui-shared/formatters'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useId, useMemo } from 'react'
import type { GroupModeration, RosterRow } from '../../../bridge/groups/index.ts'
import {
  DesktopConfirmDialog,
  DesktopDialog,
  Picture,
  ProfileAvatar,
} from '../../product-ui/index.ts'
import { useStore } from '../../state/index.ts'
import { type MembersText, membersText } from './members-text.ts'
import type { Moderation, MuteDuration } from './moderation.ts'
import { MutePicker } from './mute-picker.tsx'
import './moderation-dialog.css'

interface GroupModerationDialogProps {
  control: Moderation
  locale: UiLocale
  /** What has the focus afterwards, if its former place is gone. */
  returnFocus?: string
  /**
   * Leaves the manager. The picker gets `control.closePicker` in its place, and the duration
   * dialog doesn't use it.
   */
  onBack: () => void
  /**
   * Reached from the manager and the picker. Closing the duration dialog only forgets the member.
   */
  onClose: () => void
}

interface ScreenProps extends GroupModerationDialogProps {
  labels: MembersText
}

/** Who may write in the group: everybody, only its owner, or all but a few for some time. */
export function GroupModerationDialog(props: GroupModerationDialogProps) {
  const { control, locale } = props
  const { moderation, picking, member } = useStore(control.view)
  const labels = useMemo(() => membersText(locale), [locale])
  const shared = { ...props, labels }
  // This check has to come before `picking`, which stays true after a member is chosen. The other
  // way round, the picker would hide the durations. It also means that forgetting the member leads
  // back to the picker.
  if (member) return <DurationDialog {...shared} member={member} />
  // `onBack` has to follow the spread, which carries the caller's own `onBack`. Otherwise going
  // back would leave the whole screen and not just the picker.
  if (picking) return <MutePicker {...shared} onBack={control.closePicker} />
  // Nothing is drawn while `moderation` is missing, which is so before the first state arrives and
  // again after the flow has ended.
  return moderation && <MuteManager {...shared} moderation={moderation} />
}

function MuteManager({
  control,
  moderation,
  locale,
  labels,
  returnFocus,
  onBack,
  onClose,
}: ScreenProps & { moderation: GroupModeration }) {
  const { busy, failed } = useStore(control.view)
  // `muteAll` comes from the received state, so a press on the toggle doesn't change it by itself.
  // Switching on sends a request, `confirmingMuteAll` then brings up the question, and a later
  // state carries the new value.
  const { muteAll, confirmingMuteAll, muted } = moderation
  // Ties the heading to the list, which takes its accessible name from it.
  const mutedId = useId()
  return (
    <DesktopDialog
      className="mute-manager"
      testId="group-moderation"
      title={labels.moderation}
      back={{ label: labels.back, onPress: onBack }}
      closeLabel={labels.close}
      locale={locale}
      initialFocus="header button"
      returnFocus={returnFocus}
      busy={busy}
      onClose={onClose}
    >
      <div className="mute-all">
        <span aria-hidden>{labels.muteAll}</span>
        <Toggle
          value={muteAll}
          disabled={busy}
          accessibilityLabel={labels.muteAll}
          onValueChange={control.setMuteAll}
        />
      </div>
      <p className="mute-note">{labels.muteAllHint}</p>
      <h3 id={mutedId} className="mute-heading">
        {labels.muted}
      </h3>
      {muted.status === 'ready' && muted.value.length > 0 && (
        <ul aria-labelledby={mutedId}>
          {muted.value.map((row) => (
            <MutedRow
              key={row.key}
              row={row}
              labels={labels}
              locale={locale}
              disabled={busy}
              onUnmute={control.unmute}
            />
          ))}
        </ul>
      )}
      {muted.status === 'ready' && muted.value.length === 0 && (
        <p role="status" className="mute-note mute-nobody">
          {labels.nobodyMuted}
        </p>
      )}
      {muted.status === 'failed' && (
        <button type="button" className="mute-action" disabled={busy} onClick={control.refresh}>
          {labels.loadFailed}
        </button>
      )}
      <button type="button" className="mute-action" disabled={busy} onClick={control.openPicker}>
        <Picture {...shellAsset('accountQuickAdd')} width={20} height={20} />
        {labels.addMuted}
      </button>
      {failed && (
        <p role="alert" className="mute-failure">
          {labels.operationFailed}
        </p>
      )}
      {confirmingMuteAll && (
        <DesktopConfirmDialog
          variant="warning"
          testId="group-mute-all"
          title={labels.muteAllTitle}
          description={labels.muteAllBody}
          confirmLabel={labels.confirm}
          cancelLabel={labels.cancel}
          closeLabel={labels.close}
          locale={locale}
          initialFocus="header button"
          busy={busy}
          insetBackdrop
          onConfirm={control.confirmMuteAll}
          onCancel={control.cancelMuteAll}
        />
      )}
    </DesktopDialog>
  )
}

interface MutedRowProps {
  row: RosterRow
  labels: MembersText
  locale: UiLocale
  disabled: boolean
  /**
   * Gets the row's `key`, which is sent as the `memberKey` of the command.
   */
  onUnmute: (key: string) => void
}

function MutedRow({ row, labels, locale, disabled, onUnmute }: MutedRowProps) {
  // `mute` has an `until` if it ends at some time, and is permanent without one. A row with no
  // `mute` at all shows just the name.
  const { key, name, avatarUrl, mute } = row
  return (
    <li>
      <ProfileAvatar url={avatarUrl} size={36} />
      <span className="mute-names">
        <bdi data-lines="one">{name}</bdi>
        {mute && (
          <span className="mute-note" data-lines="one">
            {'until' in mute
              ? labels.mutedUntil(muteDeadline(mute.until, locale))
              : labels.mutedForever}
          </span>
        )}
      </span>
      <button
        type="button"
        className="mute-release"
        aria-label={`${labels.unmute} ${name}`}
        disabled={disabled}
        onClick={() => onUnmute(key)}
      >
        {labels.unmute}
      </button>
    </li>
  )
}

/**
 * A press on a duration sends the command at once, with no further question. Success clears both
 * the member and `picking`, so the manager returns. A failure leaves this dialog open with the
 * alert, and another press tries again.
 */
function DurationDialog({
  control,
  member,
  locale,
  labels,
  returnFocus,
}: ScreenProps & { member: RosterRow }) {
  // `duration` is '12h' whenever a member has just been chosen. `mute` sets it to the pressed one
  // before sending, so pressing '1d' moves the check mark while the command is still under way,
  // and it stays there after a failure.
  const { busy, failed, duration } = useStore(control.view)
  return (
    <DesktopDialog
      className="mute-durations"
      testId="group-mute-duration"
      title={labels.muteDuration(member.name)}
      closeLabel={labels.close}
      locale={locale}
      initialFocus="header button"
      returnFocus={returnFocus}
      busy={busy}
      onClose={control.forgetMember}
    >
      {Object.entries(labels.durations).map(([id, label]) => (
        <button
          key={id}
          type="button"
          className="mute-action mute-duration"
          aria-pressed={id === duration}
          disabled={busy}
          onClick={() => control.mute(id as MuteDuration)}
        >
          {label}
          {id === duration && (
            <Picture {...shellAsset('accountQuickCheck')} width={20} height={20} />
          )}
        </button>
      ))}
      {failed && (
        <p role="alert" className="mute-failure">
          {labels.operationFailed}
        </p>
      )}
    </DesktopDialog>
  )
}

/*
 * Draws the form in which a new group gets its name and picture and is sent off. The typed name
 * lives in local state, while the draft and the progress come in with the snapshot; each edit goes
 * to `control`, and its effect returns in a later snapshot. The create button waits until both
 * names agree, no picture is being chosen and nothing is under way.
 */
import { AppText } from '@quorl/ui-shared/components'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useState } from 'react'
import type { GroupCreateSnapshot } from '../../../bridge/groups/index.ts'
import { DesktopDialog, DialogToast, GroupAvatar } from '../../product-ui/index.ts'
import { useStore } from '../../state/index.ts'
import { GroupAvatarField } from '../group-avatar-field.tsx'
import type { GroupCreateText } from '../group-create-text.ts'
import { GroupNameField } from '../group-name-field.tsx'
import type { GroupCreation } from './group-creation.ts'
import './group-create-details-dialog.css'

interface GroupCreateDetailsDialogProps {
  control: GroupCreation
  snapshot: GroupCreateSnapshot
  labels: GroupCreateText
  locale: UiLocale
}

/** Where a new group gets its name and its picture. */
export function GroupCreateDetailsDialog({
  control,
  snapshot: { draft, groupId, progress },
  labels,
  locale,
}: GroupCreateDetailsDialogProps) {
  const { avatars } = control
  const { isBusy: isChoosing } = useStore(avatars.view)
  // Takes the draft's name only at the first drawing. Later snapshots don't overwrite it, so an
  // answer that lags behind can't undo what is being typed.
  const [name, setName] = useState(draft.name)
  const isPrivacy = draft.kind === 'privacy'
  // `avatar-failed` isn't in the list, so the form can be used again after an upload has failed.
  const isBusy = ['uploading-avatar', 'creating', 'created'].includes(progress.status)
  // The program has the name only once it says so.
  const isComplete = name.trim() !== '' && name === draft.name

  return (
    <DesktopDialog
      className="group-create-details"
      testId="group-create-details"
      title={isPrivacy ? labels.privacyTitle : labels.groupTitle}
      closeLabel={labels.close}
      locale={locale}
      initialFocus="input"
      returnFocus="[data-testid=conversations-create]"
      secondary={
        isPrivacy
          ? { label: labels.cancel, onPress: control.cancel }
          : { label: labels.back, disabled: isBusy, onPress: control.back }
      }
      primary={{
        label: labels.create,
        disabled: !isComplete || isBusy || isChoosing,
        onPress: control.submit,
      }}
      onClose={control.cancel}
    >
      <GroupAvatarField
        size={80}
        labels={labels}
        locale={locale}
        disabled={isBusy || isChoosing}
        onChoose={() => void avatars.open()}
        onPick={() => void avatars.pick()}
      >
        <GroupAvatar
          kind={draft.kind}
          size={80}
          editing
          groupId={groupId}
          url={draft.avatar.kind === 'default' ? undefined : draft.avatar.displayUrl}
        />
      </GroupAvatarField>
      <GroupNameField
        name={name}
        labels={labels}
        readOnly={isBusy}
        onChange={(text) => {
          // The field keeps even a text that is too long for `rename` to pass on; the two names
          // then differ, and the create button stays disabled.
          setName(text)
          control.rename(text)
        }}
        onEnter={() => {
          // Doesn't wait, as the button does, until the draft has the same name: an Enter right
          // after the last letter would otherwise be lost.
          if (name.trim() !== '' && !isBusy && !isChoosing) control.submit()
        }}
      />
      <AppText as="p">{labels.members(draft.selectedContactIds.length + 1)}</AppText>
      <DialogToast toasts={control.toasts} locale={locale} />
    </DesktopDialog>
  )
}

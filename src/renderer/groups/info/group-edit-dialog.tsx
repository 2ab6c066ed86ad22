/*
 * Runs the dialog in which a group's name, picture and join setting are changed, and the
 * moderation screen that can take its place. The draft lives in the editor of the info store:
 * controls send actions through info.send, and the dialog is drawn again from the draft that comes
 * back. The name is also held locally while it is typed, and saving waits until both copies agree.
 * Pictures go through info.avatars, whose picker opens above the dialog. Once the editor's status
 * is closed, nothing of this is rendered, and the local state goes with it.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { Toggle } from '@quorl/ui-shared/components'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { type ReactNode, useState } from 'react'
import type { ChatScope } from '../../../bridge/chat/index.ts'
import {
  GROUP_NAME_MAX_LENGTH,
  type GroupInfoEditor,
  type GroupInfoProfile,
  type GroupManagementClient,
  type GroupModeration,
} from '../../../bridge/groups/index.ts'
import { DesktopDialog, DialogToast, GroupAvatar, Picture } from '../../product-ui/index.ts'
import { latest, useController, useStore } from '../../state/index.ts'
import { GroupAvatarField } from '../group-avatar-field.tsx'
import { GroupAvatarPickerDialog } from '../group-avatar-picker-dialog.tsx'
import { groupCreateText } from '../group-create-text.ts'
import { GroupNameField } from '../group-name-field.tsx'
import { createModeration, GroupModerationDialog, type Moderation } from '../members/index.ts'
import { type GroupInfo, groupEntryAvailable } from './group-info.ts'
import type { GroupInfoLabels } from './group-info-text.ts'
import './group-edit-dialog.css'

interface WorkspaceGroupEditorProps {
  info: GroupInfo
  scope: ChatScope
  members: GroupManagementClient['members']
  groupId?: string
  labels: GroupInfoLabels
  locale: UiLocale
}

/**
 * Leaving out the closed state here lets the components below read the draft without checking for
 * it.
 */
type OpenEditor = Exclude<GroupInfoEditor, { status: 'closed' }>

interface EditorProps extends WorkspaceGroupEditorProps {
  editor: OpenEditor
  profile: GroupInfoProfile
}

/** Where a group's owner changes it, while its editor is open. */
export function WorkspaceGroupEditor(props: WorkspaceGroupEditorProps) {
  const { data } = useStore(props.info.view)
  const profile = data && latest(data.profile)
  // The latest known profile is enough, so a refresh that is still loading need not take the
  // editor away while the user types.
  if (!profile || data.editor.status === 'closed') return null
  const { kind, role, entries } = profile
  // Moderation needs a normal group, its owner and an available entry. Otherwise the plain dialog
  // is used, and no moderation control is created.
  const isModerated =
    kind === 'group' && role === 'owner' && groupEntryAvailable(entries.moderation)
  const editing = { ...props, profile, editor: data.editor }
  return isModerated ? <ModeratedEditor {...editing} /> : <GroupEditDialog {...editing} />
}

/** From here the owner also decides who may write. */
function ModeratedEditor(props: EditorProps) {
  const { members: open, scope } = props
  // The control belongs to this component and may not exist on the first render. Nothing is drawn
  // until it does, which lets the component below subscribe to its view unconditionally.
  const moderation = useController(() => createModeration({ open, scope }))
  return moderation && <EditorOrModeration {...props} control={moderation} />
}

function EditorOrModeration({ control, ...props }: EditorProps & { control: Moderation }) {
  const { labels, locale, info, editor, profile } = props
  const { moderation } = useStore(control.view)
  const [isModerating, setModerating] = useState(false)
  // The moderation screen replaces the edit dialog instead of covering it. Going back mounts the
  // edit dialog afresh, so its name field starts again from the draft, and a typed name that the
  // draft never took is dropped.
  if (isModerating && moderation) {
    return (
      <GroupModerationDialog
        control={control}
        locale={locale}
        returnFocus={EDIT_BUTTON}
        onBack={() => setModerating(false)}
        onClose={() => void info.send({ action: 'leave-edit' })}
      />
    )
  }
  return (
    <GroupEditDialog {...props}>
      <button
        type="button"
        className="group-edit-row"
        disabled={!moderation || isWriting(editor)}
        onClick={() => setModerating(true)}
      >
        <span>{labels.moderation}</span>
        <span>{summaryOf(moderation, profile, labels)}</span>
        <Picture {...shellAsset('groupEditChevron')} />
      </button>
    </GroupEditDialog>
  )
}

/**
 * The live moderation status wins over the profile's setting, which counts only until a status is
 * known. With three muted members the text comes from someMuted(3). With no status yet and muteAll
 * set, it is the label for enabled. A known status of another kind gives disabled, even if the
 * profile still says muteAll.
 */
function summaryOf(
  moderation: GroupModeration | undefined,
  { settings }: GroupInfoProfile,
  labels: GroupInfoLabels,
): string {
  const { status } = moderation ?? {}
  if (status?.kind === 'all') return labels.allMuted
  if (status?.kind === 'members') return labels.someMuted(status.count)
  const isMuted = !status && settings.kind === 'group' && settings.muteAll
  return isMuted ? labels.enabled : labels.disabled
}

/**
 * Both dialogs hand the focus back to the edit button in the header of the details panel, since
 * either of them can be the one that is closed last.
 */
const EDIT_BUTTON = '[data-variant=group-info] .details-panel-action'

/**
 * In these two states the draft is being sent, so the fields and the moderation row are locked.
 */
const isWriting = ({ status }: OpenEditor): boolean =>
  status === 'uploading-avatar' || status === 'saving'

function GroupEditDialog({
  info,
  editor,
  profile,
  groupId,
  labels,
  locale,
  children,
}: EditorProps & { children?: ReactNode }) {
  const { avatars } = info
  const { isBusy: isChoosing, isOpen: isChoosingPicture } = useStore(avatars.view)
  const { draft } = editor
  // The draft gives only the starting value. Later changes of the draft don't overwrite what is in
  // the field; they just decide whether saving is possible. If the field says "Team" and the draft
  // still has "Tea", the save button stays disabled.
  const [name, setName] = useState(draft.name)
  const isLocked = isChoosing || isWriting(editor)
  // The program has the name only once it says so.
  const isComplete = name.trim() !== '' && name === draft.name
  const { avatar } = draft
  // There are three cases for the picture. Without an avatar in the draft the group's present one
  // is shown, a default avatar passes no address at all, and another choice is shown by its
  // displayUrl.
  const chosen = avatar?.kind === 'default' ? undefined : avatar?.displayUrl
  // While a save is under way it can still be cancelled, until the editor marks it as final.
  const isFinal = editor.status === 'saving' && editor.isFinal

  return (
    <>
      <DesktopDialog
        className="group-edit"
        testId="group-edit"
        title={labels.editTitle}
        closeLabel={labels.close}
        locale={locale}
        initialFocus="input"
        returnFocus={EDIT_BUTTON}
        busy={isChoosing}
        secondary={{
          label: labels.cancel,
          disabled: isChoosing || isFinal,
          // Cancelling and closing are separate actions: this button sends cancel-edit, while the
          // dialog's own close sends leave-edit.
          onPress: () => void info.send({ action: 'cancel-edit' }),
        }}
        primary={{
          label: labels.save,
          disabled: isLocked || !isComplete,
          onPress: () => void info.send({ action: 'save-edit' }),
        }}
        onClose={() => void info.send({ action: 'leave-edit' })}
      >
        <GroupAvatarField
          size={64}
          labels={labels}
          locale={locale}
          disabled={isLocked}
          onChoose={() => void avatars.open()}
          onPick={() => void avatars.pick()}
        >
          <GroupAvatar
            kind={draft.kind}
            size={64}
            groupId={groupId}
            url={avatar ? chosen : profile.avatarUrl}
          />
        </GroupAvatarField>
        <GroupNameField
          name={name}
          labels={labels}
          readOnly={isLocked}
          onChange={(text) => {
            // The field follows the typing at once, without waiting for the draft to come back. A
            // text over the limit stays here and is not sent.
            setName(text)
            // What an input method spells out may be longer, until the user has settled on it.
            if (text.length <= GROUP_NAME_MAX_LENGTH) {
              void info.send({ action: 'set-name', name: text })
            }
          }}
        />
        {draft.kind === 'group' && (
          <>
            <div className="group-edit-row">
              <span aria-hidden>{labels.confirmJoin}</span>
              <Toggle
                size="compact"
                value={draft.confirmJoin === true}
                disabled={isLocked || draft.confirmJoin === undefined}
                accessibilityLabel={labels.confirmJoin}
                onValueChange={(value) => void info.send({ action: 'set-confirm-join', value })}
              />
            </div>
            <p>{labels.memberLimit}</p>
            {children}
          </>
        )}
        <DialogToast toasts={info.toasts} locale={locale} />
      </DesktopDialog>
      {isChoosingPicture && (
        <GroupAvatarPickerDialog
          chooser={avatars}
          current={avatar?.kind === 'builtin' ? avatar.id : undefined}
          labels={groupCreateText(locale)}
          locale={locale}
          returnFocus=".group-edit .avatar-change"
        />
      )}
    </>
  )
}

/*
 * Connects the making of groups to a workspace, with one entry for each kind and an overlay that
 * follows the group through its dialogs. A small store holds the kind that was begun: setting it
 * mounts the overlay's content, whose controller opens a flow, and clearing it unmounts that
 * again. Inside, the controller's view decides which dialog is drawn. The store is cleared when
 * the flow ends or is cancelled, when a group was created, and when the workspace's view has no
 * session any more.
 */
import { GROUP_MAX_SELECTED_CONTACTS, type GroupCreateScope } from '../../../bridge/groups/index.ts'
import { WORKSPACE_LOCALE } from '../../product-ui/index.ts'
import { createStore, type Store, useController, useStore } from '../../state/index.ts'
import type { CreateWorkspacePart, OpenWorkspace } from '../../workspace/index.ts'
import { GroupAvatarPickerDialog } from '../group-avatar-picker-dialog.tsx'
import { GroupContactPicker } from '../group-contact-picker.tsx'
import { groupCreateText } from '../group-create-text.ts'
import { GroupCreateDetailsDialog } from './group-create-details-dialog.tsx'
import { GroupCreateFeedback } from './group-create-feedback.tsx'
import { createGroupCreation, type GroupCreation } from './group-creation.ts'

/**
 * Built once, because the locale is a constant; all the dialogs here share the same texts.
 */
const labels = groupCreateText(WORKSPACE_LOCALE)
const texts = { labels, locale: WORKSPACE_LOCALE }

type Kind = GroupCreateScope['kind']

interface WorkspaceGroupCreateProps {
  workspace: OpenWorkspace
  kind: Kind
  onClose: () => void
}

/** Makes a group of the kind. Another key is another group. */
function WorkspaceGroupCreate({ workspace, kind, onClose }: WorkspaceGroupCreateProps) {
  const control = useController(() =>
    createGroupCreation({
      open: workspace.bridge.desktopGroups.create,
      session: workspace.session,
      kind,
      labels,
      onClose,
      // `createGroupCreation` doesn't call `onClose` for a group that was made, so the overlay is
      // closed here, before the new conversation is selected.
      onCreated(conversationId) {
        onClose()
        workspace.select(conversationId)
      },
      onError: workspace.onError,
    }),
  )
  return control && <GroupCreationScreen control={control} kind={kind} />
}

/** Where the members of a new group are chosen. */
function GroupMemberPickerDialog({ control }: { control: GroupCreation }) {
  const { data } = useStore(control.view)
  // The contacts' own load state doesn't tell of a refused command, so a toast that still stands
  // marks the list as failed.
  const { request: failure } = useStore(control.toasts.view)
  return (
    <GroupContactPicker
      {...texts}
      search={data?.search ?? ''}
      contacts={data?.contacts}
      selectedIds={data?.draft.selectedContactIds ?? []}
      limit={GROUP_MAX_SELECTED_CONTACTS}
      failed={failure !== undefined}
      enabled={data !== undefined}
      onSearch={control.search}
      onMore={control.more}
      onSelect={control.select}
      onSubmit={control.next}
      onClose={control.cancel}
    />
  )
}

/** The one dialog that the group is at. */
function GroupCreationScreen({ control, kind }: { control: GroupCreation; kind: Kind }) {
  const { data } = useStore(control.view)
  const { isOpen: isPictureOpen } = useStore(control.avatars.view)

  // Checked before the step: with the step at `details` as well, the form below would otherwise
  // win and hide the progress or its failure.
  if (data?.progress.status === 'creating' || data?.progress.status === 'create-failed') {
    return (
      <GroupCreateFeedback
        {...texts}
        status={data.progress.status}
        onRetry={control.submit}
        onReturn={control.cancel}
      />
    )
  }
  if (data?.step === 'details') {
    // Only a built-in picture has an id that the catalog can mark. With any other kind, the picker
    // starts with nothing chosen.
    const { avatar } = data.draft
    return isPictureOpen ? (
      <GroupAvatarPickerDialog
        {...texts}
        chooser={control.avatars}
        current={avatar.kind === 'builtin' ? avatar.id : undefined}
      />
    ) : (
      <GroupCreateDetailsDialog {...texts} control={control} snapshot={data} />
    )
  }
  // Also covers the time before the first snapshot: a group then shows its picker, not yet
  // enabled, and a privacy group shows nothing.
  return kind === 'group' ? <GroupMemberPickerDialog control={control} /> : null
}

interface GroupCreationProps {
  workspace: OpenWorkspace
  begun: Store<{ readonly kind?: Kind }>
  onClose: () => void
}

function GroupCreationPlace({ workspace, begun, onClose }: GroupCreationProps) {
  const { kind } = useStore(begun)
  return kind && <WorkspaceGroupCreate workspace={workspace} kind={kind} onClose={onClose} />
}

/** The way to new groups. */
export const groupCreationPart: CreateWorkspacePart = (workspace) => {
  const begun = createStore<{ readonly kind?: Kind }>({})
  // Returns a handler and doesn't begin anything itself. Without a kind it is the handler that
  // clears the store, which is how `begin()` serves as `onClose`.
  const begin = (kind?: Kind) => () => begun.update({ kind })
  const place = { workspace, begun, onClose: begin() }
  const { capability } = workspace.bridge.desktopGroups
  // A list that is lost takes along whatever lies over it.
  const leave = workspace.view.subscribe(() => {
    if (!workspace.view.get().session) begun.update({ kind: undefined })
  })
  return {
    createKinds: capability.available
      ? { group: begin('group'), 'privacy-group': begin('privacy') }
      : {},
    overlays: { 'group-creation': () => <GroupCreationPlace {...place} /> },
    close: leave,
  }
}

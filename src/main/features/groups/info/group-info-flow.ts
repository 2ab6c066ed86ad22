/*
 * Runs a group's panel for one open form: it publishes snapshots of the profile and carries the
 * editor from editing through upload and saving to closed or failed. Commands come in through
 * `execute` and `perform`; changes in the data and finished refreshes come in through `update`,
 * which reads the profile again and fits the editor to it. A save runs apart from the command that
 * began it. `current` marks the one the open editor waits for, and `underWay` holds those not yet
 * settled, so a save whose editor was left can still finish and report by notice.
 */
import { type ErrorCode, hasCode } from '@quorl/app-core/lib'
import {
  GROUP_NAME_MAX_LENGTH,
  type GroupInfoCommand,
  type GroupInfoDraft,
  type GroupInfoEditor,
  type GroupInfoField,
  type GroupInfoProfile,
  type GroupInfoScope,
  type GroupInfoSnapshot,
} from '../../../../bridge/groups/index.ts'
import type { AvatarFlow } from '../../../account/avatars/index.ts'
import type { GroupInfoData } from '../../../account/groups/index.ts'
import type { Save, Saves } from '../../../account/owner/index.ts'
import { desktopErrorCode, desktopTrace } from '../../../desktop/log/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import {
  createFlowState,
  createReceipts,
  type FormFlow,
  type FormHandle,
  failure,
  publicCode,
} from '../../../ipc/index.ts'
import {
  approvalOf,
  changeOf,
  editedBy,
  editorOf,
  fieldsOf,
  type GroupChange,
  type OpenEditor,
  pickedFile,
} from './group-draft.ts'

export interface GroupInfoResources {
  readonly data: Pick<GroupInfoData, 'profile' | 'refresh' | 'save' | 'setMuted' | 'subscribe'>
  readonly avatars: AvatarFlow
  readonly saves: Saves<GroupChange>
}

type EditCommand = Exclude<
  GroupInfoCommand,
  { action: 'refresh' | 'set-muted' | 'begin-edit' | 'cancel-edit' | 'leave-edit' }
>

const CLOSED: GroupInfoEditor = { status: 'closed' }
const LOAD_ERROR = 'ERR_GROUP_INFO_LOAD'
const UPLOAD_ERROR = 'ERR_GROUP_AVATAR_UPLOAD'
/** With these the group is gone for whoever has it open. */
const GONE: readonly ErrorCode[] = [
  'ERR_STALE_SESSION',
  'ERR_DESKTOP_STOPPED',
  'ERR_GROUP_NOT_FOUND',
]
const LOST: readonly ErrorCode[] = [...GONE, 'ERR_NOT_MEMBER']
const REFUSALS: readonly ErrorCode[] = [...LOST, 'ERR_FORBIDDEN']

const isWriting = ({ status }: GroupInfoEditor): boolean =>
  status === 'uploading-avatar' || status === 'saving'

/**
 * A group's panel, and the editor in which its owner changes the group. What is saved goes on when
 * the editor is left.
 */
export function createGroupInfoFlow(
  { session, conversationId }: GroupInfoScope,
  { data, avatars, saves }: GroupInfoResources,
  handle: FormHandle,
): FormFlow<GroupInfoCommand> {
  const flow = createFlowState<GroupInfoSnapshot>(
    session,
    { profile: { status: 'loading' }, editor: CLOSED, isSaving: false },
    handle.emit,
  )
  /** Another one whenever the editor opens or closes: what works for it compares. */
  let edit = {}
  const underWay = new Set<Save<void>>()
  /** What the editor waits for. */
  let current: Save<void> | undefined
  /** A save that is tried again does not send the picture again. */
  let uploaded: { readonly grant: string; readonly ref: string } | undefined
  let refreshing: Promise<void> | undefined

  const change = (part: Partial<GroupInfoSnapshot>) => flow.publish({ ...flow.data, ...part })

  function trace(stage: string, error: unknown): void {
    const code = desktopErrorCode(error, LOAD_ERROR)
    desktopTrace('group.info', { stage, conversation: conversationId.slice(0, 8), code })
  }

  /** The draft will have another picture, or is dropped. */
  function releasePicture({ draft: { avatar } }: OpenEditor): void {
    if (avatar?.kind === 'local') avatars.release(avatar.grant)
    uploaded = undefined
  }

  function leaveEditor(): GroupInfoEditor {
    const { editor } = flow.data
    if (editor.status !== 'closed') releasePicture(editor)
    edit = {}
    current = undefined
    return CLOSED
  }

  /** The editor, as it fits what is known of the group now. */
  function editorFor(profile: GroupInfoProfile): GroupInfoEditor {
    const { editor } = flow.data
    if (editor.status === 'closed') return editor
    const { draft } = editor
    // An approval the draft once knew but the profile no longer does closes the editor, since
    // there is nothing left to compare a change with.
    const wasKnown = draft.kind === 'group' && draft.confirmJoin !== undefined
    const isKnown = approvalOf(profile) !== undefined
    if (profile.role !== 'owner' || (wasKnown && !isKnown)) return leaveEditor()
    const { name, avatar } = draft
    // The approval follows the profile unless the user changed it, while name and picture stay as
    // drafted. The name is put back from `draft` because `changeOf` trims it, which would eat a
    // space as it is typed.
    return { ...editor, draft: { ...editorOf(profile, changeOf(editor)).draft, name, avatar } }
  }

  function loadFailed(error: unknown): void {
    trace('profile', error)
    const { profile } = flow.data
    const previous = profile.status === 'ready' ? profile.value : profile.previous
    change({ profile: { status: 'failed', error: { code: LOAD_ERROR }, previous } })
  }

  function update(refreshError?: unknown): void {
    if (flow.isClosed) return
    if (refreshError !== undefined) trace('refresh', refreshError)
    try {
      // A refresh error that means the group is lost takes the same way out as one thrown while
      // reading. Others are traced, and the profile is still read from what is held locally.
      if (hasCode(refreshError, ...LOST)) throw refreshError
      handle.assertForm()
      const value = data.profile()
      change({ profile: { status: 'ready', value }, editor: editorFor(value) })
    } catch (error) {
      // While the groups are still being read, the end of that is told as any change.
      const isEarly = refreshError === undefined && hasCode(error, 'ERR_BUSY')
      if (hasCode(error, ...LOST)) flow.invalidate()
      else if (!isEarly) loadFailed(error)
    }
  }

  function refresh(): Promise<void> {
    refreshing ??= data
      .refresh()
      .then(() => update(), update)
      .finally(() => {
        refreshing = undefined
      })
    return refreshing
  }

  function owned(): GroupInfoProfile {
    const profile = data.profile()
    if (profile.role === 'owner') return profile
    throw new DesktopSessionError('ERR_FORBIDDEN')
  }

  function showSave(requestId: string, status: 'uploading-avatar' | 'saving', isFinal = false) {
    const { editor } = flow.data
    if (editor.status === 'closed') return
    const { draft, pendingFields } = editor
    const shown = { draft, pendingFields, failures: [], requestId }
    change({
      editor: status === 'saving' ? { ...shown, status, isFinal } : { ...shown, status },
      isSaving: true,
    })
  }

  /** The editor says it, or else a notice does. Whoever may not change the group has no editor. */
  function saveFailed(
    requestId: string,
    saved: OpenEditor,
    isShown: boolean,
    error: unknown,
  ): void {
    // In an editor that stays, the other fields are still there to be saved.
    const isOnlyPicture = isShown || saved.pendingFields.length === 1
    // With a name and a picture pending and the upload failed, an open editor marks the picture
    // alone. Once it is left, both fields are reported with ERR_GROUP_SAVE_FAILED, as the name was
    // not saved either.
    const isUpload = isOnlyPicture && hasCode(error, UPLOAD_ERROR)
    const code = isUpload ? UPLOAD_ERROR : 'ERR_GROUP_SAVE_FAILED'
    const fields = isUpload ? (['avatar'] as const) : saved.pendingFields
    const failures = fields.map((field) => ({ field, error: { code } as const }))
    const isRefused = hasCode(error, ...REFUSALS)
    // An error from `GONE` makes `update` invalidate the flow. For the other refusals it is called
    // without an error, so the profile is read again and the editor closes if the role is no
    // longer 'owner'.
    if (isRefused) update(hasCode(error, ...GONE) ? error : undefined)
    if (isShown && !isRefused) {
      const { draft, pendingFields } = saved
      change({ editor: { status: 'failed', draft, pendingFields, failures, requestId } })
    } else {
      const editor = isShown ? leaveEditor() : flow.data.editor
      change({ editor, notice: { requestId, failures } })
    }
  }

  async function uploadPicture(grant: string, signal: AbortSignal): Promise<string> {
    try {
      const ref = await avatars.upload(grant, signal)
      uploaded = { grant, ref }
      return ref
    } catch {
      throw new DesktopSessionError(UPLOAD_ERROR)
    }
  }

  /** Nobody waits for it: snapshots tell. */
  async function save(requestId: string, editor: OpenEditor): Promise<void> {
    const grant = pickedFile(editor)
    const known = grant === uploaded?.grant ? uploaded?.ref : undefined
    // A picture uploaded in an earlier attempt goes out by its reference: grant 'g1' in both the
    // draft and `uploaded` gives `known` and skips the upload. With no picture picked, `grant` is
    // undefined and nothing is uploaded.
    const isUpload = grant !== undefined && known === undefined
    // A save whose editor was left must not repaint an editor opened since.
    const show = (isFinal: boolean) => running === current && showSave(requestId, 'saving', isFinal)

    const running: Save<void> = saves.begin(changeOf(editor), {
      prepare: async (signal) => (isUpload ? uploadPicture(grant, signal) : known),
      async write(ref, turn, change) {
        // `data.save` calls this right before asking the store to write. Marking the save final is
        // what stops `cancel` from then on.
        function commit(): void {
          turn.commit()
          show(true)
        }
        owned()
        show(false)
        // `change` here is the parameter, not the function that publishes. Testing with `in`
        // matters, because `changeOf` gives a pending avatar the value undefined: with only
        // `avatar` left in `change`, the name is dropped and the picture is still written.
        const pendingFields = editor.pendingFields.filter((field) => field in change)
        await data.save(fieldsOf({ ...editor, pendingFields }, ref), { ...turn, commit })
      },
    })
    current = running
    underWay.add(running)
    showSave(requestId, isUpload ? 'uploading-avatar' : 'saving')

    try {
      await running.outcome
      if (running === current) change({ editor: leaveEditor() })
      update()
    } catch (error) {
      const isShown = running === current
      // A cancelled save whose editor is gone passes without a notice; any other failure is
      // reported even then.
      if (isShown || !hasCode(error, 'ERR_CANCELLED')) saveFailed(requestId, editor, isShown, error)
    }
    underWay.delete(running)
    change({ isSaving: underWay.size > 0 })
  }

  /** Unless the store was asked to write: then the editor stays. */
  function cancel(editor: OpenEditor): void {
    if (editor.status === 'saving' && editor.isFinal) return
    current?.cancel()
    change({ editor: leaveEditor() })
  }

  function performEdit(requestId: string, editor: OpenEditor, command: EditCommand) {
    const profile = owned()
    const { draft, pendingFields } = editor
    /** What is as the group has it is saved too, after something else that is on its way there. */
    function edited(field: GroupInfoField, next: GroupInfoDraft, isOther: boolean): void {
      // If the group is called 'A' and a save of 'B' is on its way, typing 'A' again must stay
      // pending, or 'B' would win.
      const isNew = isOther || field in saves.coming()
      change({ editor: editedBy(editor, next, field, isNew) })
    }
    switch (command.action) {
      case 'save-edit':
        if (!draft.name.trim()) return failure('ERR_GROUP_NAME_REQUIRED')
        if (pendingFields.length === 0) change({ editor: leaveEditor() })
        else void save(requestId, editor)
        return
      case 'set-name': {
        const { name } = command
        if (name.length > GROUP_NAME_MAX_LENGTH) return failure('ERR_GROUP_NAME_TOO_LONG')
        // Trimmed for the comparison as for the saving, so 'A ' against 'A' is no change, though
        // the draft keeps the space.
        edited('name', { ...draft, name }, name.trim() !== profile.name)
        return
      }
      case 'set-confirm-join': {
        const { value } = command
        const known = approvalOf(profile)
        if (draft.kind === 'privacy') return failure('ERR_FORBIDDEN')
        if (known === undefined) return failure('ERR_BUSY')
        edited('confirmJoin', { ...draft, confirmJoin: value }, value !== known)
        return
      }
      case 'set-avatar': {
        const avatar = avatars.resolve(command.avatar)
        if (!avatar) return failure('ERR_FILE_GRANT')
        const before = draft.avatar?.kind === 'local' && draft.avatar.grant
        // Picking the same file again keeps its grant and any finished upload; another picture
        // releases the old file and forgets its reference.
        if (before && !(avatar.kind === 'local' && avatar.grant === before)) releasePicture(editor)
        edited('avatar', { ...draft, avatar }, true)
        return
      }
      default:
        command satisfies never
    }
  }

  /** Waits only where it must: the page sends each key without waiting for the one before. */
  function perform(requestId: string, command: GroupInfoCommand) {
    handle.assertForm()
    const { editor, profile } = flow.data
    // Refreshing, leaving and cancelling an open editor are handled before the check for a running
    // write, so a save in progress does not turn them away.
    if (command.action === 'refresh') return refresh().then(() => undefined)
    if (command.action === 'leave-edit') {
      change({ editor: leaveEditor() })
      return
    }
    if (command.action === 'cancel-edit' && editor.status !== 'closed') {
      cancel(editor)
      return
    }
    if (isWriting(editor)) return failure('ERR_BUSY')
    if (profile.status !== 'ready') return failure('ERR_INVALID_STATE')
    if (command.action === 'set-muted') {
      return data.setMuted(command.value).then(() => {
        update()
        return undefined
      })
    }
    const isOpen = editor.status !== 'closed'
    if (command.action === 'begin-edit') {
      // Fields still on their way open as pending: while 'B' is being saved as the name, the draft
      // starts with 'B' and `pendingFields` holds `name`.
      const opened = editorOf(owned(), saves.coming())
      if (isOpen) return failure('ERR_INVALID_STATE')
      edit = {}
      change({ editor: opened })
      return
    }
    owned()
    if (!isOpen || command.action === 'cancel-edit') return failure('ERR_INVALID_STATE')
    return performEdit(requestId, editor, command)
  }

  const receipts = createReceipts({
    // The editor carries a request's id while it uploads, saves or has failed; the next edit or
    // closing drops it.
    keeps: (requestId) =>
      'requestId' in flow.data.editor && flow.data.editor.requestId === requestId,
    codeOf: (error) =>
      publicCode(error, (code) => REFUSALS.includes(code), 'ERR_GROUP_INFO_UPDATE'),
  })

  return {
    snapshot: flow.snapshot,
    avatars,
    busy: () => isWriting(flow.data.editor),

    assertCanPickAvatar() {
      owned()
      const { editor } = flow.data
      // The caller gets the token of this opening of the editor and can compare it later, which
      // tells a picture picked for an earlier editor from one for the current.
      if (editor.status !== 'closed' && !isWriting(editor)) return edit
      throw new DesktopSessionError('ERR_INVALID_STATE')
    },

    start() {
      // Subscribed before the first read, so that a change between reading and listening is not
      // missed.
      flow.onClose(data.subscribe(() => update()))
      try {
        change({ profile: { status: 'ready', value: data.profile() } })
      } catch {
        // It is loading, and the refresh tells how that ends.
      }
      void refresh()
    },

    execute: (requestId, command) =>
      receipts(requestId, command, () => perform(requestId, command)),
    close: flow.close,
  }
}

import { type ErrorCode, hasCode } from '@quorl/app-core/lib'
import {
  GROUP_NAME_MAX_LENGTH,
  type GroupInfoCommand,
  type GroupInfoEditor,
  type GroupInfoProfile,
  type GroupInfoScope,
  type GroupInfoSnapshot,
} from '../../../../bridge/groups/index.ts'
import type { AvatarFlow } from '../../../account/avatars/index.ts'
import type { GroupInfoData } from '../../../account/groups/index.ts'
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
  draftOf,
  editedBy,
  fieldsOf,
  type OpenEditor,
  pickedFile,
} from './group-draft.ts'

export interface GroupInfoResources {
  readonly data: Pick<GroupInfoData, 'profile' | 'refresh' | 'save' | 'setMuted' | 'subscribe'>
  readonly avatars: AvatarFlow
}

type EditCommand = Exclude<
  GroupInfoCommand,
  { action: 'refresh' | 'set-muted' | 'begin-edit' | 'cancel-edit' }
>

const CLOSED: GroupInfoEditor = { status: 'closed' }
const LOAD_ERROR = 'ERR_GROUP_INFO_LOAD'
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

/** A group's panel, and the editor in which its owner changes the group. */
export function createGroupInfoFlow(
  { session, conversationId }: GroupInfoScope,
  { data, avatars }: GroupInfoResources,
  handle: FormHandle,
): FormFlow<GroupInfoCommand> {
  const flow = createFlowState<GroupInfoSnapshot>(
    session,
    { profile: { status: 'loading' }, editor: CLOSED },
    handle.emit,
  )
  /** Another one whenever the editor opens or closes: what works for it compares. */
  let edit = {}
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
    return CLOSED
  }

  /** The editor, as it fits what is known of the group now. */
  function editorFor(profile: GroupInfoProfile): GroupInfoEditor {
    const { editor } = flow.data
    if (editor.status === 'closed') return editor
    const { draft, pendingFields } = editor
    const confirmJoin = approvalOf(profile)
    const wasKnown = draft.kind === 'group' && draft.confirmJoin !== undefined
    if (profile.role !== 'owner' || (wasKnown && confirmJoin === undefined)) return leaveEditor()
    if (draft.kind === 'privacy' || pendingFields.includes('confirmJoin')) return editor
    return { ...editor, draft: { ...draft, confirmJoin } }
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

  function showSave(
    requestId: string,
    status: 'uploading-avatar' | 'saving' | 'failed',
    failures: OpenEditor['failures'] = [],
  ): void {
    const { editor } = flow.data
    if (editor.status === 'closed') return
    const { draft, pendingFields } = editor
    change({ editor: { status, draft, pendingFields, failures, requestId } })
  }

  function saveFailed(requestId: string, error: unknown): void {
    const { editor } = flow.data
    if (editor.status === 'closed') return
    if (hasCode(error, ...REFUSALS)) {
      update(hasCode(error, ...GONE) ? error : undefined)
      change({ editor: leaveEditor() })
    } else if (editor.status === 'uploading-avatar') {
      const code = 'ERR_GROUP_AVATAR_UPLOAD'
      showSave(requestId, 'failed', [{ field: 'avatar', error: { code } }])
    } else {
      const code = 'ERR_GROUP_SAVE_FAILED'
      const failures = editor.pendingFields.map((field) => ({ field, error: { code } as const }))
      showSave(requestId, 'failed', failures)
    }
  }

  /** Nobody waits for it: snapshots tell. Once the store is asked, it goes on without the page. */
  async function save(requestId: string, editor: OpenEditor): Promise<void> {
    const current = edit
    const isCurrent = () => current === edit && !flow.isClosed
    try {
      const grant = pickedFile(editor)
      if (grant !== undefined && grant !== uploaded?.grant) {
        showSave(requestId, 'uploading-avatar')
        const ref = await avatars.upload(grant)
        if (!isCurrent()) return
        uploaded = { grant, ref }
      }
      owned()
      showSave(requestId, 'saving')
      await data.save(fieldsOf(editor, uploaded?.ref))
      if (!isCurrent()) return
      change({ editor: leaveEditor() })
      update()
    } catch (error) {
      if (isCurrent()) saveFailed(requestId, error)
    }
  }

  function performEdit(requestId: string, editor: OpenEditor, command: EditCommand) {
    const profile = owned()
    const { draft, pendingFields } = editor
    switch (command.action) {
      case 'save-edit':
        if (!draft.name.trim()) return failure('ERR_GROUP_NAME_REQUIRED')
        if (pendingFields.length === 0) change({ editor: leaveEditor() })
        else void save(requestId, editor)
        return
      case 'set-name': {
        const { name } = command
        if (name.length > GROUP_NAME_MAX_LENGTH) return failure('ERR_GROUP_NAME_TOO_LONG')
        const isNew = name.trim() !== profile.name
        change({ editor: editedBy(editor, { ...draft, name }, 'name', isNew) })
        return
      }
      case 'set-confirm-join': {
        const { value } = command
        const known = approvalOf(profile)
        if (draft.kind === 'privacy') return failure('ERR_FORBIDDEN')
        if (known === undefined) return failure('ERR_BUSY')
        const next = { ...draft, confirmJoin: value }
        change({ editor: editedBy(editor, next, 'confirmJoin', value !== known) })
        return
      }
      case 'set-avatar': {
        const avatar = avatars.resolve(command.avatar)
        if (!avatar) return failure('ERR_FILE_GRANT')
        const before = draft.avatar?.kind === 'local' && draft.avatar.grant
        if (before && !(avatar.kind === 'local' && avatar.grant === before)) releasePicture(editor)
        change({ editor: editedBy(editor, { ...draft, avatar }, 'avatar', true) })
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
    if (command.action === 'refresh') return refresh().then(() => undefined)
    if (command.action === 'cancel-edit' && editor.status !== 'closed') {
      change({ editor: leaveEditor() })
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
      const draft = draftOf(owned())
      if (isOpen) return failure('ERR_INVALID_STATE')
      edit = {}
      change({ editor: { status: 'editing', draft, pendingFields: [], failures: [] } })
      return
    }
    owned()
    if (!isOpen || command.action === 'cancel-edit') return failure('ERR_INVALID_STATE')
    return performEdit(requestId, editor, command)
  }

  const receipts = createReceipts({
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
      if (editor.status !== 'closed' && !isWriting(editor)) return edit
      throw new DesktopSessionError('ERR_INVALID_STATE')
    },

    start() {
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

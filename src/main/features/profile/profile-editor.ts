import { limitIdentityFieldEdit } from '@quorl/app-core/lib'
import type { AvatarChoice, AvatarSelection } from '../../../bridge/index.ts'
import type {
  MyProfileSnapshot,
  MyProfileView,
  ProfileEditorState,
} from '../../../bridge/profile/index.ts'
import { type AvatarFlow, builtinAvatarRef } from '../../account/avatars/index.ts'
import type { DesktopMyProfile } from '../../account/data/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { isOwnCode, publicCode } from '../../ipc/index.ts'

const MY_NICKNAME_MAX_UNITS = 20
const MY_USERNAME_MAX_LENGTH = 20
const MY_USERNAME_MIN_LENGTH = 5

type UsernameIssue = Extract<ProfileEditorState, { status: 'username' }>['issue']

type Edit =
  | { readonly status: 'nickname'; readonly value: string }
  | { readonly status: 'username'; readonly value: string; readonly issue: UsernameIssue }
  | { readonly status: 'avatar'; readonly selection: AvatarSelection | null }

type Field = Edit['status']

export interface ProfileEditorPorts {
  readonly writes: Pick<DesktopMyProfile, 'setAvatar' | 'setNickname' | 'setUsername'>
  readonly avatars: Pick<AvatarFlow, 'release' | 'resolve' | 'upload'>
  /** Another state is to be shown, with what has been saved. */
  changed(notice?: NonNullable<MyProfileSnapshot['notice']>): void
}

/** An empty name is none, which takes the old one back. */
function usernameFormatIssue(value: string): 'characters' | 'too-short' | null {
  const name = value.trim()
  if (!/^[A-Za-z0-9]*$/.test(name)) return 'characters'
  return name !== '' && name.length < MY_USERNAME_MIN_LENGTH ? 'too-short' : null
}

/** Changes one thing of the own profile at a time. */
export function createProfileEditor(ports: ProfileEditorPorts) {
  const { writes, avatars, changed } = ports
  let edit: Edit | undefined
  let phase: 'editing' | 'saving' | 'failed' = 'editing'
  /** Raised whenever the editor opens or closes: what works for it compares. */
  let epoch = 0
  /** A file that the store has already, though the profile could not be saved. */
  let uploaded: { readonly grant: string; readonly ref: string } | undefined

  function change(next: Edit, nextPhase: typeof phase = 'editing'): void {
    edit = next
    phase = nextPhase
    changed()
  }

  function editing(): Edit {
    if (!edit) throw new DesktopSessionError('ERR_INVALID_STATE')
    if (phase === 'saving') throw new DesktopSessionError('ERR_BUSY')
    return edit
  }

  function editingField<F extends Field>(field: F): Extract<Edit, { status: F }> {
    const current = editing()
    if (current.status === field) return current as Extract<Edit, { status: F }>
    throw new DesktopSessionError('ERR_INVALID_STATE')
  }

  function forgetFile(): void {
    const selection = edit?.status === 'avatar' ? edit.selection : null
    if (selection?.kind === 'local') avatars.release(selection.grant)
    uploaded = undefined
  }

  function close(): void {
    forgetFile()
    epoch++
    edit = undefined
    phase = 'editing'
  }

  async function refOf(selection: AvatarSelection): Promise<string> {
    if (selection.kind === 'builtin') return builtinAvatarRef(selection.id)
    const { grant } = selection
    if (uploaded?.grant !== grant) uploaded = { grant, ref: await avatars.upload(grant) }
    return uploaded.ref
  }

  /** Answers why a username can't be had. */
  async function save(current: Edit): Promise<UsernameIssue> {
    if (current.status === 'nickname') {
      await writes.setNickname(current.value.trim())
    } else if (current.status === 'username') {
      const outcome = await writes.setUsername(current.value.trim())
      if (!outcome.ok) return outcome.reason === 'network' ? 'network' : 'taken'
    } else if (current.selection) {
      await writes.setAvatar(await refOf(current.selection))
    }
    return null
  }

  async function finish(current: Edit, requestId: string): Promise<void> {
    const started = epoch
    try {
      const issue = await save(current)
      if (!issue) {
        if (epoch === started) close()
        changed({ kind: `${current.status}-saved`, requestId })
      } else if (epoch === started && current.status === 'username') change({ ...current, issue })
    } catch (error) {
      if (epoch !== started) return
      const code = publicCode(error, isOwnCode, 'ERR_PROFILE_SAVE_FAILED')
      console.warn('[desktop-settings] editor_save_failed', { field: current.status, code })
      if (current.status === 'username') change({ ...current, issue: 'network' })
      else change(current, 'failed')
    }
  }

  function assertComplete(current: Edit): void {
    const isComplete =
      current.status === 'username'
        ? usernameFormatIssue(current.value) === null
        : current.status === 'nickname' || current.selection !== null
    if (!isComplete) throw new DesktopSessionError('ERR_INVALID_STATE')
  }

  return {
    view(): ProfileEditorState {
      if (!edit) return { status: 'closed' }
      if (phase !== 'failed') return { ...edit, phase }
      if (edit.status === 'username') return { ...edit, phase: 'editing' }
      return { ...edit, phase, error: { code: 'ERR_PROFILE_SAVE_FAILED' } }
    },

    /** Gives another value for each time that a picture can be chosen. */
    assertCanPickAvatar(): number {
      editingField('avatar')
      return epoch
    },

    begin(field: Field, { nickname = '', username = '' }: MyProfileView): void {
      if (edit) throw new DesktopSessionError('ERR_INVALID_STATE')
      epoch++
      if (field === 'nickname') change({ status: field, value: nickname })
      else if (field === 'username') change({ status: field, value: username, issue: null })
      else change({ status: field, selection: null })
    },

    setNickname(text: string): void {
      const { value } = editingField('nickname')
      change({
        status: 'nickname',
        value: limitIdentityFieldEdit(value, text, MY_NICKNAME_MAX_UNITS),
      })
    },

    setUsername(text: string): void {
      editingField('username')
      const value = text.slice(0, MY_USERNAME_MAX_LENGTH)
      change({ status: 'username', value, issue: usernameFormatIssue(value) })
    },

    select(choice: AvatarChoice): void {
      const { selection } = editingField('avatar')
      const next = avatars.resolve(choice)
      if (!next || next.kind === 'default') throw new DesktopSessionError('ERR_FILE_GRANT')
      const isSame =
        selection?.kind === 'local' && next.kind === 'local' && next.grant === selection.grant
      if (!isSame) forgetFile()
      change({ status: 'avatar', selection: next })
    },

    /** With the form: nobody is told any more how a save ends. */
    close,

    /** Also while it saves. That ends the upload of a picture, and nothing that the store has. */
    cancel(): void {
      if (!edit) throw new DesktopSessionError('ERR_INVALID_STATE')
      close()
      changed()
    },

    /** Nobody waits for the end of it: the editor is gone then, or shows why not. */
    submit(requestId: string): void {
      const current = editing()
      assertComplete(current)
      change(current, 'saving')
      void finish(current, requestId)
    },
  }
}

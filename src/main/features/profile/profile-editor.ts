import { limitIdentityFieldEdit } from '@quorl/app-core/lib'
import type { AvatarChoice, AvatarSelection, ErrorCode } from '../../../bridge/index.ts'
import type {
  MyProfileSnapshot,
  MyProfileView,
  ProfileEditorState,
} from '../../../bridge/profile/index.ts'
import { type AvatarFlow, builtinAvatarRef } from '../../account/avatars/index.ts'
import type { DesktopMyProfile } from '../../account/data/index.ts'
import type { Save, Saves } from '../../account/owner/index.ts'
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
type Notice = NonNullable<MyProfileSnapshot['notice']>

/** What is saved. A picture is shown once it is there. */
export type ProfileChange = { readonly [Name in 'nickname' | 'username']: string } & {
  readonly avatar: undefined
}

export interface ProfileEditorPorts {
  readonly writes: Pick<DesktopMyProfile, 'setAvatar' | 'setNickname' | 'setUsername'>
  readonly avatars: Pick<AvatarFlow, 'release' | 'resolve' | 'upload'>
  savesOf(field: Field): Saves<ProfileChange>
  /** Another state is to be shown, with what has been saved. */
  changed(notice?: Notice): void
}

/** An empty name is none, which takes the old one back. */
function usernameFormatIssue(value: string): 'characters' | 'too-short' | null {
  const name = value.trim()
  if (!/^[A-Za-z0-9]*$/.test(name)) return 'characters'
  return name !== '' && name.length < MY_USERNAME_MIN_LENGTH ? 'too-short' : null
}

/** Changes one thing of the own profile at a time. What is saved goes on when the editor is left. */
export function createProfileEditor(ports: ProfileEditorPorts) {
  const { writes, avatars, savesOf, changed } = ports
  const saves = new Set<Save<UsernameIssue>>()
  let edit: Edit | undefined
  let phase: 'editing' | 'saving' | 'failed' = 'editing'
  /** What the editor waits for, and whether the store was asked to write it. */
  let current: Save<UsernameIssue> | undefined
  let isFinal = false
  /** Another one whenever the editor opens or closes: what works for it compares. */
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
    const open = editing()
    if (open.status === field) return open as Extract<Edit, { status: F }>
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
    current = undefined
    phase = 'editing'
  }

  async function refOf(selection: AvatarSelection, signal: AbortSignal): Promise<string> {
    if (selection.kind === 'builtin') return builtinAvatarRef(selection.id)
    const { grant } = selection
    if (uploaded?.grant === grant) return uploaded.ref
    const ref = await avatars.upload(grant, signal)
    uploaded = { grant, ref }
    return ref
  }

  /** Its outcome says why a username can't be had. */
  function save(saved: Edit, committed: () => void): Save<UsernameIssue> {
    const { status } = saved
    const value = saved.status === 'avatar' ? undefined : saved.value.trim()
    return savesOf(status).begin(
      { [status]: value },
      {
        prepare: async (signal) =>
          saved.status === 'avatar' && saved.selection
            ? refOf(saved.selection, signal)
            : (value ?? ''),
        async write(ready, turn) {
          function commit(): void {
            turn.commit()
            committed()
          }
          if (status === 'username') {
            const outcome = await writes.setUsername(ready, { ...turn, commit })
            if (outcome.ok) return null
            return outcome.reason === 'network' ? 'network' : 'taken'
          }
          if (status === 'avatar') await writes.setAvatar(ready, { ...turn, commit })
          else {
            commit()
            await writes.setNickname(ready)
          }
          return null
        },
      },
    )
  }

  /** The editor says why it could not save, or else a notice does. */
  async function finish(saved: Edit, requestId: string, running: Save<UsernameIssue>) {
    const { status } = saved
    let issue: UsernameIssue = 'network'
    let code: ErrorCode | undefined
    try {
      issue = await running.outcome
    } catch (error) {
      code = publicCode(error, isOwnCode, 'ERR_PROFILE_SAVE_FAILED')
    }
    saves.delete(running)
    const isShown = running === current
    if (code === 'ERR_CANCELLED' && !isShown) return changed()
    if (code) console.warn('[desktop-settings] editor_save_failed', { field: status, code })
    if (!issue) {
      if (isShown) close()
      changed({ kind: `${status}-saved`, requestId })
    } else if (!isShown) {
      changed({ kind: issue === 'taken' ? 'username-taken' : `${status}-failed`, requestId })
    } else if (status === 'username') change({ ...saved, issue })
    else change(saved, 'failed')
  }

  function assertComplete(complete: Edit): void {
    const isComplete =
      complete.status === 'username'
        ? usernameFormatIssue(complete.value) === null
        : complete.status === 'nickname' || complete.selection !== null
    if (!isComplete) throw new DesktopSessionError('ERR_INVALID_STATE')
  }

  return {
    isSaving: () => saves.size > 0,

    view(): ProfileEditorState {
      if (!edit) return { status: 'closed' }
      if (phase === 'saving') return { ...edit, phase, isFinal }
      if (phase === 'editing' || edit.status === 'username') return { ...edit, phase: 'editing' }
      return { ...edit, phase, error: { code: 'ERR_PROFILE_SAVE_FAILED' } }
    },

    /** Gives another value for each time that a picture can be chosen. */
    assertCanPickAvatar(): number {
      editingField('avatar')
      return epoch
    },

    /** Shows what is still being saved, so that saving it again takes nothing back. */
    begin(field: Field, profile: MyProfileView): void {
      if (edit) throw new DesktopSessionError('ERR_INVALID_STATE')
      const { nickname = '', username = '' } = { ...profile, ...savesOf(field).coming() }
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

    /** The editor goes, and what it saves goes on. */
    leave(): void {
      if (!edit) return
      close()
      changed()
    },

    /** Ends what it saves, too, unless the store was asked to write: then the editor stays. */
    cancel(): void {
      if (!edit) throw new DesktopSessionError('ERR_INVALID_STATE')
      if (phase === 'saving' && isFinal) return
      current?.cancel()
      close()
      changed()
    },

    /** Nobody waits for the end of it: the editor is gone then, or shows why not. */
    submit(requestId: string): void {
      const saved = editing()
      assertComplete(saved)
      isFinal = false
      const running = save(saved, () => {
        if (running !== current) return
        isFinal = true
        changed()
      })
      current = running
      saves.add(running)
      change(saved, 'saving')
      void finish(saved, requestId, running)
    },
  }
}

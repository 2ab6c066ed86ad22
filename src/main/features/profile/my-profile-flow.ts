/*
 * Runs the profile form of one window: it turns commands into steps of the editor and the card
 * share, and publishes one snapshot that combines both with the profile. Editor and cards keep
 * their own state and report through a shared function, which copies their views into the flow.
 * Call start before anything else, since commands that need the profile are refused until a first
 * read has succeeded. Results of saving and sharing come later, as notices that carry the id of
 * their request.
 */
import type { TargetPage, TargetQuery } from '../../../bridge/chat/index.ts'
import type { BridgeResult, DesktopSession } from '../../../bridge/index.ts'
import type {
  MyProfileCommand,
  MyProfileSnapshot,
  MyProfileView,
} from '../../../bridge/profile/index.ts'
import type { AvatarFlow } from '../../account/avatars/index.ts'
import type { DesktopMyProfile } from '../../account/data/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import {
  createFlowState,
  createReceipts,
  type FormFlow,
  type FormHandle,
  failure,
  isOwnCode,
  publicCode,
} from '../../ipc/index.ts'
import type { CardShare, CardSharePorts } from '../cards/index.ts'
import { createProfileEditor, type ProfileEditorPorts } from './profile-editor.ts'

export interface MyProfileFlowOptions extends Pick<ProfileEditorPorts, 'savesOf'> {
  readonly session: DesktopSession
  readonly handle: FormHandle
  readonly profile: Pick<
    DesktopMyProfile,
    'read' | 'refresh' | 'setAvatar' | 'setNickname' | 'setUsername' | 'subscribe'
  >
  readonly avatars: AvatarFlow
  /**
   * The flow passes its own callbacks in, so the share can report progress and its end without
   * knowing the flow.
   */
  openCards(events: Pick<CardSharePorts, 'changed' | 'finished'>): CardShare<MyProfileView>
  copyText(text: string): Promise<void>
  saveQr(profile: MyProfileView): Promise<{ readonly kind: 'cancelled' | 'saved' }>
}

export interface MyProfileFlow extends FormFlow<MyProfileCommand> {
  targets(query: TargetQuery): Promise<BridgeResult<TargetPage>>
  saveCardQr(): Promise<BridgeResult<{ readonly kind: 'cancelled' | 'saved' }>>
}

/** The own profile in a window's settings: shown, changed, and given to others as a card. */
export function createMyProfileFlow(options: MyProfileFlowOptions): MyProfileFlow {
  const { session, handle, profile, avatars, savesOf, openCards, copyText, saveQr } = options
  // The flow starts as loading with everything closed. Nothing is read until start is called.
  const flow = createFlowState<MyProfileSnapshot>(
    session,
    {
      profile: { status: 'loading' },
      editor: { status: 'closed' },
      share: { status: 'closed' },
      isSaving: false,
    },
    handle.emit,
  )
  const editor = createProfileEditor({ writes: profile, avatars, savesOf, changed })
  const cards = openCards({
    changed,
    // A failed share passes undefined, for which the default parameter puts the last notice back.
    // The page then sees the new share state but no message of success.
    finished: (requestId, failed) =>
      changed(failed ? undefined : { kind: 'card-shared', requestId }),
  })
  let isSavingQr = false

  /** The last notice stays: the page tells a new one by its request. */
  function changed(notice = flow.data.notice): void {
    // What has been saved stands there before the editor is gone. Others hear of it a moment later.
    if (notice !== flow.data.notice) update()
    // Also true for saves whose editor was left, unlike the check in busy, which looks at the open
    // editor alone.
    const isSaving = editor.isSaving()
    flow.publish({ ...flow.data, editor: editor.view(), share: cards.view(), isSaving, notice })
  }

  // Keeps the last good value beside the error. A second failure in a row finds no ready value and
  // carries on the one that the first had kept.
  function fail(): void {
    const shown = flow.data.profile
    const previous = shown.status === 'ready' ? shown.value : shown.previous
    console.warn('[desktop-settings] profile_read_failed', { code: 'ERR_PROFILE_LOAD' })
    const error = { code: 'ERR_PROFILE_LOAD' } as const
    flow.publish({
      ...flow.data,
      profile: { status: 'failed', error, ...(previous && { previous }) },
    })
  }

  function read(): void {
    try {
      flow.publish({ ...flow.data, profile: { status: 'ready', value: profile.read() } })
    } catch {
      fail()
    }
  }

  /** An account that is being left has no profile any more, which the server tells the page. */
  function update(): void {
    // Runs from the profile's subscription as well, where an error would have no command to
    // answer. So a form that has ended is passed over quietly.
    try {
      handle.assertForm()
    } catch {
      return
    }
    read()
  }

  async function refresh(): Promise<void> {
    try {
      await profile.refresh()
    } catch {
      // The form is checked before the failure is shown: if it ended during the wait, this throws
      // and nothing is published for it.
      handle.assertForm()
      fail()
      return
    }
    handle.assertForm()
    read()
  }

  // A save that goes on after its editor was left doesn't count, so the user can begin another
  // edit meanwhile.
  function busy(): boolean {
    const state = editor.view()
    const isSaving = state.status !== 'closed' && state.phase === 'saving'
    return isSaving || isSavingQr
  }

  function requireProfile(): MyProfileView {
    const shown = flow.data.profile
    if (shown.status === 'ready') return shown.value
    throw new DesktopSessionError('ERR_INVALID_STATE')
  }

  function assertClosed(...parts: readonly { readonly status: string }[]): void {
    const isClosed = parts.every(({ status }) => status === 'closed')
    if (!isClosed) throw new DesktopSessionError('ERR_INVALID_STATE')
  }

  async function perform(requestId: string, command: MyProfileCommand): Promise<undefined> {
    handle.assertForm()
    // Cancelling and leaving come before the busy check, because they are what the user needs
    // while a save is running.
    if (command.action === 'cancel-editor') {
      editor.cancel()
      return
    }
    if (command.action === 'leave-editor') {
      editor.leave()
      return
    }
    if (busy()) throw new DesktopSessionError('ERR_BUSY')
    // Comes before the profile is required: after a failed load, this is the command that can
    // bring it back.
    if (command.action === 'refresh') {
      await refresh()
      return
    }
    const shown = requireProfile()
    switch (command.action) {
      case 'begin-edit':
        // Only the card share is checked here, since the editor itself refuses to begin while it
        // is open.
        assertClosed(cards.view())
        editor.begin(command.field, shown)
        break
      case 'set-nickname':
        editor.setNickname(command.value)
        break
      case 'set-username':
        editor.setUsername(command.value)
        break
      case 'set-avatar':
        editor.select(command.avatar)
        break
      case 'submit-editor':
        // Returns once the save has begun. The command therefore succeeds even if the save later
        // fails, which the editor or a notice tells.
        editor.submit(requestId)
        break
      case 'copy': {
        const { field } = command
        const text = shown[field]
        // A field that is missing or empty can't be copied, and the clipboard keeps what it had.
        if (!text) throw new DesktopSessionError('ERR_INVALID_STATE')
        await copyText(text)
        // Reached only when the copying succeeded. The new notice also makes the profile be read
        // again before it is published.
        changed({ kind: `${field}-copied`, requestId })
        break
      }
      case 'begin-share-card':
        assertClosed(editor.view(), cards.view())
        cards.begin(shown)
        // The editor reports its own changes, but after a call to the cards the flow publishes
        // their new view itself.
        changed()
        break
      case 'submit-share-card':
        cards.send(requestId, command.targetIds)
        changed()
        break
      case 'retry-share-card':
        cards.retry(requestId, command.batchId)
        changed()
        break
      case 'close-share-card':
        if (cards.view().status === 'closed') throw new DesktopSessionError('ERR_INVALID_STATE')
        cards.close()
        changed()
        break
      default:
        // Compiles only while each action has a case above or an early return, so a new command
        // can't be forgotten here.
        command satisfies never
    }
  }

  const receipts = createReceipts({
    codeOf(error) {
      const code = publicCode(error, isOwnCode, 'ERR_PROFILE_COMMAND')
      console.warn('[desktop-settings] command_failed', { code })
      return code
    },
  })

  return {
    avatars,
    busy,
    assertCanPickAvatar: editor.assertCanPickAvatar,
    snapshot: flow.snapshot,

    start() {
      // Subscribed before the first read. What is handed to onClose ends with the form: the
      // subscription, the card share and the editor, which is left rather than cancelled so that a
      // running save goes on.
      flow.onClose(profile.subscribe(update))
      flow.onClose(cards.close)
      flow.onClose(editor.leave)
      read()
    },

    execute: (requestId, command) =>
      receipts(requestId, command, () => perform(requestId, command)),

    async targets(query) {
      return { ok: true, value: await cards.targets(query) }
    },

    async saveCardQr() {
      // Open parts are answered with a busy result, but a profile that isn't ready throws, as it
      // does for commands.
      const isOpen = [editor.view(), cards.view()].some(({ status }) => status !== 'closed')
      if (isOpen || busy()) return failure('ERR_BUSY')
      const shown = requireProfile()
      // Set with no wait since the check above, so a second request can't slip in between. Until
      // it is cleared, busy also holds back most commands.
      isSavingQr = true
      try {
        return { ok: true, value: await saveQr(shown) }
      } catch {
        console.warn('[desktop-settings] qr_save_failed', { code: 'ERR_PROFILE_QR_SAVE' })
        return failure('ERR_PROFILE_QR_SAVE')
      } finally {
        // Cleared after success, cancelling and failure alike, or the form would stay busy.
        isSavingQr = false
      }
    },

    close: flow.close,
  }
}

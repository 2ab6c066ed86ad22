import type { CardShareView, DesktopSession, ErrorCode, LoadState } from '../../bridge/index.ts'
import type {
  MyProfileCommand,
  MyProfileData,
  MyProfileHandle,
  MyProfileView,
  ProfileEditorState,
  ProfilesClient,
} from '../../bridge/profile/index.ts'
import type { ToastRequest } from '../product-ui/index.ts'
import { createStore, observeProductQuery } from '../state/index.ts'
import type { SettingsText } from './settings-text.ts'

export type SettingsSection = 'profile' | 'card' | 'accounts'

export interface SettingsView {
  readonly section: SettingsSection
  readonly profile: LoadState<MyProfileView>
  readonly editor: ProfileEditorState
  readonly share: CardShareView
  readonly cardBusy: boolean
  readonly toast?: ToastRequest
}

interface SettingsOptions {
  api: ProfilesClient
  session: DesktopSession
  labels: SettingsText
  /** The session is over, and the settings with it. */
  onClose: () => void
}

const NOTICES = {
  'did-copied': 'copied',
  'nickname-saved': 'nicknameSaved',
  'username-saved': 'usernameSaved',
  'avatar-saved': 'avatarSaved',
  'card-shared': 'shared',
} satisfies { [K in NonNullable<MyProfileData['notice']>['kind']]?: keyof SettingsText }

/** Commands whose success a notice tells, in one of the next snapshots. */
const NOTIFIED: readonly MyProfileCommand['action'][] = [
  'copy',
  'submit-editor',
  'submit-share-card',
  'retry-share-card',
]

export type Settings = ReturnType<typeof createSettings>

/** What the settings know and do. The own profile is the main process's, editor and all. */
export function createSettings({ api, session, labels, onClose }: SettingsOptions) {
  const view = createStore<SettingsView>({
    section: 'profile',
    profile: { status: 'loading' },
    editor: { status: 'closed' },
    share: { status: 'closed' },
    cardBusy: false,
  })
  let closed = false
  /** The one that commands go to. What was meant for an earlier one has lost its purpose. */
  let handle: MyProfileHandle | undefined
  let leave = () => {}
  let lastCommand: Promise<unknown> = Promise.resolve()
  /** Every later snapshot repeats the last notice, so only an awaited one is news. */
  let awaitedNotice: string | undefined

  const notify = (message: string, id: string = crypto.randomUUID()) =>
    view.update({ toast: { id, message } })

  function closeHandle(): void {
    leave()
    handle?.close()
    handle = undefined
  }

  function fail(code: ErrorCode): void {
    closeHandle()
    if (code === 'ERR_STALE_SESSION' || code === 'ERR_UNAUTHENTICATED') {
      onClose()
      return
    }
    console.warn('[desktop-settings] profile_load_failed', { code })
    view.update({ profile: { status: 'failed', error: { code } } })
  }

  function show({ profile, editor, share, notice }: MyProfileData): void {
    view.update({ profile, editor, share })
    if (!notice || notice.requestId !== awaitedNotice) return
    awaitedNotice = undefined
    if (notice.kind !== 'username-copied') notify(labels[NOTICES[notice.kind]], notice.requestId)
  }

  async function open(): Promise<void> {
    if (!api.capability.available) {
      view.update({ profile: { status: 'failed', error: { code: api.capability.code } } })
      return
    }
    view.update({ profile: { status: 'loading' } })
    const opened = await api.mine({ session })
    if (closed) {
      if (opened.ok) opened.value.close()
      return
    }
    if (!opened.ok) {
      fail(opened.error.code)
      return
    }
    handle = opened.value
    leave = observeProductQuery(handle, {
      snapshot: ({ data }) => show(data),
      invalidated: onClose,
      error: ({ code }) => fail(code),
    }).close
  }

  async function send(to: MyProfileHandle | undefined, command: MyProfileCommand) {
    if (!to || to !== handle) return false
    const { action } = command
    const requestId = crypto.randomUUID()
    if (NOTIFIED.includes(action)) awaitedNotice = requestId
    const answer = await to.execute({ requestId, command })
    if (to !== handle) return false
    if (answer.ok) return true
    console.warn('[desktop-settings] command_failed', { action, code: answer.error.code })
    if (awaitedNotice === requestId) awaitedNotice = undefined
    // An editor says itself that it could not save.
    if (action !== 'submit-editor') notify(labels.failed, requestId)
    return false
  }

  /** Tells whether it was accepted. Each waits for the one before it. */
  function execute(command: MyProfileCommand): Promise<boolean> {
    const to = handle
    const sent = lastCommand.then(() => send(to, command))
    lastCommand = sent
    return sent
  }

  const cancelEdit = () => execute({ action: 'cancel-editor' })

  void open()

  return {
    view,

    async choose(section: SettingsSection): Promise<void> {
      const isEditing = view.get().editor.status !== 'closed'
      if (isEditing && !(await cancelEdit())) return
      view.update({ section })
    },

    async retry(): Promise<void> {
      if (handle) await execute({ action: 'refresh' })
      else await open()
    },

    edit: (field: 'nickname' | 'username') => execute({ action: 'begin-edit', field }),

    /** Gives the text as it was accepted, which may be shorter, or nothing if it was not. */
    async draft(field: 'nickname' | 'username', value: string): Promise<string | undefined> {
      const to = handle
      const isAccepted = await execute({ action: `set-${field}`, value })
      const answer = isAccepted ? await to?.getSnapshot() : undefined
      if (!answer?.ok || to !== handle) return undefined
      const { editor } = answer.value.data
      return editor.status === field ? editor.value : undefined
    },

    submitEdit: () => execute({ action: 'submit-editor' }),
    cancelEdit,
    copyDid: () => execute({ action: 'copy', field: 'did' }),

    async saveCardQr(): Promise<void> {
      const from = handle
      const { cardBusy, share } = view.get()
      if (!from || cardBusy || share.status !== 'closed') return
      view.update({ cardBusy: true })
      const answer = await from.saveCardQr()
      view.update({ cardBusy: false })
      if (from !== handle) return
      if (!answer.ok) {
        const { code } = answer.error
        console.warn('[desktop-settings] card_action_failed', { action: 'save', code })
        notify(labels.saveFailed)
      } else if (answer.value.kind === 'saved') notify(labels.qrSaved)
    },

    onUnavailable: () => notify(labels.unavailable),

    dismissToast(id: ToastRequest['id']): void {
      if (view.get().toast?.id === id) view.update({ toast: undefined })
    },

    close(): void {
      closed = true
      closeHandle()
    },
  }
}

import type { CardShareView, DesktopSession, LoadState } from '../../bridge/index.ts'
import type {
  MyProfileCommand,
  MyProfileData,
  MyProfileView,
  ProfileEditorState,
  ProfilesClient,
} from '../../bridge/profile/index.ts'
import { createToasts } from '../product-ui/index.ts'
import { createStore, isSessionOver, openFlow } from '../state/index.ts'
import type { SettingsText } from './settings-text.ts'

export type SettingsSection = 'profile' | 'card' | 'accounts'

export interface SettingsView {
  readonly section: SettingsSection
  readonly profile: LoadState<MyProfileView>
  readonly editor: ProfileEditorState
  readonly share: CardShareView
  readonly cardBusy: boolean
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
  const toasts = createToasts()
  /** Every later snapshot repeats the last notice, so only an awaited one is news. */
  let awaitedNotice: string | undefined

  const flow = openFlow({
    open: () => api.mine({ session }),
    session,
    receive({ profile, editor, share, notice }) {
      view.update({ profile, editor, share })
      if (!notice || notice.requestId !== awaitedNotice) return
      awaitedNotice = undefined
      const { kind, requestId } = notice
      if (kind !== 'username-copied') toasts.show(labels[NOTICES[kind]], requestId)
    },
    refused(code, { action }, requestId) {
      console.warn('[desktop-settings] command_failed', { action, code })
      if (awaitedNotice === requestId) awaitedNotice = undefined
      // An editor says itself that it could not save.
      if (action !== 'submit-editor') toasts.show(labels.failed, requestId)
    },
    ended(code) {
      if (!code || isSessionOver(code)) {
        onClose()
        return
      }
      if (code !== 'ERR_CAPABILITY_UNAVAILABLE') {
        console.warn('[desktop-settings] profile_load_failed', { code })
      }
      view.update({ profile: { status: 'failed', error: { code } } })
    },
  })

  /** Tells whether it was accepted. Each waits for the one before it. */
  async function execute(command: MyProfileCommand): Promise<boolean> {
    const receipt = await flow.inTurn(() => {
      const requestId = crypto.randomUUID()
      if (NOTIFIED.includes(command.action)) awaitedNotice = requestId
      return flow.send(command, requestId)
    })
    return receipt !== undefined
  }

  const cancelEdit = () => execute({ action: 'cancel-editor' })

  return {
    view,
    toasts,

    async choose(section: SettingsSection): Promise<void> {
      const isEditing = view.get().editor.status !== 'closed'
      if (isEditing && !(await cancelEdit())) return
      view.update({ section })
    },

    async retry(): Promise<void> {
      if (flow.isOpen()) {
        await execute({ action: 'refresh' })
        return
      }
      view.update({ profile: { status: 'loading' } })
      await flow.reopen()
    },

    edit: (field: 'nickname' | 'username') => execute({ action: 'begin-edit', field }),

    /** Gives the text as it was accepted, which may be shorter, or nothing if it was not. */
    async draft(field: 'nickname' | 'username', value: string): Promise<string | undefined> {
      if (!(await execute({ action: `set-${field}`, value }))) return undefined
      const answer = await flow.ask((handle) => handle.getSnapshot())
      if (!answer?.ok) return undefined
      const { editor } = answer.value.data
      return editor.status === field ? editor.value : undefined
    },

    submitEdit: () => execute({ action: 'submit-editor' }),
    cancelEdit,
    copyDid: () => execute({ action: 'copy', field: 'did' }),

    async saveCardQr(): Promise<void> {
      const { cardBusy, share } = view.get()
      if (cardBusy || share.status !== 'closed') return
      view.update({ cardBusy: true })
      const answer = await flow.ask((handle) => handle.saveCardQr())
      view.update({ cardBusy: false })
      if (!answer) return
      if (!answer.ok) {
        const { code } = answer.error
        console.warn('[desktop-settings] card_action_failed', { action: 'save', code })
        toasts.show(labels.saveFailed)
      } else if (answer.value.kind === 'saved') toasts.show(labels.qrSaved)
    },

    onUnavailable: () => toasts.show(labels.unavailable),

    close: flow.close,
  }
}

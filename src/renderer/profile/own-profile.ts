import type { AvatarChoice, CardShareView, DesktopSession, LoadState } from '../../bridge/index.ts'
import type {
  MyProfileCommand,
  MyProfileHandle,
  MyProfileSnapshot,
  MyProfileView,
  ProfileEditorState,
  ProfilesClient,
} from '../../bridge/profile/index.ts'
import { createAvatarChooser, type Toasts } from '../product-ui/index.ts'
import { createStore, isSessionOver, openFlow } from '../state/index.ts'
import type { ProfileText } from './profile-text.ts'

type Targets = MyProfileHandle['targets']
export type ProfileField = 'nickname' | 'username' | 'avatar'

export interface OwnProfileView {
  readonly profile: LoadState<MyProfileView>
  readonly editor: ProfileEditorState
  readonly share: CardShareView
  /** The card is being given away or saved: whoever shows the profile has to stay. */
  readonly cardBusy: boolean
}

export interface OwnProfileOptions {
  api: ProfilesClient
  session: DesktopSession
  labels: ProfileText
  toasts: Toasts
  /** The session is over. */
  onClose: () => void
}

const NOTICES = {
  'did-copied': 'copied',
  'nickname-saved': 'nicknameSaved',
  'username-saved': 'usernameSaved',
  'avatar-saved': 'avatarSaved',
  'card-shared': 'shared',
} satisfies { [K in NonNullable<MyProfileSnapshot['notice']>['kind']]?: keyof ProfileText }

/** Commands whose success a notice tells, in one of the next snapshots. */
const NOTIFIED: readonly MyProfileCommand['action'][] = [
  'copy',
  'submit-editor',
  'submit-share-card',
  'retry-share-card',
]

const hasAvatarFailed = (editor?: ProfileEditorState): boolean =>
  editor?.status === 'avatar' && editor.phase === 'failed'

export type OwnProfile = ReturnType<typeof createOwnProfile>

/** What a window knows and does of the own profile, which is the main process's, editor and all. */
export function createOwnProfile({ api, session, labels, toasts, onClose }: OwnProfileOptions) {
  const view = createStore<OwnProfileView>({
    profile: { status: 'loading' },
    editor: { status: 'closed' },
    share: { status: 'closed' },
    cardBusy: false,
  })
  /** Every later snapshot repeats the last notice, so only an awaited one is news. */
  let awaitedNotice: string | undefined

  const flow = openFlow({
    open: () => api.mine({ session }),
    session,
    receive({ profile, editor, share, notice }, before) {
      view.update({ profile, editor, share })
      if (editor.status === 'avatar' && before?.editor.status !== 'avatar') void avatars.open()
      if (hasAvatarFailed(editor) && !hasAvatarFailed(before?.editor)) {
        toasts.show(labels.avatarFailed)
      }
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
      view.update({
        profile: { status: 'failed', error: { code } },
        editor: { status: 'closed' },
        share: { status: 'closed' },
      })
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

  const select = async (avatar: AvatarChoice) =>
    avatar.kind !== 'default' && (await execute({ action: 'set-avatar', avatar }))
  const submitEdit = () => execute({ action: 'submit-editor' })

  const avatars = createAvatarChooser({
    ask: flow.ask,
    select,
    failed: () => toasts.show(labels.avatarFailed),
    rejected: (issue) =>
      toasts.show(labels.avatarText[issue === 'too-large' ? 'tooLarge' : 'unreadable']),
  })

  /** One at a time, and none while the card is on its way to somebody. */
  async function withCard(action: () => Promise<unknown>): Promise<void> {
    const { cardBusy, share } = view.get()
    if (cardBusy || share.status !== 'closed') return
    view.update({ cardBusy: true })
    await action()
    view.update({ cardBusy: false })
  }

  async function saveQr(): Promise<void> {
    const answer = await flow.ask((handle) => handle.saveCardQr())
    if (answer?.ok === false) {
      const { code } = answer.error
      console.warn('[desktop-settings] card_action_failed', { action: 'save', code })
      toasts.show(labels.saveFailed)
    } else if (answer?.value.kind === 'saved') toasts.show(labels.qrSaved)
  }

  return {
    view,
    avatars,

    async retry(): Promise<void> {
      if (flow.isOpen()) {
        await execute({ action: 'refresh' })
        return
      }
      view.update({ profile: { status: 'loading' } })
      await flow.reopen()
    },

    edit: (field: ProfileField) => execute({ action: 'begin-edit', field }),

    /** Gives the text as it was accepted, which may be shorter, or nothing if it was not. */
    async draft(field: 'nickname' | 'username', value: string): Promise<string | undefined> {
      if (!(await execute({ action: `set-${field}`, value }))) return undefined
      const answer = await flow.ask((handle) => handle.getSnapshot())
      if (!answer?.ok) return undefined
      const { editor } = answer.value.data
      return editor.status === field ? editor.value : undefined
    },

    submitEdit,
    cancelEdit: () => execute({ action: 'cancel-editor' }),

    /** Saves the picture that was chosen, or else the built-in one that is given. */
    applyAvatar: (id?: string): Promise<void> =>
      avatars.alone(async () => {
        const { editor } = view.get()
        if (editor.status !== 'avatar') return
        if (!editor.selection && !(id && (await select({ kind: 'builtin', id })))) return
        if (!(await submitEdit())) toasts.show(labels.avatarFailed)
      }),

    copyDid: () => execute({ action: 'copy', field: 'did' }),

    saveCardQr: () => withCard(saveQr),
    shareCard: () => withCard(() => execute({ action: 'begin-share-card' })),

    /** Whom the card can go to. */
    targets: async (query: Parameters<Targets>[0]): ReturnType<Targets> =>
      (await flow.ask((handle) => handle.targets(query))) ?? {
        ok: false,
        error: { code: 'ERR_STALE_SESSION' },
      },
    sendCard: (targetIds: readonly string[]) => execute({ action: 'submit-share-card', targetIds }),
    sendCardAgain: (batchId: string) => execute({ action: 'retry-share-card', batchId }),
    async closeShare(): Promise<void> {
      if (view.get().share.status !== 'sending') await execute({ action: 'close-share-card' })
    },

    close: flow.close,
  }
}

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

type NoticeKind = NonNullable<MyProfileSnapshot['notice']>['kind']

const noticesOf = (labels: ProfileText): { readonly [Kind in NoticeKind]?: string } => ({
  'did-copied': labels.copied,
  'nickname-saved': labels.nicknameSaved,
  'username-saved': labels.usernameSaved,
  'avatar-saved': labels.avatarSaved,
  'card-shared': labels.shared,
  'nickname-failed': labels.saveFailed,
  'username-failed': labels.usernameIssues.network,
  'username-taken': labels.usernameIssues.taken,
  'avatar-failed': labels.avatarFailed,
})

/** Commands whose end a notice tells, in one of the next snapshots. */
const NOTIFIED: readonly MyProfileCommand['action'][] = [
  'copy',
  'submit-editor',
  'submit-share-card',
  'retry-share-card',
]

/** What an editor shows of a save that has failed. */
function complaintOf(
  { avatarFailed, saveFailed, usernameIssues }: ProfileText,
  editor?: ProfileEditorState,
): string | undefined {
  if (editor?.status === 'username') {
    const isRefused = editor.issue === 'taken' || editor.issue === 'network'
    return isRefused ? usernameIssues[editor.issue] : undefined
  }
  if (!editor || editor.status === 'closed' || editor.phase !== 'failed') return undefined
  return editor.status === 'avatar' ? avatarFailed : saveFailed
}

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
  const awaited = new Set<string>()
  /** The user sees no more of what was saved last than the toasts. */
  let isLeft = false

  const flow = openFlow({
    open: () => api.mine({ session }),
    session,
    receive({ profile, editor, share, notice }, before) {
      view.update({ profile, editor, share })
      if (editor.status === 'avatar' && before?.editor.status !== 'avatar') void avatars.open()
      const complaint = complaintOf(labels, editor)
      const isNews = complaint !== complaintOf(labels, before?.editor)
      if (complaint && isNews && (isLeft || editor.status === 'avatar')) toasts.show(complaint)
      if (!notice || !awaited.delete(notice.requestId)) return
      const message = noticesOf(labels)[notice.kind]
      if (message) toasts.show(message, notice.requestId)
    },
    refused(code, { action }, requestId) {
      console.warn('[desktop-settings] command_failed', { action, code })
      awaited.delete(requestId)
      // An editor says itself that it could not save.
      if (action !== 'submit-editor') toasts.show(labels.failed, requestId)
      else if (isLeft) toasts.show(labels.saveFailed, requestId)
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

  /**
   * Tells whether all were accepted. Each waits for the one before it, and nothing that is asked for
   * later comes between them.
   */
  async function execute(...commands: readonly MyProfileCommand[]): Promise<boolean> {
    const areAccepted = await flow.inTurn(async () => {
      for (const command of commands) {
        const requestId = crypto.randomUUID()
        if (NOTIFIED.includes(command.action)) awaited.add(requestId)
        if (!(await flow.send(command, requestId))) return false
      }
      return true
    })
    return areAccepted === true
  }

  function leaveEdit(): Promise<boolean> {
    isLeft = true
    return execute({ action: 'leave-editor' })
  }

  const select = async (avatar: AvatarChoice) =>
    avatar.kind !== 'default' && (await execute({ action: 'set-avatar', avatar }))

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

    edit(field: ProfileField): Promise<boolean> {
      isLeft = false
      return execute({ action: 'begin-edit', field })
    },

    /** Gives the text as it was accepted, which may be shorter, or nothing if it was not. */
    async draft(field: 'nickname' | 'username', value: string): Promise<string | undefined> {
      if (!(await execute({ action: `set-${field}`, value }))) return undefined
      const answer = await flow.ask((handle) => handle.getSnapshot())
      if (!answer?.ok) return undefined
      const { editor } = answer.value.data
      return editor.status === field ? editor.value : undefined
    },

    saveText: (field: 'nickname' | 'username', value: string) =>
      execute({ action: `set-${field}`, value }, { action: 'submit-editor' }),
    /** Ends what the editor saves, as far as that is possible. */
    cancelEdit: () => execute({ action: 'cancel-editor' }),
    /** What the editor saves goes on. */
    leaveEdit,

    /** Saves the picture that was chosen, or else the built-in one that is given. */
    applyAvatar: (id?: string): Promise<void> =>
      avatars.alone(async () => {
        const { editor } = view.get()
        if (editor.status !== 'avatar' || !(editor.selection || id)) return
        const choice = { action: 'set-avatar', avatar: { kind: 'builtin', id: id ?? '' } } as const
        const isAccepted = await execute(...(editor.selection ? [] : [choice]), {
          action: 'submit-editor',
        })
        if (!isAccepted) toasts.show(labels.avatarFailed)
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
    /** What is on its way to somebody goes on. */
    closeShare: () => execute({ action: 'close-share-card' }),

    /** Toasts still tell what becomes of what was saved. */
    close(): void {
      if (view.get().editor.status !== 'closed') void leaveEdit()
      flow.closeWhen(({ isSaving }) => !isSaving)
    },
  }
}

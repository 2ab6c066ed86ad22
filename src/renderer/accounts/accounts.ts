import type {
  AccountRow,
  AccountsClient,
  AccountsCommand,
  AccountsData,
  AccountsDialog,
  AccountsNotice,
} from '../../bridge/accounts/index.ts'
import type { DesktopSession, ErrorCode, LoadState } from '../../bridge/index.ts'
import type { Toasts } from '../product-ui/index.ts'
import { createStore, openFlow } from '../state/index.ts'
import { type AccountLogin, createAccountLogin } from './account-login.ts'
import type { AccountsText } from './accounts-text.ts'

/** Where a wish came from: the list in the settings, or the menu beside the chats. */
export type AccountSource = 'settings' | 'navigation'

export interface AccountsView {
  readonly identities: LoadState<readonly AccountRow[]>
  readonly dialog: AccountsDialog
  /** The button whose menu is open. */
  readonly menuButton?: Element
  readonly login?: AccountLogin
}

/** What was asked for last. A failed switch may be told only to the workspace that comes after it. */
export interface LastAccountRequest {
  current?: { readonly requestId: string; readonly source: AccountSource }
}

interface AccountsOptions {
  /** Gives the client for the session, and for signing in again if an account is named. */
  open?: (session: DesktopSession, identityId?: string) => AccountsClient
  session: DesktopSession
  labels: AccountsText
  toasts: Toasts
  lastRequest: LastAccountRequest
  onUnavailable: () => void
  /** Brings the settings to their list of accounts. */
  showList: () => void
  /** Somebody has signed in. */
  closeSettings: () => void
}

const FAILURES = {
  'switch-failed': 'switchFailed',
  'remove-failed': 'removeFailed',
  'sign-out-failed': 'signOutFailed',
} satisfies Record<AccountsNotice['kind'], keyof AccountsText>

const LOADING = { identities: { status: 'loading' }, dialog: { kind: 'none' } } as const

const failedList = (code: ErrorCode) =>
  ({
    identities: { status: 'failed', error: { code } },
    dialog: { kind: 'none' },
    menuButton: undefined,
  }) as const

/** What a refused command was about: its own action, or else what the dialog asks. */
function failureOf({ action }: AccountsCommand, dialog: AccountsDialog): AccountsNotice['kind'] {
  const isAbout = (name: 'remove' | 'sign-out') =>
    action === `request-${name}` || ('action' in dialog && dialog.action === name)
  if (dialog.kind === 'confirm-remove' || isAbout('remove')) return 'remove-failed'
  return isAbout('sign-out') ? 'sign-out-failed' : 'switch-failed'
}

/** Its calls reject and it has no end, unlike those of other flows. */
const asFlow = (client: AccountsClient) => ({
  ...client,
  execute: (input: Parameters<AccountsClient['execute']>[0]) =>
    client
      .execute(input)
      .catch(() => ({ ok: false, error: { code: 'ERR_ACCOUNTS_TRANSPORT' } }) as const),
  close() {},
})

export type Accounts = ReturnType<typeof createAccounts>

/** What a window knows and does of the saved accounts. The main process decides, and asks. */
export function createAccounts(options: AccountsOptions) {
  const { open, session, labels, toasts, lastRequest } = options
  const view = createStore<AccountsView>(open ? LOADING : failedList('ERR_CAPABILITY_UNAVAILABLE'))
  let isSending = false
  /** Confirmed, and not yet gone from the list. */
  let removal: string | undefined
  let source: AccountSource = 'settings'

  function tellOfFailure({ kind, requestId, error }: AccountsNotice): void {
    if (lastRequest.current?.requestId !== requestId) return
    if (lastRequest.current.source === 'settings') options.showList()
    lastRequest.current = undefined
    removal = undefined
    const isFull = error.code === 'ERR_DISK_FULL'
    toasts.show(isFull ? labels.diskFull : labels[FAILURES[kind]], requestId)
  }

  function receive({ identities, dialog, notice }: AccountsData): void {
    view.update({ identities, dialog })
    if (notice) tellOfFailure(notice)
    if (removal === undefined || dialog.kind !== 'none' || identities.status !== 'ready') return
    if (identities.value.some(({ id }) => id === removal)) return
    removal = undefined
    toasts.show(labels.removed)
  }

  const flow =
    open &&
    openFlow({
      open: async () => ({ ok: true, value: asFlow(open(session)) }) as const,
      session,
      receive,
      refused(code, command: AccountsCommand, requestId) {
        console.warn('[desktop-accounts] command_failed', { action: command.action, code })
        removal = undefined
        toasts.show(labels[FAILURES[failureOf(command, view.get().dialog)]], requestId)
      },
      ended: (code) => view.update(code ? failedList(code) : { ...LOADING, menuButton: undefined }),
      troubled: (code) => view.update(failedList(code)),
    })

  /** Tells whether it was accepted. One at a time. */
  async function execute(command: AccountsCommand): Promise<boolean> {
    if (!flow || isSending) return false
    const { dialog } = view.get()
    const requestId = crypto.randomUUID()
    lastRequest.current = { requestId, source }
    if (command.action === 'confirm' && dialog.kind === 'confirm-remove') {
      removal = dialog.identityId
    }
    isSending = true
    const receipt = await flow.send(command, requestId)
    isSending = false
    return receipt !== undefined
  }

  function closeLogin(): void {
    view.get().login?.close()
    view.update({ login: undefined })
  }

  /** To a new account, or again to a saved one. */
  function openLogin(identityId?: string): void {
    if (!open) return
    closeLogin()
    const leave = (next: () => void) => () => {
      closeLogin()
      next()
    }
    const login = createAccountLogin({
      api: open(session, identityId).addIdentity,
      onComplete: leave(options.closeSettings),
      onDropped: leave(options.showList),
      onFailure: () => toasts.show(labels.failed),
    })
    view.update({ login })
  }

  /** A wish from one of the lists. While something else is asked or done, there is no other. */
  async function begin(from: AccountSource, action: () => unknown): Promise<void> {
    const { identities, dialog } = view.get()
    if (isSending || dialog.kind !== 'none' || identities.status === 'loading') return
    source = from
    toasts.clear()
    await action()
  }

  return {
    view,
    closeLogin,

    add: (from: AccountSource) => begin(from, openLogin),
    switchTo: (identityId: string, from: AccountSource) =>
      begin(from, () => execute({ action: 'switch', identityId })),
    remove: (identityId: string) =>
      begin('settings', () => execute({ action: 'request-remove', identityId })),
    signOut: () => begin('settings', () => execute({ action: 'request-sign-out' })),

    cancel: () => execute({ action: 'cancel' }),
    async confirm(): Promise<void> {
      const { dialog } = view.get()
      if (dialog.kind !== 'reauth-required') await execute({ action: 'confirm' })
      else if (await execute({ action: 'cancel' })) openLogin(dialog.identityId)
    },

    /** Another press on the same button closes it. */
    toggleMenu(button: Element): void {
      const { identities, menuButton } = view.get()
      if (identities.status !== 'ready') options.onUnavailable()
      else view.update({ menuButton: menuButton === button ? undefined : button })
    },
    closeMenu: () => view.update({ menuButton: undefined }),

    close(): void {
      closeLogin()
      flow?.close()
    },
  }
}

/*
 * Runs the accounts page for one desktop session: it holds the page's data, turns commands into
 * switches, sign-outs and removals, and publishes what changes. A command passes from `execute`
 * into `run`, which checks it against the open dialog, and from there through `carryOut` to
 * `fulfil`, which prepares the step, asks if it must, and then acts. The dialog is also the memory
 * between two commands: a question is stored there, and a later `confirm` rebuilds the wish from
 * it. The session can end during an await, so it is asserted again before the next effect.
 */
import type { AppCore } from '@quorl/app-core/api'
import { didKey } from '@quorl/app-core/lib'
import type {
  AccountsCommand,
  AccountsData,
  AccountsDialog,
  AccountsNotice,
} from '../../../bridge/accounts/index.ts'
import type { DesktopSession, FlowSnapshot, SnapshotChange } from '../../../bridge/index.ts'
import { oncePerTurn } from '../../account/data/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import { desktopErrorCode, tellCause } from '../../desktop/log/index.ts'
import { createFlowState, createReceipts } from '../../ipc/index.ts'
import type { AccountActions } from './account-actions.ts'
import { type AccountRows, rowIdOf } from './account-rows.ts'
import { accountsCode, refuse } from './failures.ts'
import { createTransferQuestion } from './transfer-question.ts'

export interface AccountStayPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly actions: AccountActions
  readonly session: DesktopSession
  emit(change: SnapshotChange<AccountsData>): void
  /** The account is still there, but perhaps in a new session. */
  onFailure(notice: AccountsNotice): Promise<void>
}

interface Wish {
  readonly action: 'switch' | 'sign-out' | 'remove'
  readonly identityId: string
  /** The user knows what it costs. */
  readonly isConfirmed: boolean
}

const CLOSED: AccountsDialog = { kind: 'none' }

/**
 * Compares by `didKey` and not by the strings themselves. With nobody signed in, `b` is null and
 * nothing matches.
 */
const isSame = (a: string, b: string | null): boolean => b !== null && didKey(a) === didKey(b)

/** Nobody is signed in, and the page can only learn why. */
const afterRemoval = (did: string): AccountsData => ({
  identities: { status: 'ready', value: [] },
  dialog: { kind: 'device-removed', identityId: rowIdOf(did) },
})

export type AccountStay = ReturnType<typeof createAccountStay>

/** The saved accounts, and the way to another one, for as long as one session lasts. */
export function createAccountStay(ports: AccountStayPorts) {
  const { owner, actions, session, emit, onFailure } = ports
  const { account } = session
  // Asked once, and only without an account: the answer decides whether the stay starts with a
  // loading list or with the removal dialog.
  const removed = account === null ? actions.removedDevice() : null
  const state = createFlowState<AccountsData>(
    session,
    removed === null
      ? { identities: { status: 'loading' }, dialog: CLOSED }
      : afterRemoval(removed),
    emit,
  )
  const receipts = createReceipts({ codeOf: accountsCode })
  let rows: AccountRows | undefined
  let reads = 0
  // Covers the time before the `working` dialog appears as well, while a step is still being
  // prepared and the page looks idle.
  let isActing = false

  const show = (change: Partial<AccountsData>) => state.publish({ ...state.data, ...change })
  const open = (dialog: AccountsDialog) => show({ dialog })
  const question = createTransferQuestion({
    session,
    actions,
    // The question shares the one dialog slot with the commands, so it may open only when nothing
    // runs and nothing is shown.
    isFree: () => !isActing && state.data.dialog.kind === 'none',
    show: open,
  })
  // Nobody awaits this read, so a rejection, such as from a session that ended meanwhile, is
  // swallowed here.
  const readAgain = oncePerTurn(() => void refresh().catch(() => {}))
  state.onClose(question.end)
  state.onClose(() => rows?.close())

  async function readRows(): Promise<AccountsData['identities']> {
    try {
      // Created at the first read and then reused. Being inside the `try`, a failed creation also
      // shows as a failed list, and the next read tries again.
      rows ??= actions.rows(session, readAgain)
      return { status: 'ready', value: await rows.read() }
    } catch {
      // If the session is over, this throws out of the `catch`, so the caller sees a stale session
      // and not a list that could not be read.
      owner.assertSession(session)
      console.warn('[desktop-accounts] list_read_failed')
      return { status: 'failed', error: { code: 'ERR_ACCOUNTS_READ' } }
    }
  }

  async function refresh(): Promise<FlowSnapshot<AccountsData>> {
    if (account !== null) {
      const read = ++reads
      const identities = await readRows()
      owner.assertSession(session)
      // Only the newest read may publish. If read 1 is still waiting when read 2 begins, `reads`
      // is 2, and read 1 drops its older list whenever it arrives.
      if (read === reads) show({ identities })
    }
    return state.snapshot()
  }

  function wishOf(command: AccountsCommand): Wish {
    const { dialog } = state.data
    switch (command.action) {
      case 'switch':
        return { ...command, action: 'switch', isConfirmed: false }
      case 'request-remove':
        return { ...command, action: 'remove', isConfirmed: false }
      case 'request-sign-out':
        return { action: 'sign-out', identityId: rowIdOf(account ?? ''), isConfirmed: false }
      // What is left is an answer to the open dialog, because `run` handles `cancel` and `refresh`
      // itself. The account comes from the dialog: `pending-transfers` with action `switch`
      // becomes a confirmed switch to the same `identityId`.
      default:
        if (dialog.kind === 'pending-transfers') return { ...dialog, isConfirmed: true }
        if (dialog.kind !== 'confirm-remove') return refuse('ERR_INVALID_STATE')
        return { ...dialog, action: 'remove', isConfirmed: true }
    }
  }

  /** Nothing where the account has to sign in again first. */
  async function prepare({ action }: Wish, did: string) {
    if (action === 'switch') return actions.prepareSwitch(session, did)
    if (action === 'remove') return () => actions.remove(session, did)
    // Nothing is signed out yet; the returned function does that later. Its callback moves the
    // `working` dialog on to the account that comes next.
    return () =>
      actions.signOut((next) =>
        open({ kind: 'working', action: 'switch', identityId: rowIdOf(next) }),
      )
  }

  /** What has to be asked first, if anything. */
  async function objection({ action, identityId, isConfirmed }: Wish) {
    if (isConfirmed) return
    if (action === 'remove') return { kind: 'confirm-remove', identityId } as const
    // Reached for a switch or a sign-out only. Removing another account does not leave this
    // session, so its transfers are no objection.
    if (!(await actions.hasTransfers(session))) return
    return { kind: 'pending-transfers', action, identityId } as const
  }

  async function fulfil(wish: Wish, did: string): Promise<void> {
    const { action, identityId, isConfirmed } = wish
    const change = await prepare(wish, did)
    owner.assertSession(session)
    // Comes before the objection, so nobody is asked to give up transfers for an account that
    // cannot be entered yet.
    if (!change) return open({ kind: 'reauth-required', identityId })
    const dialog = await objection(wish)
    owner.assertSession(session)
    // The command ends here with the question open. A later `confirm` goes through `fulfil` from
    // the top, including `prepare`, with `isConfirmed` set.
    if (dialog) return open(dialog)
    open({ kind: 'working', action, identityId })
    if (isConfirmed && action !== 'remove') await actions.cancelTransfers(session)
    // The session may end while transfers are being cancelled, for example when this device is
    // removed. Without this check the prepared change would still run.
    owner.assertSession(session)
    await change()
    if (action !== 'remove') return // the next account has a stay of its own
    open(CLOSED)
    await refresh()
  }

  async function carryOut(requestId: string, wish: Wish): Promise<void> {
    const { action } = wish
    const did = actions.resolve(wish.identityId) ?? refuse('ERR_ACCOUNT_UNKNOWN')
    // A switch to the account already in use succeeds without doing anything, while its removal is
    // refused.
    if (isSame(did, account) && action === 'switch') return
    if (isSame(did, account) && action === 'remove') refuse('ERR_ACCOUNT_CURRENT')
    show({ notice: undefined })
    try {
      await fulfil(wish, did)
    } catch (failure) {
      // Only a failure that leaves the same account signed in can be told on the page. The account
      // is compared and not the session, since it may have come back in a new one.
      if (!owner.ready || owner.session().account !== account) throw failure
      const code = desktopErrorCode(failure, 'ERR_ACCOUNT_ACTION_FAILED')
      console.warn('[desktop-accounts] action_failed', { action, code })
      const error = { code: tellCause(failure) ?? 'ERR_ACCOUNT_ACTION_FAILED' }
      // The failure ends here, so the command itself still counts as accepted and the page learns
      // of the trouble from the notice.
      await onFailure({ kind: `${action}-failed`, requestId, error })
    }
  }

  async function acting(work: () => Promise<void>): Promise<void> {
    isActing = true
    try {
      await work()
    } finally {
      isActing = false
    }
  }

  async function run(requestId: string, command: AccountsCommand): Promise<void> {
    const { action } = command
    const { kind } = state.data.dialog
    // Must come first: an open transfer question also occupies the dialog, and the checks below
    // would treat its answer as one to a command's dialog.
    if (question.isOpen()) return question.answer(action)
    if (isActing || kind === 'working') refuse('ERR_BUSY')
    if (kind === 'device-removed') {
      return action === 'confirm' ? acting(actions.confirmDeviceRemoval) : refuse('ERR_BUSY')
    }
    if (action === 'cancel') {
      return kind === 'none'
        ? refuse('ERR_INVALID_STATE')
        : show({ dialog: CLOSED, notice: undefined })
    }
    // With a dialog open, only `confirm` gets past this line. A `confirm` with no dialog passes
    // too, and `wishOf` refuses it.
    if (kind !== 'none' && action !== 'confirm') refuse('ERR_BUSY')
    if (action === 'refresh') await refresh()
    else await acting(() => carryOut(requestId, wishOf(command)))
  }

  return {
    session,
    refresh,
    close: state.close,
    question,

    execute: (requestId: string, command: AccountsCommand) =>
      receipts(requestId, command, async () => {
        await run(requestId, command)
        return undefined
      }),

    // Closes the `working` dialog that the failed step left behind, then reads the list again, as
    // the step may have been half done.
    async tellOfFailure(notice: AccountsNotice): Promise<void> {
      show({ dialog: CLOSED, notice })
      await refresh()
    },
  }
}

/*
 * Keeps at most one account stay, for the session that was asked for last, and shares it among all
 * callers. `stayOf` is the gate: it asserts the session, reuses the stay of the same generation,
 * or closes the old one and creates the next. Every stay emits into the same listeners, so a
 * subscription outlives a change of session. A sign-in from the settings borrows the stay's
 * transfer question through `settingsSwitch`.
 */
import type { AppCore } from '@quorl/app-core/api'
import { createListeners, didKey, messageOf } from '@quorl/app-core/lib'
import type { AccountsCommand, AccountsData } from '../../../bridge/accounts/index.ts'
import type {
  BridgeResult,
  CommandReceipt,
  DesktopSession,
  FlowSnapshot,
  SnapshotChange,
} from '../../../bridge/index.ts'
import type { TransferGuard } from '../../account/devices/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import type { AccountActions } from './account-actions.ts'
import { type AccountStay, createAccountStay } from './account-stay.ts'
import { refuse } from './failures.ts'

export type AccountsFlow = ReturnType<typeof createAccountsFlow>

/** The saved accounts, as all windows see them. Whoever asks names the session that they ask for. */
export function createAccountsFlow(owner: DesktopOwner<AppCore>, actions: AccountActions) {
  const listeners = createListeners<[SnapshotChange<AccountsData>]>((error) =>
    console.warn('[desktop-accounts] listener_failed', { message: messageOf(error) }),
  )
  let current: AccountStay | undefined

  function stayOf(session: DesktopSession): AccountStay {
    owner.assertSession(session)
    if (current?.session.generation === session.generation) return current
    // Without an account there is a page to show only while a removed device has yet to be
    // acknowledged.
    if (session.account === null && actions.removedDevice() === null) refuse('ERR_STALE_SESSION')
    current?.close()
    current = createAccountStay({
      owner,
      actions,
      session,
      emit: listeners.emit,
      // Looks the session up when the failure happens, so the notice reaches the stay that is
      // current then, which may not be the one that failed.
      onFailure: (notice) => stayOf(owner.session()).tellOfFailure(notice),
    })
    return current
  }

  return {
    resolve: actions.resolve,
    subscribe: listeners.add,

    refresh: async (session: DesktopSession): Promise<FlowSnapshot<AccountsData>> =>
      stayOf(session).refresh(),

    execute: async (
      session: DesktopSession,
      requestId: string,
      command: AccountsCommand,
    ): Promise<BridgeResult<CommandReceipt>> => stayOf(session).execute(requestId, command),

    /** For a sign-in in the settings, which is over at the latest when `visit` is. */
    settingsSwitch(origin: DesktopSession, visit: AbortSignal): TransferGuard {
      // Holds the signals of sign-ins that have passed the transfer check, until `finish` takes
      // them out.
      const committing = new Set<AbortSignal>()
      return {
        async checkTransfers(did, signal) {
          const { question } = stayOf(origin)
          // Signing in again to the own account leaves nobody, so nothing is asked and the signal
          // is not marked as committing.
          if (origin.account !== null && didKey(did) === didKey(origin.account)) return
          const wanted = AbortSignal.any([signal, visit])
          // Handed to the question as well, so that it can check again after waiting that session,
          // sign-in and visit all still stand.
          function assertWanted(): void {
            owner.assertSession(origin)
            wanted.throwIfAborted()
          }
          assertWanted()
          await question.settle({ did, signal, wanted, assertWanted })
          // Reached only if `settle` did not throw; a sign-in that was turned down never counts as
          // committing.
          committing.add(signal)
        },
        isCommitting: (signal) => committing.has(signal),
        finish(signal) {
          committing.delete(signal)
          current?.question.finish(signal)
        },
      }
    },
  }
}

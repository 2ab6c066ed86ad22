import type { AccountLifecyclePorts } from '@quorl/app-core/domains/identity/accounts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { AccountCleanup } from './cleanup.ts'

const nothing = () => {}
const done = async () => {}

function refuse(): never {
  throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
}
const unavailable = async () => refuse()

/**
 * The desktop registers for no push messages, and each account's core loads and clears the account's
 * data by itself.
 */
export const PASSIVE_PORTS = {
  push: { unbind: async () => 'no-token', bind: done, clearNotifications: done },
  telemetry: { timed: (_phase, run) => run(), markHydrateSub: nothing },
  loadAccountData: nothing,
  restoreAccountData: nothing,
  resetSyncStatus: nothing,
  stopOutbox: nothing,
  clearSessionState: nothing,
  localAccountDataLoad: unavailable,
  clearRevokedSessionState: refuse,
  clearCurrentSessionState: refuse,
} satisfies Partial<AccountLifecyclePorts>

/** Without a cleanup no account is removed. */
export const NO_CLEANUP: AccountCleanup['hooks'] = {
  secrets: {
    clearRemarkPdk: unavailable,
    clearWalletIdentity: unavailable,
    clearTwoFactor: unavailable,
    clearPrivacyLeaves: unavailable,
    clearGroupKeyRing: unavailable,
    clearGk: unavailable,
    clearPrivacyInviteVer: unavailable,
  },
  clearAccountScopedMemory: refuse,
  listGroupIds: unavailable,
  clearCursors: unavailable,
  deleteAccountDb: unavailable,
}

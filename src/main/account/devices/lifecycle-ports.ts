import type { AccountLifecyclePorts } from '@quorl/app-core/domains/identity/accounts'
import { DesktopSessionError } from '../../desktop/session-error.ts'

const nothing = () => {}
const done = async () => {}

function refuse(): never {
  throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
}
const unavailable = async () => refuse()

/**
 * The desktop registers for no push messages, and each account's core loads and clears the account's
 * data by itself. What leaves this installation is removed by the clean-up.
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

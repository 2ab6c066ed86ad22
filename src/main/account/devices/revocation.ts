import { AUTH_SESSION_KEY } from '@quorl/app-core/domains/identity/accounts'
import type { DeviceSessionManager } from '@quorl/app-core/domains/identity/device'
import type { Kv } from '@quorl/app-core/storage'
import type { DesktopSession } from '../../../bridge/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { DesktopIdentity } from '../identity/index.ts'
import type { DesktopAccountLifecycle } from './accounts.ts'

export interface RevocationPorts {
  readonly accounts: DesktopAccountLifecycle
  readonly device: DeviceSessionManager
  readonly kv: Kv
}

const warning = (event: string) => () => console.warn(`[desktop-accounts] ${event}`)

/** Signs out because the store has said that this device, or the whole account, is no more. */
export function createRevocation({ accounts, device, kv }: RevocationPorts) {
  async function forgetDevice(did: string, flagged: Promise<void>): Promise<void> {
    await flagged
    await accounts.clearRemovedSession(did).catch(warning('removed_device_cleanup_pending'))
  }

  async function putAway(did: string): Promise<void> {
    await kv.remove(AUTH_SESSION_KEY)
    const warn = warning('revoked_device_suspension_failed')
    await device.suspendDeviceSessionForDid(did).catch(warn)
  }

  return async (
    { owner, transition }: DesktopIdentity,
    origin: DesktopSession,
    cause: 'deviceRemoved' | 'accountRevoked',
  ): Promise<void> => {
    owner.assertSession(origin)
    const { account } = origin
    if (account === null) throw new DesktopSessionError('ERR_STALE_SESSION')
    // Before anything else: nobody signs in any more until the user has seen it.
    const flagged =
      cause === 'deviceRemoved' &&
      accounts.flagDeviceRemoval(account).catch(warning('removed_device_marker_failed'))

    await transition({
      async select() {
        await (flagged ? forgetDevice(account, flagged) : putAway(account))
        return null
      },
      // The account must not come back, and without any core the window would stay empty.
      rollback: async () => null,
    })
  }
}

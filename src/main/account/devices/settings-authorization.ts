import type { DeviceSession, DeviceSessionManager } from '@quorl/app-core/domains/identity/device'
import { didKey } from '@quorl/app-core/lib'
import { isValidDid } from '@quorl/crypto-app-sdk'
import type { DesktopSession } from '../../../bridge/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { DesktopIdentity } from '../identity/index.ts'
import type { DesktopAccountLifecycle } from './accounts.ts'
import { findKnownDevice } from './saved-devices.ts'

/** Asks the user before an account is left whose files are on their way. */
export interface TransferGuard {
  /** Fails with "ERR_LOGIN_SWITCH_CANCELLED" when the user would rather keep them. */
  checkTransfers(did: string, signal: AbortSignal): Promise<void>
  isCommitting(signal: AbortSignal): boolean
  finish(signal: AbortSignal): void
}

export type SettingsAuthorization = ReturnType<ReturnType<typeof createSettingsAuthorizations>>

/** Lets a sign-in run beside the signed-in account, for as long as that one stays. */
export function createSettingsAuthorizations(
  accounts: DesktopAccountLifecycle,
  device: DeviceSessionManager,
) {
  /** Settles once all enrolments that were asked for have ended: there is one at a time. */
  let enrolled: Promise<void> = Promise.resolve()

  /** With `expectedDid`, only this saved account may sign in. */
  return (
    { owner }: DesktopIdentity,
    origin: DesktopSession,
    expectedDid?: string,
    transferGuard?: TransferGuard,
  ) => {
    const endings = new Map<AbortSignal, () => void>()

    function assertOrigin(): void {
      if (origin.account === null) throw new DesktopSessionError('ERR_UNAUTHENTICATED')
      owner.assertSession(origin)
    }

    function isExpected(did: string): boolean {
      if (expectedDid === undefined) return true
      const isSaved = accounts.listAccounts().some((saved) => didKey(saved.did) === didKey(did))
      return isSaved && didKey(did) === didKey(expectedDid)
    }

    function assertDid(did: string): void {
      assertOrigin()
      if (isValidDid(did) && isExpected(did)) return
      throw new DesktopSessionError('ERR_IDENTITY_MISMATCH')
    }

    assertOrigin()
    return {
      origin,
      transferGuard,
      assertOrigin,
      assertDid,

      /** The device that the account has here already. Whoever asks has to call `finishEnrollment`. */
      async recoverDevice(did: string, signal: AbortSignal): Promise<DeviceSession | null> {
        const before = enrolled
        const { promise, resolve } = Promise.withResolvers<void>()
        endings.set(signal, resolve)
        enrolled = before.then(() => promise)
        await before

        signal.throwIfAborted()
        assertDid(did)
        await transferGuard?.checkTransfers(did, signal)
        const known = await findKnownDevice(device, did)
        assertOrigin()
        if (known === 'pending')
          throw new DesktopSessionError('ERR_DEVICE_REGISTRATION_UNCONFIRMED')
        if (known === null && did === origin.account) {
          throw new DesktopSessionError('ERR_IDENTITY_DEVICE_SESSION')
        }
        return known
      },

      finishEnrollment(signal: AbortSignal): void {
        transferGuard?.finish(signal)
        endings.get(signal)?.()
        endings.delete(signal)
      },
    }
  }
}

/*
 * Moves the program from one account to another in steps that can be taken back. A change of
 * account first makes a storage checkpoint, then hands the identity's transition a select, which
 * does the work and answers with the account to use, and a rollback. Both share one list of undo
 * steps, which grows as select gets on, so the rollback covers just what was reached. A repeated
 * login of the current account runs under its owner instead, without a transition.
 */
import type { SavedIdentity, SignOutResult } from '@quorl/app-core/domains/identity/accounts'
import {
  type DeviceSession,
  type DeviceSessionManager,
  sessionAuthorizes,
} from '@quorl/app-core/domains/identity/device'
import { isValidDid } from '@quorl/crypto-app-sdk'
import type { DesktopIdentity } from '../identity/index.ts'
import { desktopErrorCode } from '../log/index.ts'
import { DesktopSessionError } from '../owner/index.ts'
import type { DesktopAccountLifecycle } from './accounts.ts'
import type { DeviceStorage } from './device-storage.ts'
import { isSameDevice } from './saved-devices.ts'
import type { SettingsAuthorization } from './settings-authorization.ts'

export interface ActivationPorts {
  readonly accounts: DesktopAccountLifecycle
  readonly device: DeviceSessionManager
  readonly storage: DeviceStorage
}

/** An account that has proved itself, in an attempt that can still be given up. */
export interface VerifiedLogin {
  readonly saved: SavedIdentity
  /** The device that the login has made or found again. */
  readonly session?: DeviceSession
  /**
   * Looked at again between the steps, since the attempt can be given up while one of them is
   * waiting.
   */
  readonly signal: AbortSignal
  /** Where it began, unless that was the welcome page. */
  readonly settings?: SettingsAuthorization
}

export type Activation = ReturnType<typeof createActivation>

type Undo = () => Promise<void>

/** Leads from one account to another. What fails on the way leaves everything as it was before. */
export function createActivation({ accounts, device, storage }: ActivationPorts) {
  // A device session that cannot be activated is answered with a falsy value; here it becomes an
  // error, so that callers can't go on without a device.
  async function takeIntoUse(did: string): Promise<void> {
    if (await device.activateDeviceSession(did)) return
    throw new DesktopSessionError('ERR_IDENTITY_DEVICE_SESSION')
  }

  /** What can't be undone leads to the welcome page: without any core the program shows nothing. */
  async function goBack(account: string | null, steps: readonly Undo[]): Promise<string | null> {
    // Starts the steps together and waits for every one, so a step that fails does not keep the
    // others from finishing. The first failure in list order is thrown below, and then the account
    // is not taken into use again.
    const outcomes = await Promise.allSettled(steps.map((undo) => undo()))
    try {
      for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason
      if (account !== null) {
        await takeIntoUse(account)
        return account
      }
    } catch (error) {
      const code = desktopErrorCode(error, 'ERR_IDENTITY_PERSIST')
      console.warn('[desktop-accounts] rollback_failed', { code })
    }
    // Reached when there was no account before, or when going back to it failed.
    await device.deactivateDeviceSession()
    return null
  }

  // Runs before anything is changed. With settings the did is left to their check; without them a
  // login is accepted only while nobody is signed in. A device session that comes along must
  // authorize the same did, or the identity and the device would belong to different accounts.
  function assertMaySignIn({ owner }: DesktopIdentity, login: VerifiedLogin): void {
    const { saved, session, settings } = login
    const { did } = saved
    const current = owner.session()
    owner.assertSession(current)
    if (accounts.removedDevice() !== null) throw new DesktopSessionError('ERR_STALE_SESSION')
    if (settings) settings.assertDid(did)
    else if (current.account !== null) {
      throw new DesktopSessionError('ERR_PAIR_ALREADY_AUTHENTICATED')
    }
    if (!isValidDid(did) || (session && !sessionAuthorizes(session, did))) {
      throw new DesktopSessionError('ERR_IDENTITY_MISMATCH')
    }
  }

  async function switchTo(identity: DesktopIdentity, login: VerifiedLogin): Promise<void> {
    const { saved, session, signal, settings } = login
    const { did } = saved
    const checkpoint = storage.checkpoint()
    // In the list from the start, so that a failure in takeDevice already restores the storage.
    const undo: Undo[] = [checkpoint.restore]

    async function takeDevice(): Promise<void> {
      const slot = await device.deviceSessionForDid(did)
      // With no new session, or one for the device already in the slot, there is nothing to save
      // and the stored device is activated.
      if (!session || (slot && isSameDevice(slot, session))) return takeIntoUse(did)
      // A function and not a value, because the attempt may be given up while the session is being
      // saved.
      const canReactivate = () => !signal.aborted
      await checkpoint.run(() => device.saveDeviceSession(session, { strict: true, canReactivate }))
    }

    await identity.transition({
      signal,
      async select() {
        await takeDevice()
        // Noted before accounts.login writes anything, so its undo is in the list if that fails.
        undo.push(await accounts.beforeLogin(did))
        signal.throwIfAborted()
        await accounts.login(saved)
        return did
      },
      // The list is read when the rollback runs. A failure in takeDevice finds one step in it, a
      // failure in accounts.login two.
      rollback: () => goBack(settings?.origin.account ?? null, undo),
    })
  }

  /** The signed-in account has signed in once more: it stays, with what is new about its login. */
  async function renew(
    { owner }: DesktopIdentity,
    { saved, session, signal }: VerifiedLogin,
    { origin, assertOrigin }: SettingsAuthorization,
  ): Promise<void> {
    function assertWanted(): void {
      assertOrigin()
      signal.throwIfAborted()
    }
    // The account does not change, so the work is tied to the session that the settings were
    // opened in.
    await owner.use(origin, async () => {
      const slot = await device.deviceSessionForDid(saved.did)
      // A renewal saves no device: the session of the login must be for the one already stored,
      // and that must still authorize the account.
      if (!session || !sessionAuthorizes(slot, saved.did) || !isSameDevice(slot, session)) {
        throw new DesktopSessionError('ERR_IDENTITY_DEVICE_SESSION')
      }
      const undo = await accounts.beforeLogin(saved.did)
      try {
        assertWanted()
        await accounts.login(saved)
        // Asked once more after the write: a login given up in the meantime is undone, though it
        // was stored without an error.
        assertWanted()
      } catch (error) {
        await undo()
        throw error
      }
    })
  }

  return {
    /** Makes the account the current one. */
    async activateSession(identity: DesktopIdentity, login: VerifiedLogin): Promise<void> {
      const { saved, signal, settings } = login
      assertMaySignIn(identity, login)
      signal.throwIfAborted()
      // From the settings of account A, a login of A is renewed, while a login of B switches. On
      // the welcome page there is no origin, so it switches too.
      if (settings?.origin.account === saved.did) {
        await renew(identity, login, settings)
      } else {
        // Before switchTo, so that a refusal here leaves nothing to roll back.
        await settings?.transferGuard?.checkTransfers(saved.did, signal)
        await switchTo(identity, login)
      }
      const { owner } = identity
      // Not waited for, and left out when another account has become current by now.
      if (owner.ready && owner.session().account === saved.did) void device.refreshDeviceActive()
    },

    /** Goes on with the next saved account that can be used, and tells which as soon as it knows. */
    async signOut(
      { owner, transition }: DesktopIdentity,
      onSelected?: (did: string) => void,
    ): Promise<SignOutResult> {
      const session = owner.session()
      owner.assertSession(session)
      const { account } = session
      if (account === null) return { kind: 'welcome' }
      const checkpoint = storage.checkpoint()
      const undo: Undo[] = [checkpoint.restore]
      // Set inside select and returned after the transition, since select itself has to answer
      // with the did.
      let result: SignOutResult = { kind: 'welcome' }

      await transition({
        deferInvalidation: onSelected !== undefined,
        async select() {
          undo.push(await accounts.beforeLogin(account))
          result = await checkpoint.run(() => accounts.signOut(onSelected))
          // Read after the sign-out, which decides what account is now the current one.
          return accounts.context.currentIdentity()
        },
        rollback: () => goBack(account, undo),
      })
      return result
    },
  }
}

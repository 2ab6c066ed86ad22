import type { AppCore } from '@quorl/app-core/api'
import type { SavedIdentity, SignOutResult } from '@quorl/app-core/domains/identity/accounts'
import {
  type DeviceSession,
  type DeviceSessionManager,
  isSameDevice,
  sessionAuthorizes,
} from '@quorl/app-core/domains/identity/device'
import { createLaterTries } from '@quorl/app-core/lib'
import { isValidDid } from '@quorl/crypto-app-sdk'
import { desktopErrorCode } from '../../desktop/log/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { DesktopIdentity } from '../identity/index.ts'
import type { DesktopAccountLifecycle } from './accounts.ts'
import type { DeviceStorage } from './device-storage.ts'
import type { DeviceBinding } from './saved-devices.ts'
import type { SettingsAuthorization } from './settings-authorization.ts'

export interface ActivationPorts {
  readonly accounts: DesktopAccountLifecycle
  readonly device: DeviceSessionManager
  readonly storage: DeviceStorage
  replaceDamagedDatabase(did: string): Promise<void>
  /** Whether the account can't read its database, which is damaged. */
  isLockedOut(core: AppCore): boolean
}

/** An account that has proved itself, in an attempt that can still be given up. */
export interface VerifiedLogin {
  readonly saved: SavedIdentity
  /** The device that the login has made or found again. */
  readonly session?: DeviceSession
  readonly signal: AbortSignal
  /** Where it began, unless that was the welcome page. */
  readonly settings?: SettingsAuthorization
}

export type Activation = ReturnType<typeof createActivation>

/** "refreshed-current": the account was the current one already, and its core has gone on running. */
export type ActivationOutcome = 'switched' | 'refreshed-current'

type Undo = () => Promise<void>

const LONGEST_PAUSE_MS = 20_000

/** Leads from one account to another. What fails on the way leaves everything as it was before. */
export function createActivation(ports: ActivationPorts) {
  const { accounts, device, storage, replaceDamagedDatabase, isLockedOut } = ports

  async function takeIntoUse(did: string): Promise<void> {
    if (await device.activateDeviceSession(did)) return
    throw new DesktopSessionError('ERR_IDENTITY_DEVICE_SESSION')
  }

  /** Tries every step, one after the other, and then takes the account into use again. */
  async function undoAll(account: string | null, steps: readonly Undo[]): Promise<void> {
    const failures: unknown[] = []
    for (const undo of steps) await undo().catch((error) => failures.push(error))
    if (failures.length > 0) throw failures[0]
    if (account !== null) await takeIntoUse(account)
  }

  /**
   * Answers the account that comes back. Where a step fails that is none: the welcome page is better
   * than a program without any core.
   */
  async function goBack(
    account: string | null,
    steps: readonly Undo[],
    onFailure = () => {},
  ): Promise<string | null> {
    try {
      await undoAll(account, steps)
      if (account !== null) return account
    } catch (error) {
      const code = desktopErrorCode(error, 'ERR_IDENTITY_PERSIST')
      console.warn('[desktop-accounts] rollback_failed', { code })
      onFailure()
    }
    await device.deactivateDeviceSession()
    return null
  }

  /**
   * A disk that was too full for the change can be too full for the way back. That is then gone once
   * there is room, unless somebody has signed in.
   */
  function goBackInTheEnd(
    { owner, transition }: DesktopIdentity,
    account: string | null,
    steps: readonly Undo[],
  ): Promise<string | null> {
    const welcome = { account: null, generation: owner.session().generation }
    const later = createLaterTries(async () => {
      if (owner.session().generation !== welcome.generation) return
      await owner.use(welcome, () => undoAll(account, steps))
      if (account === null) return
      await transition({ select: async () => account, rollback: () => goBack(null, []) })
    }, LONGEST_PAUSE_MS)
    return goBack(account, steps, () => later.note('', true))
  }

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
    const undo: Undo[] = [checkpoint.restore]

    async function takeDevice(): Promise<void> {
      const slot = await device.deviceSessionForDid(did)
      if (!session || (slot && isSameDevice(slot, session))) return takeIntoUse(did)
      const canReactivate = () => !signal.aborted
      await checkpoint.run(() => device.saveDeviceSession(session, { strict: true, canReactivate }))
    }

    await identity.transition({
      signal,
      async select() {
        // Undone before the device: no account is ever signed in whose device is gone.
        undo.unshift(await accounts.beforeLogin(did))
        await takeDevice()
        await replaceDamagedDatabase(did)
        signal.throwIfAborted()
        await accounts.login(saved)
        return did
      },
      rollback: () => goBackInTheEnd(identity, settings?.origin.account ?? null, undo),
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
    await owner.use(origin, async () => {
      const slot = await device.deviceSessionForDid(saved.did)
      if (!session || !sessionAuthorizes(slot, saved.did) || !isSameDevice(slot, session)) {
        throw new DesktopSessionError('ERR_IDENTITY_DEVICE_SESSION')
      }
      const undo = await accounts.beforeLogin(saved.did)
      try {
        assertWanted()
        await accounts.login(saved)
        assertWanted()
      } catch (error) {
        await undo()
        throw error
      }
    })
    void device.refreshDeviceActive() // as a core does at its start, and none starts here
  }

  return {
    /** Makes the account the current one. */
    async activateSession(
      identity: DesktopIdentity,
      login: VerifiedLogin,
    ): Promise<ActivationOutcome> {
      const { saved, signal, settings } = login
      assertMaySignIn(identity, login)
      signal.throwIfAborted()
      const isOwn = settings?.origin.account === saved.did
      // That one needs another database, and so another core.
      if (isOwn && !identity.owner.readLocal(settings.origin, isLockedOut)) {
        await renew(identity, login, settings)
        return 'refreshed-current'
      }
      await settings?.transferGuard?.checkTransfers(saved.did, signal)
      await switchTo(identity, login)
      return 'switched'
    },

    /** To a saved account, whose device the store has just confirmed. */
    async switchAccount(identity: DesktopIdentity, binding: DeviceBinding): Promise<void> {
      const { did } = binding
      const { account } = identity.owner.session()
      const undo: Undo[] = []
      await identity.transition({
        deferInvalidation: true,
        async select() {
          undo.push(await accounts.beforeLogin(did))
          const result = await accounts.switchIdentity(did, binding)
          if (result !== 'ok') throw new DesktopSessionError('ERR_IDENTITY_SWITCH')
          return did
        },
        rollback: () => goBackInTheEnd(identity, account, undo),
      })
    },

    /**
     * The user has seen that this device was removed: the program goes on with another saved account,
     * if there is one. After a failure it has to be confirmed again.
     */
    async confirmDeviceRemoval({ owner, transition }: DesktopIdentity): Promise<void> {
      const removed = accounts.removedDevice()
      if (removed === null || owner.session().account !== null) {
        throw new DesktopSessionError('ERR_STALE_SESSION')
      }
      const flagAgain = () => accounts.flagDeviceRemoval(removed)
      await transition({
        select: accounts.selectAfterDeviceRemoval,
        rollback: () => goBack(null, [flagAgain, () => accounts.clearRemovedSession(removed)]),
      })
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
      let result: SignOutResult = { kind: 'welcome' }

      await transition({
        deferInvalidation: onSelected !== undefined,
        async select() {
          undo.push(await accounts.beforeLogin(account))
          result = await checkpoint.run(() => accounts.signOut(onSelected))
          return accounts.context.currentIdentity()
        },
        rollback: () => goBack(account, undo),
      })
      return result
    },
  }
}

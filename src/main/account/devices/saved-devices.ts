import {
  type DeviceSession,
  type DeviceSessionManager,
  isSameDevice,
  sessionAuthorizes,
} from '@quorl/app-core/domains/identity/device'
import type { AccountGateway } from '@quorl/app-core/gateways'
import { verifyGrant } from '@quorl/crypto-app-sdk'
import { DesktopSessionError } from '../../desktop/session-error.ts'

/** A saved device that the account's store has confirmed. */
export type DeviceBinding = Pick<DeviceSession, 'did' | 'deviceId' | 'signerPub'>

type AccountState = 'valid' | 'revoked' | 'unknown'

/** A store that does not know the account says nothing about it. */
export async function savedAccountState(
  { did, grant }: DeviceSession,
  { storeGetAccountIK }: Pick<AccountGateway, 'storeGetAccountIK'>,
): Promise<AccountState> {
  try {
    const { accountIkPub, valid } = await storeGetAccountIK(did)
    if (!accountIkPub || !verifyGrant(grant, accountIkPub)) return 'unknown'
    return valid ? 'valid' : 'revoked'
  } catch {
    console.warn('[desktop-accounts] saved_account_status_unknown')
    return 'unknown'
  }
}

/**
 * The device that the account has on this installation and its store still lists: a new sign-in goes
 * on with that one, so that what was sent to it meanwhile can be opened. "pending" for one that has
 * not reached the store yet. Fails while the store cannot be asked.
 */
export async function findKnownDevice(
  device: DeviceSessionManager,
  did: string,
): Promise<DeviceSession | 'pending' | null> {
  const suspended = await device.recoverSuspendedDevice(did)
  if (suspended) return suspended
  const active = await device.deviceSessionForDid(did)
  if (!sessionAuthorizes(active, did)) return null
  const state = await device.selfDeviceState(active)
  if (state === 'unknown') throw new DesktopSessionError('ERR_DEVICE_REGISTRATION_UNCONFIRMED')
  if (state === 'registered') return active
  return state === 'pending' ? state : null
}

/**
 * For a sign-in from the welcome page. Nothing would ever publish a pending device there, so a new one
 * takes its place.
 */
export async function recoverDevice(
  device: DeviceSessionManager,
  did: string,
): Promise<DeviceSession | null> {
  const known = await findKnownDevice(device, did)
  return known === 'pending' ? null : known
}

/** The devices with which saved accounts can be signed in again, and whether they still may. */
export function createSavedDevices(
  device: DeviceSessionManager,
  gateway: Pick<AccountGateway, 'storeGetAccountIK'>,
) {
  async function find(did: string): Promise<DeviceSession | null> {
    const session = await device.deviceSessionForDid(did)
    return sessionAuthorizes(session, did) ? session : null
  }

  async function isStill(binding: DeviceBinding): Promise<boolean> {
    const session = await find(binding.did)
    return session !== null && isSameDevice(session, binding)
  }

  async function assertStill(binding: DeviceBinding): Promise<void> {
    if (!(await isStill(binding))) throw new DesktopSessionError('ERR_DEVICE_SESSION_CHANGED')
  }

  async function retire(session: DeviceSession): Promise<void> {
    await assertStill(session)
    await device.suspendDeviceSessionForDid(session.did)
  }

  return {
    find,
    isStill,
    assertStill,

    /** Asks the store. A device that is no longer the account's is retired, by way of `guardWrite`. */
    async check(
      did: string,
      guardWrite: (write: () => Promise<void>) => Promise<void> = (write) => write(),
    ): Promise<DeviceBinding | 'unconfirmed' | null> {
      const session = await find(did)
      if (!session) return null
      const [registration, account] = await Promise.all([
        device.selfDeviceState(session),
        savedAccountState(session, gateway),
      ])
      if (registration === 'revoked' || registration === 'evicted' || account === 'revoked') {
        await guardWrite(() => retire(session))
        return null
      }
      if (registration !== 'registered' || account !== 'valid') return 'unconfirmed'
      const { deviceId, signerPub } = session
      return { did, deviceId, signerPub }
    },
  }
}

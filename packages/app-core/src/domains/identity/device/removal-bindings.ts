/*
 * Answers the removal watch from the signed-in account, the stored device session, the account's
 * store and the state of calls. A binding names the account, the device and the generation of the
 * sign-in that a check began with. Questions about that device load the session again and compare
 * it with the binding, so an answer is not given for a device that has since taken its place. The
 * sign-outs pass the DID and generation on, for the port to act on.
 */
import { verifyGrant } from '@quorl/crypto-app-sdk'
import type { AccountGateway } from '../../../gateways/index.ts'
import { didHex, messageOf } from '../../../lib/index.ts'
import type { DeviceSession } from './device-session.ts'
import type { DeviceSessionManager } from './manager.ts'
import type { DeviceBinding, DeviceRemovalBindings } from './removal-watch.ts'

export interface DeviceRemovalPorts<Outcome extends string>
  extends Pick<
      DeviceSessionManager,
      'loadDeviceSession' | 'selfDeviceState' | 'retryPendingPublish'
    >,
    Pick<AccountGateway, 'storeGetAccountIK'>,
    Pick<DeviceRemovalBindings<Outcome>, 'onRemoved' | 'onAccountRevoked'> {
  /**
   * Read without waiting, so two snapshots around an await show by `gen` whether the sign-in
   * changed in between.
   */
  authSnapshot(): { readonly loggedIn: boolean; readonly did: string; readonly gen: number }
  currentCallState(): { readonly phase: string }
  conferenceState(): {
    readonly meetingId?: string
    readonly seededFromInvite: boolean
    readonly conn: string
  }
  subscribeCallState(listener: () => void): () => void
  subscribeConference(listener: () => void): () => void
  signOutRemovedDevice(did: string, gen: number): Promise<Outcome>
  signOutRevokedAccount(did: string, gen: number): Promise<string>
}

/**
 * Device ids are compared without regard to case: `D1` in a binding matches `d1` in the session.
 */
const isBound = (session: DeviceSession | null, { did, deviceId }: DeviceBinding) =>
  session !== null &&
  didHex(session.did) === didHex(did) &&
  session.deviceId.toLowerCase() === deviceId.toLowerCase()

export function createDeviceRemovalBindings<Outcome extends string>(
  ports: DeviceRemovalPorts<Outcome>,
): DeviceRemovalBindings<Outcome> {
  async function boundSession(binding: DeviceBinding): Promise<DeviceSession | null> {
    const session = await ports.loadDeviceSession()
    return isBound(session, binding) ? session : null
  }

  return {
    async currentBinding() {
      const { loggedIn, did, gen } = ports.authSnapshot()
      if (!loggedIn || !did) return null
      const session = await ports.loadDeviceSession()
      // The session may have been loaded for a later sign-in: with `gen` 1 before the load and 2
      // after it, there is no binding.
      if (!session || ports.authSnapshot().gen !== gen) return null
      return didHex(session.did) === didHex(did) ? { did, deviceId: session.deviceId, gen } : null
    },

    async queryState(binding) {
      const session = await boundSession(binding)
      return session ? ports.selfDeviceState(session) : 'unknown'
    },

    retryPublish(binding) {
      // The caller gets no promise to wait for, so a failure has to end here or it would surface
      // as an unhandled rejection.
      boundSession(binding)
        .then((session) => session && ports.retryPendingPublish(session))
        .catch(() => {})
    },

    /**
     * Deletes the account's data here, so the store's word is not enough: a store that merely does
     * not hold the account says "not valid" too, and only the account's key has signed our grant.
     */
    async accountRevoked(binding) {
      try {
        const session = await boundSession(binding)
        if (!session || didHex(session.grant.did) !== didHex(binding.did)) return false
        const { accountIkPub, valid } = await ports.storeGetAccountIK(binding.did)
        // An unknown account comes back as not valid with an empty key and stops at the second
        // test, before any signature is checked.
        return !valid && accountIkPub !== '' && verifyGrant(session.grant, accountIkPub)
      } catch (error) {
        console.warn('[device-removal] account status unknown:', messageOf(error))
        // A failed request proves nothing, so the account's data stays.
        return false
      }
    },

    /** An invitation alone is no call yet. */
    inCall() {
      const { phase } = ports.currentCallState()
      const { meetingId, seededFromInvite, conn } = ports.conferenceState()
      // Joined by choice with `conn` at `reconnecting`, a meeting still counts as a call; at
      // `failed` it does not.
      const inMeeting = ['connecting', 'connected', 'reconnecting'].includes(conn)
      return !['idle', 'ended'].includes(phase) || (!!meetingId && !seededFromInvite && inMeeting)
    },

    subscribeCall(listener) {
      const stops = [ports.subscribeCallState(listener), ports.subscribeConference(listener)]
      return () => {
        for (const stop of stops) stop()
      }
    },

    signOutRemoved: ({ did, gen }) => ports.signOutRemovedDevice(did, gen),
    signOutRevoked: ({ did, gen }) => ports.signOutRevokedAccount(did, gen),
    onRemoved: ports.onRemoved,
    onAccountRevoked: ports.onAccountRevoked,
  }
}

import { setTimeout as sleep } from 'node:timers/promises'
import {
  createDeviceRemovalBindings,
  createDeviceRemovalWatch,
} from '@quorl/app-core/domains/identity/device'
import { messageOf } from '@quorl/app-core/lib'
import type { AccountPart, PartPorts } from '../pipeline/index.ts'

export type RemovalCause = 'deviceRemoved' | 'accountRevoked'

/** The account's store has several machines, and a new device takes a moment to be known to all. */
const SECOND_LOOK_MS = 5_000

const nothing = () => {}

/** Asks the account's store whether this device is still one of its own, and leaves if it is not. */
export function createAccountRemoval(
  { core, data, services, transport, work, lifecycle }: PartPorts,
  signOut: (cause: RemovalCause) => Promise<void>,
) {
  const { accountDid, deviceId } = data
  const { device, accounts, engine } = services
  const { clock, setServiceErrorObserver } = services.services
  const watch = createDeviceRemovalWatch({ ...clock, setServiceErrorObserver })
  let isOver = false

  /**
   * Nothing more leaves in the account's name from here on. The sign-out waits until the account is
   * closed, so no step of that may wait for the check which has led here.
   */
  async function leave(cause: RemovalCause): Promise<void> {
    if (isOver) return
    lifecycle().halt()
    transport.disconnect().catch((error) => {
      console.warn('[desktop-messages] removed_device_disconnect_failed', messageOf(error))
    })
    await work.outside(() => signOut(cause))
  }

  const uninstall = watch.installDeviceRemovalWatch(
    createDeviceRemovalBindings({
      ...device,
      ...engine,
      async loadDeviceSession() {
        const session = await device.loadDeviceSession()
        return session?.deviceId.toLowerCase() === deviceId.toLowerCase() ? session : null
      },
      async selfDeviceState(session) {
        const state = await device.selfDeviceState(session)
        if (state !== 'evicted') return state
        await sleep(SECOND_LOOK_MS, undefined, { ref: false })
        return device.selfDeviceState(session)
      },
      authSnapshot: () => ({
        loggedIn: !isOver && core.currentDid() === accountDid,
        did: accountDid,
        gen: accounts.context.authGeneration(),
      }),
      // The program takes part in no calls.
      currentCallState: () => ({ phase: 'idle' }),
      conferenceState: () => ({ seededFromInvite: false, conn: 'idle' }),
      subscribeCallState: () => nothing,
      subscribeConference: () => nothing,
      async signOutRemovedDevice() {
        await leave('deviceRemoved')
        return 'welcome'
      },
      async signOutRevokedAccount() {
        await leave('accountRevoked')
        return 'welcome'
      },
      onRemoved: nothing,
      onAccountRevoked: nothing,
    }),
  )
  const follow = () => watch.setAppForeground(core.appState() === 'active')
  let stopFollowing = nothing

  return {
    engine: { requestDeviceCheck: watch.requestDeviceCheck },
    timeline: { revokeIdentity: () => leave('accountRevoked') },
    /** Not before the network may be used. */
    async load() {
      stopFollowing()
      stopFollowing = core.onLifecycleChange(follow)
      follow()
    },
    stop() {
      isOver = true
      uninstall()
      stopFollowing()
    },
  } satisfies AccountPart
}

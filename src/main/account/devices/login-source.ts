/*
 * Supplies the desktop identity with accounts to open. `restore` names the saved account at the
 * start; `prepare` then checks that this account and its device belong together and returns what
 * its core is built with. Once the core exists, `attach` starts the background refreshes and
 * connects the conversations, and `close` releases them again.
 */
import type { AppCore, AppLifecyclePort } from '@quorl/app-core/api'
import {
  type DeviceSessionManager,
  sessionAuthorizes,
} from '@quorl/app-core/domains/identity/device'
import type { LogPort } from '@quorl/app-core/lib'
import type { WakuTransport } from '@quorl/platform-desktop/waku'
import type { DesktopServices } from '../../desktop/services/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { LoginSource } from '../identity/index.ts'
import type { DesktopAccountLifecycle } from './accounts.ts'
import { refreshDeviceDaily } from './device-refresh.ts'
import type { DeviceStorage } from './device-storage.ts'

/** Puts an account's data and messages onto its core. The function given back releases them. */
export type AttachConversations = (
  core: AppCore,
  did: string,
  deviceId: string,
  transport: WakuTransport,
) => Promise<() => Promise<void>>

export interface LoginSourcePorts {
  readonly accounts: DesktopAccountLifecycle
  readonly device: DeviceSessionManager
  readonly storage: DeviceStorage
  readonly config: DesktopServices
  readonly log: LogPort
  readonly attachConversations: AttachConversations
  readonly firstScreen?: Promise<void>
  readonly serverTimeNow: () => number
  accountTransport(): WakuTransport
}

/** Hands the desktop identity the saved account at the start, and what each account's core needs. */
export function createLoginSource(ports: LoginSourcePorts): LoginSource {
  const { accounts, device, storage, config, log, attachConversations } = ports
  const { context, refreshWalletCreationChain } = accounts

  // Asks for the wallet's creation chain once the core has started and again whenever the app
  // becomes active. Without a lifecycle port the start is the only occasion. Nobody waits for the
  // answer.
  function followWallet(core: AppCore, lifecycle?: AppLifecyclePort): void {
    const refresh = () => void refreshWalletCreationChain()
    core.addDisposer('wallet.start', core.on('started', refresh))
    if (!lifecycle) return
    core.onLifecycleChange((state) => {
      if (state === 'active') refresh()
    })
  }

  return {
    context,

    async restore(signal) {
      // Read strictly, so that keys which cannot be read make the start fail. Otherwise a locked
      // store would look like an installation without an account.
      const did = await storage.strictly(accounts.restore)
      signal.throwIfAborted()
      return did
    },

    async prepare(did, signal) {
      const auth = context.auth()
      const session = await device.loadDeviceSession()
      // Three things must agree: somebody is logged in, it is the account asked for, and the
      // device session authorizes that same account. The saved state may have moved on since `did`
      // was chosen, and a core must not run with another account's device.
      if (!auth.loggedIn || auth.did !== did || !sessionAuthorizes(session, did)) {
        throw new DesktopSessionError('ERR_PAIR_SAVED_SESSION')
      }
      signal.throwIfAborted()
      // Set only when `attach` has finished. Closing before that finds nothing to release and
      // simply returns.
      let release: (() => Promise<void>) | undefined

      return {
        identity: auth,
        ports: { config, log },
        async attach(core, lifecycle) {
          refreshDeviceDaily(core, lifecycle, ports)
          if (auth.method === 'wallet') followWallet(core, lifecycle)
          const transport = ports.accountTransport()
          release = await attachConversations(core, did, session.deviceId, transport)
        },
        close: async () => release?.(),
      }
    },
  }
}

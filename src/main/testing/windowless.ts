import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { MessageApi } from '@quorl/app-core/api'
import { createIdentityContext } from '@quorl/app-core/domains/identity/accounts'
import { createDesktopLifecycle } from '@quorl/platform-desktop/lifecycle'
import { testEncryption } from '../../../packages/platform-desktop/src/storage/testing/encryption.ts'
import { createDesktopIdentity } from '../identity/index.ts'
import { createPairLogin } from '../login/index.ts'
import type { DesktopServices } from '../services/index.ts'
import { type AccountChatsOptions, createAccountChats } from '../start/account-chats.ts'
import { createDesktopStorage } from '../storage/index.ts'

export interface WindowlessOptions
  extends Partial<Pick<AccountChatsOptions, 'setBadge' | 'copyText'>> {
  readonly services: Omit<DesktopServices, 'proverBaseUrl'>
  readonly profile: string
}

export type Windowless = Awaited<ReturnType<typeof openWindowless>>

/** The main process below its windows, on a desktop that has neither a keyring nor a screen. */
export async function openWindowless({ services, profile, ...desktop }: WindowlessOptions) {
  const storage = createDesktopStorage(profile, testEncryption(), 'linux')
  const network = () => ({ onlineHint: true, interfaces: '' })
  const system = createDesktopLifecycle(new EventEmitter(), network)
  const chats = createAccountChats({
    config: { proverBaseUrl: '', ...services },
    storage,
    databases: join(profile, 'account-databases'),
    systemLifecycle: system.systemLifecycle,
    context: createIdentityContext(),
    setBadge: () => false,
    copyText: async () => {},
    ...desktop,
  })
  const { login } = chats
  const { serverTimeNow } = login.services.clock
  const { lifecycle } = system
  const { config, source } = login
  const identity = createDesktopIdentity({ config, serverTimeNow, lifecycle }, source)
  const pairLogin = createPairLogin(login.pairing(identity))
  const { owner } = identity
  await identity.initialize()
  const core = () => owner.readLocal(owner.session(), (core) => core)

  /** Completes as soon as the account's messages pass the check. */
  async function until(check: (messages: MessageApi) => boolean): Promise<void> {
    while (!check(core().messages)) await wait(20)
  }

  return {
    chats,
    system,
    owner,

    /** The account's core, for what no page can do yet. */
    core,
    until,

    /** Shows its code to `scan`, and completes when that has let it in. */
    async signIn(scan: (code: string) => void): Promise<void> {
      const { promise, resolve, reject } = Promise.withResolvers<void>()
      const release = pairLogin.subscribe(() => {
        const { data } = pairLogin.getSnapshot()
        if (data.phase === 'waiting-scan') scan(data.qr)
        if (data.phase === 'authenticated') resolve()
        if (data.phase === 'failed' || data.phase === 'expired') reject(new Error(data.phase))
      })
      await Promise.all([pairLogin.start(), promise]).finally(release)
    },

    async close(): Promise<void> {
      system.beginQuit()
      await pairLogin.dispose()
      await identity.stop()
      await login.close()
      system.dispose()
      await storage.close()
    },
  }
}

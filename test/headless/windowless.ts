import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { MessageApi } from '@quorl/app-core/api'
import { createIdentityContext } from '@quorl/app-core/domains/identity/accounts'
import { createDesktopLifecycle } from '@quorl/platform-desktop/lifecycle'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { testEncryption } from '../../packages/platform-desktop/src/storage/testing/encryption.ts'
import type { DesktopServices } from '../../src/main/desktop/services/index.ts'
import { createDesktopStorage } from '../../src/main/desktop/storage/index.ts'
import { createProgram, type ProgramPorts } from '../../src/main/start/program.ts'
import type { Ipc } from '../../src/shell/index.ts'

export interface WindowlessOptions
  extends Partial<
    Pick<ProgramPorts, 'copyText' | 'driver' | 'entryUrl' | 'ipc' | 'setBadge' | 'storage'>
  > {
  readonly services: Omit<DesktopServices, 'proverBaseUrl'>
  readonly profile: string
}

export type Windowless = Awaited<ReturnType<typeof openWindowless>>

const NO_IPC: Ipc = { handle() {}, remove() {}, post() {} }

/** The whole main process on a desktop that has neither a keyring nor a screen. */
export async function openWindowless({ services, profile, ...desktop }: WindowlessOptions) {
  const steps: (() => unknown)[] = []
  const storage = desktop.storage ?? createDesktopStorage(profile, testEncryption(), 'linux')
  const network = () => ({ onlineHint: true, interfaces: '' })
  const system = createDesktopLifecycle(new EventEmitter(), network)
  const { accounts, identity, pairLogin, windows } = createProgram({
    config: { proverBaseUrl: '', ...services },
    driver: createDesktopSqlDriver({ directory: join(profile, 'account-databases') }),
    ...system,
    context: createIdentityContext(),
    ipc: NO_IPC,
    entryUrl: '',
    setBadge: () => false,
    copyText: async () => {},
    ...desktop,
    storage,
    closeLater: (step) => void steps.push(step),
  })
  if (!accounts || !pairLogin) throw new Error('there is no network')
  const { owner } = identity
  await identity.initialize()
  const core = () => owner.readLocal(owner.session(), (core) => core)

  /** Completes as soon as the account's messages pass the check. */
  async function until(check: (messages: MessageApi) => boolean): Promise<void> {
    while (!check(core().messages)) await wait(20)
  }

  return {
    ...accounts,
    system,
    owner,
    windows,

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
      for (const step of steps.reverse()) await step()
      system.dispose()
      await storage.close()
    },
  }
}

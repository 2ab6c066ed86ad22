import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createIdentityContext } from '@quorl/app-core/domains/identity/accounts'
import { type PhoneAccount, type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import type { StringEncryption } from '@quorl/platform-desktop/storage'
import { expect, onTestFinished, vi } from 'vitest'
import { testEncryption } from '../../../../packages/platform-desktop/src/storage/testing/encryption.ts'
import { createDesktopIdentity } from '../../identity/index.ts'
import { createDesktopStorage } from '../../storage/index.ts'
import type { CleanupFactory } from '../cleanup.ts'
import { createLoginServices, createPairLogin, type PairLogin } from '../index.ts'

/** Long enough for a machine that is busy with other tests. */
const DEADLINE = { timeout: 20_000, interval: 100 }

export async function openNetwork(): Promise<ServiceNetwork> {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  return net
}

/** A directory in which the program can be started again and again. */
export function createProfile(): string {
  const profile = mkdtempSync(join(tmpdir(), 'quorl-login-'))
  onTestFinished(() => rmSync(profile, { recursive: true }))
  return profile
}

export type Program = Awaited<ReturnType<typeof startProgram>>

interface ProgramOptions {
  readonly profile?: string
  readonly encryption?: StringEncryption
  readonly cleanup?: CleanupFactory
}

/** The main process without its window and without messages. */
export async function startProgram(net: ServiceNetwork, options: ProgramOptions = {}) {
  const { profile = createProfile(), encryption = testEncryption(), cleanup } = options
  const storage = createDesktopStorage(profile, encryption, 'linux')
  /** What an account's core gets, unless a test lets that fail. */
  const attachConversations = vi.fn(async () => async () => {})
  const login = createLoginServices({
    storage,
    config: { proverBaseUrl: '', ...net.services },
    attachConversations,
    cleanup,
    context: createIdentityContext(),
  })
  const { config, services, source } = login
  const { serverTimeNow } = services.clock
  const identity = createDesktopIdentity({ config, serverTimeNow }, source)
  const welcome = createPairLogin(login.pairing(identity))
  let stopping: Promise<void> | undefined

  async function close(): Promise<void> {
    await welcome.dispose()
    await identity.stop()
    await login.close()
    await storage.close()
  }
  function stop(): Promise<void> {
    stopping ??= close()
    return stopping
  }
  onTestFinished(stop)
  await identity.initialize()

  /** The account's phone scans the code that is shown. Answers with what came of it. */
  async function scan(phone: PhoneAccount, pairLogin: PairLogin = welcome): Promise<string> {
    const state = () => pairLogin.getSnapshot().data
    await pairLogin.start()
    const shown = state()
    if (shown.phase !== 'waiting-scan') throw new Error(`there is no code: ${shown.phase}`)
    await vi.waitFor(() => {
      net.phone.endorse(phone, shown.qr) // once more, until the program listens
      expect(state().phase).not.toBe('waiting-scan')
    }, DEADLINE)
    return state().phase
  }

  return {
    ...login,
    storage,
    identity,
    attachConversations,
    stop,
    session: identity.owner.session,
    account: () => identity.owner.session().account,
    savedAccounts: () => login.accounts.listAccounts().map(({ did }) => did),

    scan,

    /** The same in the settings of the account that is signed in. */
    async add(phone: PhoneAccount): Promise<string> {
      const authorization = login.settingsAuthorization(identity, identity.owner.session())
      const pairLogin = createPairLogin(login.pairing(identity, authorization))
      const outcome = await scan(phone, pairLogin)
      await pairLogin.dispose()
      return outcome
    },
  }
}

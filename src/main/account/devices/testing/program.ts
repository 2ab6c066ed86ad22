import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createIdentityContext } from '@quorl/app-core/domains/identity/accounts'
import { createRemarkKey } from '@quorl/app-core/domains/identity/device'
import { decodePairMessage, type PairChannelMessage } from '@quorl/app-core/domains/identity/pair'
import { createServerClock } from '@quorl/app-core/gateways'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import type { StringEncryption } from '@quorl/platform-desktop/storage'
import { createDesktopWaku } from '@quorl/platform-desktop/waku'
import { expect, onTestFinished, vi } from 'vitest'
import { sealEndorsement } from '../../../../../dev-network/src/phone/endorsement.ts'
import { readOffer } from '../../../../../dev-network/src/phone/offer.ts'
import { testEncryption } from '../../../../../packages/platform-desktop/src/storage/testing/encryption.ts'
import { createDesktopStorage, type DesktopStorage } from '../../../desktop/storage/index.ts'
import { createPairLogin, type PairLogin } from '../../../features/login/index.ts'
import { createDesktopIdentity } from '../../identity/index.ts'
import type { AccountCleanup, CleanupFactory } from '../cleanup.ts'
import { createLoginServices } from '../index.ts'
import { NO_CLEANUP } from '../lifecycle-ports.ts'
import type { SettingsAuthorization } from '../settings-authorization.ts'

/** Long enough for a machine that is busy with other tests. */
const DEADLINE = { timeout: 20_000, interval: 100 }

/** A directory in which the program can be started again and again. */
export function createProfile(): string {
  const profile = mkdtempSync(join(tmpdir(), 'quorl-login-'))
  onTestFinished(() => rmSync(profile, { recursive: true }))
  return profile
}

/** Removes an account that has no messages: its device and its data key. */
export const cleanupOf =
  ({ secureStorage }: DesktopStorage, changed: Partial<AccountCleanup> = {}): CleanupFactory =>
  (_kv, clearWalletIdentity, clearDevice) => ({
    run: (_did, removal) => removal(),
    assertComplete() {},
    rememberRemovedDevice: async () => {},
    forgetRemovedDevice: clearDevice,
    clearDevice,
    hooks: {
      ...NO_CLEANUP,
      secrets: { ...NO_CLEANUP.secrets, ...createRemarkKey(secureStorage), clearWalletIdentity },
      clearAccountScopedMemory() {},
    },
    ...changed,
  })

/** What the account's phone would send through the relay after scanning this code. */
function grantFor(account: PhoneAccount, qr: string): PairChannelMessage {
  const message = decodePairMessage(sealEndorsement(account, readOffer(qr, Date.now())))
  if (!message) throw new Error('the answer of the phone is no grant')
  return message
}

interface ProgramOptions {
  readonly profile?: string
  readonly encryption?: StringEncryption
  /** In place of the profile's files. */
  readonly storage?: DesktopStorage
  readonly cleanup?: (storage: DesktopStorage) => CleanupFactory
}

export type Program = ReturnType<typeof createProgram>

/** The main process without its window and without messages, not yet started. */
export function createProgram(net: ServiceNetwork, options: ProgramOptions = {}) {
  const { profile, encryption = testEncryption() } = options
  const storage =
    options.storage ?? createDesktopStorage(profile ?? createProfile(), encryption, 'linux')
  /** What an account's core gets, unless a test lets that fail. */
  const attachConversations = vi.fn(async () => async () => {})
  const login = createLoginServices({
    storage,
    config: { proverBaseUrl: '', ...net.services },
    network: { clock: createServerClock(), fetch, createWaku: createDesktopWaku },
    attachConversations,
    cleanup: options.cleanup?.(storage),
    context: createIdentityContext(),
  })
  const { config, services, source } = login
  const { serverTimeNow } = services.clock
  const identity = createDesktopIdentity({ config, serverTimeNow }, source)
  const { session } = identity.owner
  const welcome = createPairLogin(login.pairing(identity))
  let stopping: Promise<void> | undefined

  async function close(): Promise<void> {
    await welcome.dispose()
    await identity.stop()
    await login.close()
    await storage.close()
  }

  const fromSettings = () => login.settingsAuthorization(identity, session())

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
    session,
    account: () => session().account,
    savedAccounts: () => login.accounts.listAccounts().map(({ did }) => did),
    scan,

    stop(): Promise<void> {
      stopping ??= close()
      return stopping
    },

    /** As `scan`, in the settings of the account that is signed in. */
    async add(phone: PhoneAccount): Promise<string> {
      const pairLogin = createPairLogin(login.pairing(identity, fromSettings()))
      const outcome = await scan(phone, pairLogin)
      await pairLogin.dispose()
      return outcome
    },

    /** The steps of `scan` or `add` without the relay: quicker, and a failure keeps its own code. */
    async pair(phone: PhoneAccount, settings?: SettingsAuthorization): Promise<void> {
      const from = settings ?? (session().account === null ? undefined : fromSettings())
      const pairing = login.pairing(identity, from)
      const { signal } = new AbortController()
      const { offer, qr, secret } = pairing.create()
      try {
        const verified = await pairing.accept(offer, grantFor(phone, qr), secret, signal)
        await pairing.activate(verified, signal)
      } finally {
        pairing.finishEnrollment?.(signal)
      }
    },

    async switchTo({ did }: PhoneAccount): Promise<void> {
      const select = async () => ((await login.accounts.switchIdentity(did)) === 'ok' ? did : null)
      await identity.transition({ select })
    },
  }
}

/** A program that runs until it is stopped, or the test is over. */
export async function startProgram(net: ServiceNetwork, options?: ProgramOptions) {
  const program = createProgram(net, options)
  onTestFinished(program.stop)
  await program.identity.initialize()
  return program
}

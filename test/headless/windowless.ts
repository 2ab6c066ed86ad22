import { EventEmitter } from 'node:events'
import { Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { MessageApi } from '@quorl/app-core/api'
import { createIdentityContext } from '@quorl/app-core/domains/identity/accounts'
import { createServerClock } from '@quorl/app-core/gateways'
import { createDesktopAvatarFileSystem } from '@quorl/platform-desktop/files'
import { createDesktopLifecycle } from '@quorl/platform-desktop/lifecycle'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { createDesktopWaku } from '@quorl/platform-desktop/waku'
import { testEncryption } from '../../packages/platform-desktop/src/storage/testing/encryption.ts'
import { requireData } from '../../src/main/account/data/index.ts'
import { photoPreview } from '../../src/main/desktop/pictures/index.ts'
import type { DesktopServices } from '../../src/main/desktop/services/index.ts'
import { createDesktopStorage } from '../../src/main/desktop/storage/index.ts'
import type { PairLogin } from '../../src/main/features/login/index.ts'
import type { NativeFileHost } from '../../src/main/features/media/index.ts'
import { createProductWindow } from '../../src/main/ipc/index.ts'
import { createProgram, type ProgramPorts } from '../../src/main/start/program.ts'
import type { Ipc, ShellWindow } from '../../src/shell/index.ts'

/** What it runs on: the disk, the clock and the network. */
export type MachinePorts = Pick<
  ProgramPorts,
  'avatars' | 'createSqlDriver' | 'fileDirectory' | 'mediaDirectory' | 'network' | 'storage'
>

export interface DesktopPorts
  extends Partial<
    Pick<
      ProgramPorts,
      | 'avatarPickers'
      | 'copyText'
      | 'entryUrl'
      | 'externalAuth'
      | 'firstScreen'
      | 'ipc'
      | 'setBadge'
      | 'systemLifecycle'
      | 'web'
    >
  > {
  /** What the user does in dialogs, and with the clipboard. */
  readonly fileHost?: Partial<NativeFileHost>
  readonly services: Omit<DesktopServices, 'proverBaseUrl'>
  /** One that only the program sees. It is there before the account comes back. */
  readonly window?: ShellWindow
}

const noFilm = async (): Promise<never> => {
  throw new Error('no window plays it')
}

/** A user who chooses nothing. */
const IDLE_HOST: NativeFileHost = {
  pick: async () => null,
  save: async () => null,
  paste: async () => ({ kind: 'empty' }),
  image: photoPreview,
  video: noFilm,
  open: async () => {},
  reveal: async () => {},
  copy: async () => {},
  openLink: async () => {},
}

const NO_IPC: Ipc = { handle() {}, remove() {}, post() {} }

/** Nothing that is linked to in a test is asked for on the internet. */
const NO_WEB: ProgramPorts['web'] = { lookup: async () => [], connect: () => new Socket() }

/** The files of a profile, and the machine's own clock and network. */
const realMachine = (profile: string): MachinePorts => ({
  storage: createDesktopStorage(profile, testEncryption(), 'linux'),
  createSqlDriver: () => createDesktopSqlDriver({ directory: join(profile, 'account-databases') }),
  network: { clock: createServerClock(), fetch, createWaku: createDesktopWaku },
  avatars: { fileSystem: createDesktopAvatarFileSystem(join(profile, 'avatars')) },
  mediaDirectory: join(profile, 'chat-media'),
  fileDirectory: join(profile, 'quorl-file-media'),
})

/**
 * The whole main process on a desktop that has neither a keyring nor a screen. It runs on a profile's
 * files, or on a machine that the test has made up (`createMachine`).
 */
export async function openWindowless({
  services,
  window,
  ...options
}: DesktopPorts & (MachinePorts | { readonly profile: string })) {
  const machine = 'profile' in options ? realMachine(options.profile) : options
  const steps: (() => unknown)[] = []
  const system = createDesktopLifecycle(new EventEmitter(), () => ({
    onlineHint: true,
    interfaces: '',
  }))
  const program = createProgram({
    config: { proverBaseUrl: '', ...services },
    ...system,
    context: createIdentityContext(),
    platform: 'linux',
    ipc: NO_IPC,
    web: NO_WEB,
    entryUrl: '',
    setBadge: () => false,
    copyText: async () => {},
    avatarPickers: { pickSquare: async () => null, pickOriginal: async () => null },
    ...options,
    ...machine,
    fileHost: { ...IDLE_HOST, ...options.fileHost },
    closeLater: (step) => void steps.push(step),
  })
  const { accounts, identity, pairLogin, externalLogins, windows, avatarScheme, files } = program
  if (!accounts || !pairLogin || !files) throw new Error('there is no network')
  const { owner } = identity
  if (window) {
    system.attachWindow(window)
    windows.attach(
      window.page,
      createProductWindow(window, 'linux', () => 'minimize'),
    )
  }
  await identity.initialize()
  const core = () => owner.readLocal(owner.session(), (core) => core)

  /** Completes as soon as the account's messages pass the check. */
  async function until(check: (messages: MessageApi) => boolean): Promise<void> {
    while (!check(core().messages)) await wait(20)
  }

  return {
    ...accounts,
    storage: machine.storage,
    externalLogins,
    system,
    identity,
    owner,
    chatFiles: files,

    /** The account's core, for what no page can do yet. */
    core,
    until,

    /** Tells others of calls, which the program itself never has. */
    signaling() {
      const { signaling } = requireData(accounts.findData, core(), owner.session())
      if (signaling) return signaling
      throw new Error('the engine is not there')
    },

    /** What the page gets for the address of a picture. */
    avatar: (url: string) => avatarScheme?.handle({ method: 'GET', url }),

    /** Shows its code to `scan`, and completes when that has let it in. */
    async signIn(scan: (code: string) => void, page: PairLogin = pairLogin): Promise<void> {
      const { promise, resolve, reject } = Promise.withResolvers<void>()
      await page.start()
      const release = page.subscribe(() => {
        const { data } = page.getSnapshot()
        if (data.phase === 'waiting-scan') scan(data.qr)
        if (data.phase === 'authenticated') resolve()
        if (data.phase === 'failed' || data.phase === 'expired') reject(new Error(data.phase))
      })
      await promise.finally(release)
    },

    async close(): Promise<void> {
      system.beginQuit()
      for (const step of steps.reverse()) await step()
      system.dispose()
      await machine.storage.close()
    },
  }
}

import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { createIdentityContext } from '@quorl/app-core/domains/identity/accounts'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { createDesktopLifecycle } from '@quorl/platform-desktop/lifecycle'
import { onTestFinished, vi } from 'vitest'
import { testEncryption } from '../../../packages/platform-desktop/src/storage/testing/encryption.ts'
import {
  createChatClient,
  createConversationsClient,
  createMessagesClient,
  type Host,
  openTransport,
} from '../../bridge/clients/index.ts'
import { type ChatThreadHandle, type Feature, unpackThread } from '../../bridge/index.ts'
import type { Frame, Ipc, Page, ShellWindow, WindowEvents } from '../../shell/index.ts'
import { createDesktopIdentity } from '../identity/index.ts'
import { createProductWindow, installDesktopIpc } from '../ipc/index.ts'
import { ENTRY, TestPage } from '../ipc/testing/desktop.ts'
import { createPairLogin } from '../login/index.ts'
import { createProfile } from '../login/testing/program.ts'
import { createAccountChats } from '../start/account-chats.ts'
import { createDesktopStorage } from '../storage/index.ts'

/** Long enough for a machine that is busy with other tests. */
export const DEADLINE = { timeout: 20_000, interval: 50 }

const copy = <T>(value: T): T => (value === undefined ? value : JSON.parse(JSON.stringify(value)))

/** What the program knows of its window; the test is the user who turns to it and away. */
class TestWindow extends EventEmitter<WindowEvents> {
  readonly page = new TestPage() as TestPage & Page
  destroyed = false
  visible = true
  minimized = false
  maximized = false
  fullScreen = false
  focused = true

  turn(focused: boolean): void {
    this.focused = focused
    this.emit(focused ? 'focus' : 'blur')
  }
}

/** Requests and events as through the shell: by copies of plain data. */
function connect(window: TestWindow): { ipc: Ipc; host: Host } {
  const handlers = new Map<string, Parameters<Ipc['handle']>[1]>()
  const events = new EventEmitter().setMaxListeners(0)
  return {
    ipc: {
      handle: (channel, handler) => void handlers.set(channel, handler),
      remove: (channel) => void handlers.delete(channel),
      post: (_, channel, event) => void events.emit(channel, copy(event)),
    },
    host: {
      async invoke(channel, request) {
        const frame: Frame = window.page.mainFrame
        return copy(await handlers.get(channel)?.(frame, copy(request)))
      },
      listen(channel, listener) {
        events.on(channel, listener)
        return () => void events.off(channel, listener)
      },
    },
  }
}

export type Desk = Awaited<ReturnType<typeof startDesk>>

/** The whole main process with a window that only it can see, driven by the page's own clients. */
export async function startDesk(net: ServiceNetwork, profile = createProfile()) {
  const storage = createDesktopStorage(profile, testEncryption(), 'linux')
  const power = new EventEmitter()
  const network = { onlineHint: true, interfaces: '' }
  const system = createDesktopLifecycle(power, () => ({ ...network }), 50)
  const copied: string[] = []
  const badge = vi.fn(() => true)
  const chats = createAccountChats({
    config: { proverBaseUrl: '', ...net.services },
    storage,
    databases: join(profile, 'account-databases'),
    systemLifecycle: system.systemLifecycle,
    context: createIdentityContext(),
    setBadge: badge,
    copyText: async (text) => void copied.push(text),
  })
  const { login } = chats
  const { config, services } = login
  const { serverTimeNow } = services.clock
  const { lifecycle } = system
  const identity = createDesktopIdentity({ config, serverTimeNow, lifecycle }, login.source)
  const pairLogin = createPairLogin(login.pairing(identity))
  const { owner } = identity

  const window = new TestWindow()
  const { ipc, host } = connect(window)
  const registry = installDesktopIpc(ipc, {
    owner,
    entryUrl: ENTRY,
    removalPending: () => false,
    conversations: chats.conversations(owner),
    openServers: (opened) => chats.openServers(owner, opened),
  })
  system.attachWindow(window)
  registry.attach(
    window.page,
    createProductWindow(window as unknown as ShellWindow, 'linux', () => 'minimize'),
  )
  const client = (feature: Feature) => openTransport(host, feature)
  const available = { available: true } as const
  const chat = createChatClient(client('chat'), available)

  let stopping: Promise<void> | undefined
  async function close(): Promise<void> {
    system.beginQuit()
    registry.dispose()
    await pairLogin.dispose()
    await identity.stop()
    await login.close()
    system.dispose()
    await storage.close()
  }
  function stop(): Promise<void> {
    stopping ??= close()
    return stopping
  }
  onTestFinished(stop)
  await identity.initialize()

  return {
    profile,
    login,
    owner,
    window,
    copied,
    badge,
    stop,
    conversations: createConversationsClient(client('conversations'), available),
    messages: createMessagesClient(client('messages'), available),
    session: owner.session,

    /** The core, for what the page cannot do yet. */
    core: () => owner.readLocal(owner.session(), (core) => core),

    async signIn(phone: PhoneAccount): Promise<void> {
      await pairLogin.start()
      await vi.waitFor(() => {
        const { data } = pairLogin.getSnapshot()
        if (data.phase === 'waiting-scan') net.phone.endorse(phone, data.qr)
        if (data.phase !== 'authenticated') throw new Error(`signing in: ${data.phase}`)
      }, DEADLINE)
    },

    async open(conversationId: string): Promise<ChatThreadHandle> {
      const session = owner.session()
      const opened = await chat.open({
        session: { account: session.account ?? '', generation: session.generation },
        conversationId,
      })
      if (!opened.ok) throw new Error(opened.error.code)
      return { ...opened.value, ...unpackThread(opened.value) }
    },
  }
}

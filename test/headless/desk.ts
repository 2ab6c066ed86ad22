import { EventEmitter } from 'node:events'
import type { ServiceNetwork } from '@quorl/dev-network'
import { vi } from 'vitest'
import { createChatClient } from '../../src/bridge/chat/chat-client.ts'
import { type ChatThreadHandle, unpackThread } from '../../src/bridge/chat/index.ts'
import { createMessagesClient } from '../../src/bridge/chat/messages-client.ts'
import { type Host, openTransport } from '../../src/bridge/clients/transport.ts'
import { createContactsClients } from '../../src/bridge/contacts/client.ts'
import { createConversationsClient } from '../../src/bridge/conversations/client.ts'
import { unpackConversations } from '../../src/bridge/conversations/index.ts'
import type { Channel } from '../../src/bridge/index.ts'
import { dataOf } from '../../src/main/account/data/index.ts'
import { ENTRY, TestPage } from '../../src/main/ipc/testing/desktop.ts'
import type { Frame, Ipc, Page, ShellWindow, WindowEvents } from '../../src/shell/index.ts'
import type { Machine } from './machine.ts'
import { startProgram } from './program.ts'
import type { DesktopPorts } from './windowless.ts'

/** Long enough for a machine that is busy with other tests. */
export const DEADLINE = { timeout: 45_000, interval: 50 }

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

/** `startProgram` with a window that only the program can see, driven by the page's own clients. */
export async function startDesk(
  net: ServiceNetwork,
  machine?: Machine,
  options?: Partial<DesktopPorts>,
) {
  const copied: string[] = []
  const badge = vi.fn(() => true)
  const window = new TestWindow()
  const { ipc, host } = connect(window)
  const program = await startProgram(net, machine, {
    ...options,
    window: window as unknown as ShellWindow,
    ipc,
    entryUrl: ENTRY,
    setBadge: badge,
    copyText: async (text) => void copied.push(text),
  })
  const { findData, owner } = program
  const client = (feature: Channel) => openTransport(host, feature)
  const available = { available: true } as const
  const chat = createChatClient(client('chat'), available)

  return {
    ...program,
    window,
    copied,
    badge,
    conversations: unpackConversations(
      createConversationsClient(client('conversations'), available),
    ),
    contacts: createContactsClients((view) => client(`contact-${view}`)),
    messages: createMessagesClient(client('messages'), available),
    data: () => dataOf(findData, program.core(), owner.session()),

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

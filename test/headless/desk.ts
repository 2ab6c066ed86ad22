/*
 * Joins a running program to a test window and puts the page's own bridge clients on top, so that
 * a test acts through the same channels as the page. The program gets the window, the `ipc` and a
 * few recorded desktop ports, while the clients talk to the `host` side of that window. Session
 * and account data are looked up on each call, because both change when somebody signs in or out.
 */
import type { ServiceNetwork } from '@quorl/dev-network'
import { vi } from 'vitest'
import { createAccountsBinder } from '../../src/bridge/accounts/client.ts'
import { createChatClient } from '../../src/bridge/chat/chat-client.ts'
import { type ChatThreadHandle, unpackThread } from '../../src/bridge/chat/index.ts'
import { createMessagesClient } from '../../src/bridge/chat/messages-client.ts'
import { openTransport } from '../../src/bridge/clients/transport.ts'
import { createContactsClients } from '../../src/bridge/contacts/client.ts'
import { createConversationsClient } from '../../src/bridge/conversations/client.ts'
import { unpackConversations } from '../../src/bridge/conversations/index.ts'
import { createGroupsClients } from '../../src/bridge/groups/client.ts'
import type { Channel } from '../../src/bridge/index.ts'
import { createExternalLoginClient } from '../../src/bridge/login/client.ts'
import { createChatFilesClient } from '../../src/bridge/media/client.ts'
import { createMyProfileClient } from '../../src/bridge/profile/client.ts'
import { requireData } from '../../src/main/account/data/index.ts'
import { ENTRY } from '../../src/main/ipc/testing/desktop.ts'
import type { ShellWindow } from '../../src/shell/index.ts'
import type { Machine } from './machine.ts'
import { startProgram } from './program.ts'
import { createTestWindow } from './test-window.ts'
import type { DesktopPorts } from './windowless.ts'

/** Long enough for a machine that is busy with other tests. */
export const DEADLINE = { timeout: 45_000, interval: 50 }

export type Desk = Awaited<ReturnType<typeof startDesk>>

/** `startProgram` with a window that only the program can see, driven by the page's own clients. */
export async function startDesk(
  net: ServiceNetwork,
  machine?: Machine,
  options?: Partial<DesktopPorts>,
) {
  // Copied texts and opened links end up in these arrays instead of reaching the clipboard or a
  // browser, and a test reads them from the desk.
  const copied: string[] = []
  const openedUrls: string[] = []
  const badge = vi.fn(() => true)
  const { window, ipc, host } = createTestWindow()
  // The fixed ports come after `options` and win over it, except in `fileHost`, where the caller's
  // members are spread last and win.
  const program = await startProgram(net, machine, {
    ...options,
    window: window as unknown as ShellWindow,
    ipc,
    entryUrl: ENTRY,
    setBadge: badge,
    copyText: async (text) => void copied.push(text),
    fileHost: { openLink: async (url) => void openedUrls.push(url), ...options?.fileHost },
  })
  const { findData, owner } = program
  // Each feature gets a transport of its own over the one host.
  const client = (feature: Channel) => openTransport(host, feature)
  const available = { available: true } as const
  const logins = { google: available, apple: available, wallet: available }
  const chat = createChatClient(client('chat'), available)

  return {
    ...program,
    window,
    copied,
    openedUrls,
    badge,
    conversations: unpackConversations(
      createConversationsClient(client('conversations'), available),
    ),
    contacts: createContactsClients((view) => client(`contact-${view}`)),
    messages: createMessagesClient(client('messages'), available),
    files: createChatFilesClient(client('chat-files')),
    externalLogin: createExternalLoginClient(client('external-login'), logins),
    /** In the settings, and to sign in there: again to a saved account if there is a target. */
    accountsIn: createAccountsBinder(client('accounts'), logins),
    profiles: createMyProfileClient(client('my-profile'), available),
    /** As the page has them: what makes groups and opens them, and what manages them. */
    groupClients: createGroupsClients(client, () => 'en'),
    // Ask again after a sign-in instead of keeping the answer: it belongs to the session at the
    // time of the call.
    data: () => requireData(findData, program.core(), owner.session()),

    async open(conversationId: string): Promise<ChatThreadHandle> {
      // The page names the session that it believes in, so the generation is read just before
      // opening.
      const session = owner.session()
      const opened = await chat.open({
        session: { account: session.account ?? '', generation: session.generation },
        conversationId,
      })
      if (!opened.ok) throw new Error(opened.error.code)
      // The unpacked members are spread last and replace those of the same name in the raw answer.
      return { ...opened.value, ...unpackThread(opened.value) }
    },
  }
}

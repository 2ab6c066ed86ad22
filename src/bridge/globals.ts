import type { AccountsClient } from './accounts.ts'
import type { DesktopClient } from './application.ts'
import type { ChatClient } from './chat.ts'
import type { PackedChatClient } from './clients/index.ts'
import type { ContactsClients } from './contacts.ts'
import type { ConversationsClient } from './conversations.ts'
import type { ExternalLoginClient } from './external-login.ts'
import type { MessagesClient } from './messages.ts'
import type { ProfilesClient } from './my-profile.ts'
import type { PairLoginClient } from './pair-login.ts'
import type { Capability, DesktopSession } from './records.ts'
import { unpackThread } from './thread-rows.ts'
import type { WindowClient } from './window.ts'

/** Facts about the page's process. */
export interface DesktopRuntime {
  readonly platform: string
  readonly shellVersion: string
  readonly sandboxed: boolean
  readonly diagnostics?: true
}

/** What the bridge script puts into the page's world, each under its name. */
export interface ExposedGlobals {
  readonly desktopRuntime: DesktopRuntime
  readonly desktopApp: DesktopClient
  readonly desktopWindow: WindowClient
  readonly desktopPairLogin: PairLoginClient
  /** Not there when this program has no such login. */
  readonly desktopExternalLogin?: ExternalLoginClient
  /** Gives a client for one session, and for signing in to one saved account if there is a target. */
  readonly desktopAccounts?: (session: DesktopSession, target?: string) => AccountsClient
  readonly desktopProfiles: ProfilesClient
  readonly desktopContacts: ContactsClients
  readonly desktopConversations: ConversationsClient
  readonly desktopMessages: MessagesClient
  readonly desktopChat: PackedChatClient
  readonly desktopGroups: { readonly capability: Capability }
}

export interface DesktopGlobals extends Omit<ExposedGlobals, 'desktopChat'> {
  readonly desktopChat: ChatClient
}

const unpackChat = ({ capability, open }: PackedChatClient): ChatClient => ({
  capability,
  async open(scope) {
    const opened = await open(scope)
    if (!opened.ok) return opened
    return { ok: true, value: { ...opened.value, ...unpackThread(opened.value) } }
  },
})

/** For the page: everything that it can ask of the program. Nothing if the bridge script didn't run. */
export function desktopGlobals(): DesktopGlobals | undefined {
  const page = globalThis as unknown as ExposedGlobals
  if (!page.desktopRuntime?.shellVersion) return undefined
  return {
    desktopRuntime: page.desktopRuntime,
    desktopApp: page.desktopApp,
    desktopWindow: page.desktopWindow,
    desktopPairLogin: page.desktopPairLogin,
    desktopExternalLogin: page.desktopExternalLogin,
    desktopAccounts: page.desktopAccounts,
    desktopProfiles: page.desktopProfiles,
    desktopContacts: page.desktopContacts,
    desktopConversations: page.desktopConversations,
    desktopMessages: page.desktopMessages,
    desktopChat: unpackChat(page.desktopChat),
    desktopGroups: page.desktopGroups,
  }
}

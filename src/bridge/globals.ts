import type { DesktopClient } from './application.ts'
import type { ChatClient } from './chat.ts'
import type { PackedChatClient } from './clients/index.ts'
import type { ConversationsClient } from './conversations.ts'
import type { MessagesClient } from './messages.ts'
import type { PairLoginClient } from './pair-login.ts'
import type { Capability } from './records.ts'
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
  const exposed = globalThis as Partial<ExposedGlobals>
  if (!exposed.desktopRuntime?.shellVersion) return undefined
  const {
    desktopRuntime,
    desktopApp,
    desktopWindow,
    desktopPairLogin,
    desktopConversations,
    desktopMessages,
    desktopChat,
    desktopGroups,
  } = exposed as ExposedGlobals
  return {
    desktopRuntime,
    desktopApp,
    desktopWindow,
    desktopPairLogin,
    desktopConversations,
    desktopMessages,
    desktopChat: unpackChat(desktopChat),
    desktopGroups,
  }
}

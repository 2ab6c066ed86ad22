/*
 * Turns the globals that the bridge script left on the page into the clients that the page works
 * with. Most are handed on as they are; the packed ones are wrapped, so that their callers see
 * full rows. For chats the wrapping happens on opening, since only an opened thread has something
 * to unpack.
 */
import type { PackedChatClient } from './chat/client.ts'
import { type ChatClient, type ThreadSnapshot, unpackThread } from './chat/index.ts'
import { type ConversationsClient, unpackConversations } from './conversations/index.ts'
import type { ExposedFeatures } from './features.ts'
import type { PackedGroupsClient } from './groups/client.ts'
import type { GroupsClient, GroupThreadSnapshot } from './groups/index.ts'

/** Facts about the page's process. */
export interface DesktopRuntime {
  readonly platform: string
  readonly shellVersion: string
  readonly sandboxed: boolean
  readonly diagnostics?: true
}

export interface ExposedGlobals extends ExposedFeatures {
  readonly desktopRuntime: DesktopRuntime
}

/**
 * These names are dropped from the exposed types and declared again with their unpacked clients.
 * Each needs its wrapper in desktopGlobals too.
 */
type Packed = 'desktopConversations' | 'desktopChat' | 'desktopGroups'

export interface DesktopGlobals extends Omit<ExposedGlobals, Packed> {
  readonly desktopConversations: ConversationsClient
  readonly desktopChat: ChatClient
  readonly desktopGroups: GroupsClient
}

const unpackGroups = ({ chat, ...groups }: PackedGroupsClient): GroupsClient => ({
  ...groups,
  async chat(scope) {
    const opened = await chat(scope)
    if (!opened.ok) return opened
    const thread = unpackThread<GroupThreadSnapshot>(opened.value)
    // The thread is spread last, so its members replace the packed ones of the same name while the
    // rest of the handle stays.
    return { ok: true, value: { ...opened.value, ...thread } }
  },
})

const unpackChat = ({ capability, open }: PackedChatClient): ChatClient => ({
  capability,
  async open(scope) {
    const opened = await open(scope)
    if (!opened.ok) return opened
    return { ok: true, value: { ...opened.value, ...unpackThread<ThreadSnapshot>(opened.value) } }
  },
})

/** For the page: everything that it can ask of the program. Nothing if the bridge script didn't run. */
export function desktopGlobals(): DesktopGlobals | undefined {
  const page = globalThis as unknown as ExposedGlobals
  // A missing runtime or an empty version gives undefined here, before any client is touched.
  if (!page.desktopRuntime?.shellVersion) return undefined
  // Only names with this prefix are carried over; a feature exposed under another one would be
  // absent from the result.
  const names = Object.keys(page).filter((name) => name.startsWith('desktop'))
  const exposed = Object.fromEntries(
    names.map((name) => [name, page[name as keyof ExposedGlobals]]),
  ) as unknown as ExposedGlobals
  // Every call wraps anew, so a second result does not share the conversation rows that the first
  // remembers.
  return {
    ...exposed,
    desktopConversations: unpackConversations(exposed.desktopConversations),
    desktopChat: unpackChat(exposed.desktopChat),
    desktopGroups: unpackGroups(exposed.desktopGroups),
  }
}

/*
 * Opens group chats and keeps the latest thread of each scope in a map, where mentions and media
 * look it up. A thread is entered once it has opened, and closing it takes it out again. Asking
 * for mentions first gets a lease through the thread that was found, then puts that lease into the
 * later requests. Without an open chat there is no thread to ask, so the result is a stale
 * session.
 */
import type { ChatScope, Packed, ThreadCommand } from '../chat/index.ts'
import { createHandleClient, type OpenHandle } from '../clients/handle.ts'
import type { Transport } from '../clients/transport.ts'
import type { BridgeResult, Query } from '../contract/records.ts'
import type { GroupCommand } from './group-chat.ts'
import type { GroupThreadSnapshot } from './group-thread.ts'
import type { GroupManagementClient, GroupThreadHandle } from './groups.ts'

type PackedThread = Packed<GroupThreadSnapshot>
type OpenThread = OpenHandle<PackedThread, ThreadCommand | GroupCommand>

/** As it leaves the bridge's world; the page unpacks its snapshots. */
export type PackedGroupThreadHandle = Omit<GroupThreadHandle, keyof Query<unknown>> &
  Query<PackedThread>

/**
 * JSON keeps the three parts apart whatever they contain, as in ["did:vq:a",1,"g1"]. Another
 * generation gives another key, so a thread of an earlier session is not found.
 */
const keyOf = ({ session, conversationId }: ChatScope) =>
  JSON.stringify([session.account, session.generation, conversationId])

/** Open groups, and what else builds on the thread of one that is open. */
export function createGroupChatClient(transport: Transport, language: () => string) {
  const openHandle = createHandleClient(transport, 'ERR_MESSAGES_TRANSPORT')
  const threads = new Map<string, OpenThread>()
  const threadFor = (scope: ChatScope) => threads.get(keyOf(scope))

  async function chat(scope: ChatScope): Promise<BridgeResult<PackedGroupThreadHandle>> {
    const opening = { scope, language: language() }
    const opened: BridgeResult<OpenThread> = await openHandle(scope.session, opening)
    if (!opened.ok) return opened
    const thread = opened.value
    const { handle, ask } = thread
    // Opening the same scope again replaces the entry but does not close the earlier thread, whose
    // holder still has to do that.
    threads.set(keyOf(scope), thread)
    return {
      ok: true,
      value: {
        scope,
        ...handle,
        targets: (input) => ask('targets', { input }),
        // Has to come after the spread, or the handle's own close would win and the entry would
        // stay in the map.
        close() {
          // After h1 and then h2 were opened, closing h1 must leave the entry of h2 alone.
          if (threadFor(scope) === thread) threads.delete(keyOf(scope))
          handle.close()
        },
      },
    }
  }

  const mentions: GroupManagementClient['mentions'] = async (scope) => {
    const thread = threadFor(scope)
    if (!thread) return { ok: false, error: { code: 'ERR_STALE_SESSION' } }
    const { ask } = thread
    const opened = await ask<string>('open-mentions')
    if (!opened.ok) return opened
    const lease = opened.value
    return {
      ok: true,
      value: {
        candidates: (input) => ask('candidates', { lease, input }),
        fromAuthor: (input) => ask('from-author', { lease, input }),
        // The answer is dropped, so a caller doesn't learn whether giving back the lease worked.
        close: () => void ask('close-mentions', { lease }),
      },
    }
  }

  return { chat, mentions, threadFor }
}

export type GroupChatClient = ReturnType<typeof createGroupChatClient>

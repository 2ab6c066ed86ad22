/*
 * Opens chats through the shared handle client and adds `targets`, the one call that the general
 * handle lacks. Snapshots are passed on packed, and a failed opening is returned as a result.
 */
import { createHandleClient } from '../clients/handle.ts'
import type { Transport } from '../clients/transport.ts'
import type { BridgeResult, Capability, Query } from '../contract/records.ts'
import type { ChatScope, ChatThreadHandle, ThreadCommand } from './chat.ts'
import type { PackedThread } from './thread-rows.ts'

/** As it leaves the bridge's world; the page unpacks its snapshots. */
export type PackedThreadHandle = Omit<ChatThreadHandle, keyof Query<unknown>> & Query<PackedThread>

export interface PackedChatClient {
  readonly capability: Capability
  open(scope: ChatScope): Promise<BridgeResult<PackedThreadHandle>>
}

export function createChatClient(transport: Transport, capability: Capability): PackedChatClient {
  const openHandle = createHandleClient(transport, 'ERR_MESSAGES_TRANSPORT')

  return {
    capability,
    async open(scope) {
      const opened = await openHandle<PackedThread, ThreadCommand>(scope.session, { scope })
      if (!opened.ok) return opened
      const { handle, ask } = opened.value
      // Goes through the `ask` of the opened handle, so the caller need not name the handle.
      const targets: ChatThreadHandle['targets'] = (input) => ask('targets', { input })
      // The scope is returned as well, so that the holder can tell which conversation this is.
      return { ok: true, value: { scope, ...handle, targets } }
    },
  }
}

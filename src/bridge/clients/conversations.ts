/*
 * Connects the conversation list to its channel: single calls for the snapshot and for commands,
 * and one shared subscription for changes. The first listener causes the `subscribe` call; a later
 * one gets a freshly fetched snapshot for itself alone.
 */
import type { ConversationListData, ConversationsClient } from '../conversations.ts'
import type { Capability, SnapshotChange } from '../records.ts'
import { beginWith, createSubscription } from './subscription.ts'
import { createCall, type Transport } from './transport.ts'

export function createConversationsClient(
  transport: Transport,
  capability: Capability,
): ConversationsClient {
  const call = createCall(transport, 'ERR_CONVERSATIONS_TRANSPORT')
  // Kept as a constant because the subscription's `begin` needs the same function that the client
  // offers.
  const getSnapshot: ConversationsClient['getSnapshot'] = () => call({ operation: 'getSnapshot' })

  return {
    capability,
    getSnapshot,
    perform: (command) => call({ operation: 'perform', command }),
    subscribe: createSubscription<SnapshotChange<ConversationListData>>({
      call,
      listen: transport.listen,
      area: 'desktop-conversations',
      begin: beginWith(getSnapshot),
    }),
  }
}

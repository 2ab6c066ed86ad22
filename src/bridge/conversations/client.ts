/*
 * Builds the client of the conversation list on top of a transport. Reads and commands go out as
 * calls that name their operation, and changes arrive through the subscription. Lists stay packed
 * on this side; whoever holds the client has to unpack them.
 */
import { beginWith, createSubscription } from '../clients/subscription.ts'
import { createCall, type Transport } from '../clients/transport.ts'
import type { BridgeWorld } from '../clients/world.ts'
import type { Capability, SnapshotChange } from '../contract/records.ts'
import type { PackedConversationsClient, PackedList } from './conversations.ts'

export function createConversationsClient(
  transport: Transport,
  capability: Capability,
): PackedConversationsClient {
  const call = createCall(transport, 'ERR_CONVERSATIONS_TRANSPORT')
  // Stands apart because it serves twice: as a method of the client and as what a subscription
  // begins with.
  const getSnapshot: PackedConversationsClient['getSnapshot'] = () =>
    call({ operation: 'getSnapshot' })

  return {
    capability,
    getSnapshot,
    perform: (command) => call({ operation: 'perform', command }),
    subscribe: createSubscription<SnapshotChange<PackedList>>({
      call,
      listen: transport.listen,
      area: 'desktop-conversations',
      begin: beginWith(getSnapshot),
    }),
  }
}

export const exposeConversations = ({ open, given }: BridgeWorld) => ({
  desktopConversations: createConversationsClient(open('conversations'), given('conversations')),
})

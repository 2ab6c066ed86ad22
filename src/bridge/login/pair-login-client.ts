import { createSubscription } from '../clients/subscription.ts'
import { createCall, type Transport } from '../clients/transport.ts'
import type { Capability, SnapshotChange } from '../contract/records.ts'
import type { PairLoginClient, PairLoginState } from './pair-login.ts'

export function createPairLoginClient(
  transport: Transport,
  capability: Capability,
): PairLoginClient {
  const call = createCall(transport, 'ERR_PAIR_TRANSPORT', () =>
    console.warn('[desktop-pair] transport_failed'),
  )

  return {
    capability,
    getSnapshot: () => call({ operation: 'getSnapshot' }),
    start: () => call({ operation: 'start' }),
    refresh: (attemptId) => call({ operation: 'refresh', attemptId }),
    cancel: (attemptId) => call({ operation: 'cancel', attemptId }),
    subscribe: createSubscription<SnapshotChange<PairLoginState>>({
      call,
      listen: transport.listen,
      area: 'desktop-pair',
    }),
  }
}

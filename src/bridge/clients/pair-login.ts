/*
 * Carries the pair login over its channel: plain calls to start, refresh and cancel an attempt,
 * and a shared subscription to its state. No `begin` is given, so each further listener sends
 * `subscribe` again.
 */
import type { PairLoginClient, PairLoginState } from '../pair-login.ts'
import type { Capability, SnapshotChange } from '../records.ts'
import { createSubscription } from './subscription.ts'
import { createCall, type Transport } from './transport.ts'

export function createPairLoginClient(
  transport: Transport,
  capability: Capability,
): PairLoginClient {
  // The line is written only when a request could not be carried; a failure that the main process
  // answers with is returned silently.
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

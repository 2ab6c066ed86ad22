import {
  type AccountGateway,
  createMessageGateway,
  createPrekeyGateway,
  createStrangerGateway,
  type ServiceClient,
} from '../../../../gateways/index.ts'
import { joined } from '../../../../lib/index.ts'
import type { MessageDeps } from '../dependencies.ts'
import { createReceiptDiagnostics } from '../receipts/index.ts'
import { createOrderGate } from '../receive/index.ts'
import { createConversationClocks, createSequences } from '../send/index.ts'
import { createSessionLock } from '../session/index.ts'
import { createPullCursors } from './pull-cursors.ts'
import { createSyncTiming } from './sync-timing.ts'

export interface EnginePorts {
  readonly deps: MessageDeps
  readonly services: Pick<ServiceClient, 'clock' | 'json' | 'store' | 'swarm'>
  /** The same that publishes this device: it knows when a list of devices is outdated. */
  readonly accounts: AccountGateway
}

export type MessageEngine = ReturnType<typeof createMessageEngine>

/** What the accounts of the program share, of which it has one: the lock, the clocks, the order. */
export function createMessageEngine({ deps, services, accounts }: EnginePorts) {
  const { clock, json, store, swarm } = services
  const timing = createSyncTiming(deps)
  const keyDiagnostic = deps.chatKeyDiagnostic
  return {
    ...joined(
      deps,
      accounts,
      createPrekeyGateway({ ...store, keyDiagnostic }),
      createMessageGateway(store),
      createStrangerGateway(joined(store, swarm, timing)),
      createSequences(deps),
      createConversationClocks(deps),
      createPullCursors(deps),
      createReceiptDiagnostics(deps),
    ),
    addNetMs: json.addNetMs,
    serverTimeNow: clock.serverTimeNow,
    resolveStoreForSession: store.resolveStoreForSession,
    invalidateSwarmCache: swarm.invalidateSwarmCache,
    withSessionLock: createSessionLock(),
    gate: createOrderGate(),
    timing,
  }
}

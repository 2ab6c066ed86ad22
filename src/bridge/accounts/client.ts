/*
 * Builds account clients that share one transport. Requests are wrapped with their session, area
 * and target, and events are unwrapped only if they carry the same three. The account queries and
 * both ways of signing in therefore each see what looks like a transport of their own.
 */
import { handleQuery } from '../clients/query.ts'
import type { Transport } from '../clients/transport.ts'
import type { BridgeWorld } from '../clients/world.ts'
import {
  type BridgeResult,
  type DesktopSession,
  type SnapshotChange,
  sameSession,
} from '../contract/records.ts'
import {
  createExternalLoginClient,
  createPairLoginClient,
  externalChannels,
} from '../login/client.ts'
import type { ExternalLoginClient } from '../login/index.ts'
import type { AccountsClient, AccountsData, AccountsEvent } from './accounts.ts'

/** Gives a client for one session, and for signing in to one saved account if there is a target. */
export function createAccountsBinder(
  { invoke, listen }: Transport,
  channels: ExternalLoginClient['channels'],
) {
  return (session: DesktopSession, target?: string): AccountsClient => {
    /** Every area is a channel of its own, inside that of the accounts. */
    const openArea = (area: AccountsEvent['area'], target?: string): Transport => ({
      // The key is left out when there is no target.
      invoke: (request) => invoke({ session, area, request, ...(target && { target }) }),
      listen: <E>(listener: (event: E) => void) =>
        listen<AccountsEvent>((event) => {
          // The target must match even when it is undefined, so the accounts area, opened without
          // one, does not hear events meant for a sign-in to a saved account.
          const isOurs = event.area === area && event.target === target
          if (isOurs && sameSession(event.session, session)) listener(event.change as E)
        }),
    })
    // No target is passed, even if the client has one: it concerns signing in alone.
    const accounts = openArea('accounts')
    // The cast checks nothing at run time; the shape of the reply rests on the other side.
    const call = async <T>(request: unknown) => (await accounts.invoke(request)) as BridgeResult<T>
    const { getSnapshot, subscribe } = handleQuery<AccountsData>({
      session,
      getSnapshot: () => call({ operation: 'getSnapshot' }),
      listen: (deliver) => accounts.listen<SnapshotChange<AccountsData>>(deliver),
    })

    return {
      capability: { available: true },
      getSnapshot,
      subscribe,
      execute: ({ requestId, command }) => call({ operation: 'execute', command, requestId }),
      addIdentity: {
        pairLogin: createPairLoginClient(openArea('pair', target), { available: true }),
        externalLogin: createExternalLoginClient(openArea('external', target), channels),
      },
    }
  }
}

/** Nothing where this program keeps no other accounts. */
export const exposeAccounts = (world: BridgeWorld) =>
  world.has('accounts') && {
    desktopAccounts: createAccountsBinder(world.open('accounts'), externalChannels(world)),
  }

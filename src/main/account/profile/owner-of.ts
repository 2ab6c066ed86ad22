import type { AuthState } from '@quorl/app-core/domains/identity/accounts'
import { didKey } from '@quorl/app-core/lib'
import type { ProfileOwner } from '../../../bridge/profile/index.ts'

/** Whoever hides their address from others gets one there from Apple, which tells nobody anything. */
const APPLE_RELAYS = ['@privaterelay.appleid.com', '@private.icloud.com']

function visibleOwner(owner: string): string {
  const address = owner.trim()
  const isHidden = APPLE_RELAYS.some((relay) => address.toLowerCase().endsWith(relay))
  return isHidden ? '' : address
}

/** How the account's owner signs in; null where that isn't known here, as after scanning a code. */
export function ownerOf(auth: AuthState, account: string): ProfileOwner | null {
  const { loggedIn, did, method, owner = '', creationChain: network = null } = auth
  if (!loggedIn || didKey(did) !== didKey(account)) return null
  if (method === 'wallet') return { kind: method, network, address: owner }
  if (method !== 'google' && method !== 'apple') return null
  const email = method === 'apple' ? visibleOwner(owner) : owner
  return { kind: method, ...(email && { email }) }
}

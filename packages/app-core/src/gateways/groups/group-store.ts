import { groupAddr, hexToB64, hexToBytes } from '../../lib/index.ts'
import { proofAt, type StorePorts } from '../store/index.ts'
import { assertInviteExpirySession } from './invite-expiry.ts'

/** The store that keeps a group of either kind. */
export const groupBase = (store: StorePorts, groupId: string): Promise<string> =>
  store.resolveStoreForSession(groupAddr(hexToBytes(groupId)))

/**
 * Finds the store of a group, and signs what the signed-in account asks of it. With `selfDid`, it
 * must still be that account.
 */
export const groupStore = (store: StorePorts) => async (groupId: string, selfDid?: string) => {
  const session = await store.requireSession()
  if (selfDid !== undefined) assertInviteExpirySession(session, selfDid)
  return {
    session,
    wireId: hexToB64(groupId),
    base: await groupBase(store, groupId),
    prove: (bytesAt: (now: number) => Uint8Array) =>
      proofAt(session, store.serverTimeNow(), bytesAt),
  }
}

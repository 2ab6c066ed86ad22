import { didKey } from '../lib/index.ts'
import { ServiceError } from './http/index.ts'
import { didToB64, proofAt, type StorePorts } from './store/index.ts'

interface Texts {
  /** Said when nobody is signed in. */
  readonly signedOut?: string
  /** Said when it is not, or no longer, the account that the caller means. */
  readonly changed?: string
}

/**
 * Finds the store that keeps the signed-in account's records, and signs what is asked of it. With
 * `expectedDid`, it must still be that account. `prove` reads the time anew at each call.
 */
export const ownStore =
  (store: StorePorts, { signedOut, changed }: Texts = {}) =>
  async (expectedDid?: string) => {
    const session = await store.requireSession(signedOut)
    if (expectedDid !== undefined && didKey(expectedDid.trim()) !== didKey(session.did)) {
      throw new ServiceError('ERR_STALE_SESSION', changed)
    }
    return {
      session,
      ownerDid: didToB64(session.did),
      base: await store.resolveStoreForDid(session.did),
      prove: (bytesAt: (now: number) => Uint8Array) =>
        proofAt(session, store.serverTimeNow(), bytesAt),
    }
  }

import { createListeners } from '../../../lib/index.ts'
import { warning } from './log.ts'
import type { SavedIdentity } from './saved-identity.ts'

/** The signed-in account, or an empty DID. */
export interface AuthState extends SavedIdentity {
  readonly loggedIn: boolean
}

export const SIGNED_OUT: AuthState = { loggedIn: false, did: '' }

export type IdentityContext = ReturnType<typeof createIdentityContext>

/**
 * Who is signed in, and the identity that the account's services are bound to. Work that outlives a
 * change compares the generation that it started with.
 */
export function createIdentityContext() {
  const warn = warning('[auth] listener failed:')
  const authListeners = createListeners<[]>(warn)
  const identityListeners = createListeners<[]>(warn)
  let auth = SIGNED_OUT
  let authGeneration = 0
  let identity: string | null = null
  let identityGeneration = 0

  return {
    auth: () => auth,
    authGeneration: () => authGeneration,
    authSnapshot: () => ({ loggedIn: auth.loggedIn, did: auth.did, gen: authGeneration }),
    subscribeAuth: authListeners.add,

    /** Tells nobody: `emitAuth` does, once everything that belongs to the change is in place. */
    assignAuth(next: AuthState): void {
      auth = next
    },
    emitAuth(): void {
      authGeneration++
      authListeners.emit()
    },
    notifyAuthListeners: authListeners.emit,

    currentIdentity: () => identity,
    currentIdentityGeneration: () => identityGeneration,
    setCurrentIdentity(did: string | null): void {
      identityGeneration++
      identity = did?.trim() ? did : null
      identityListeners.emit()
    },
    subscribeCurrentIdentity: identityListeners.add,
  }
}

/** The one of the running program. Tests that share a process make their own. */
export const identityContext = createIdentityContext()

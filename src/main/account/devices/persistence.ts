import { isDeepStrictEqual } from 'node:util'
import {
  AUTH_ID_KEY,
  AUTH_SESSION_KEY,
  type IdentityContext,
  type SavedAccounts,
} from '@quorl/app-core/domains/identity/accounts'
import type { Kv } from '@quorl/app-core/storage'
import { DesktopSessionError } from '../../desktop/session-error.ts'

/** Waits for all of them: a restart has to find what the user has been told. */
export async function requireWrites(writes: readonly Promise<unknown>[]): Promise<void> {
  const outcomes = await Promise.allSettled(writes)
  const failed = outcomes.find((outcome) => outcome.status === 'rejected')
  if (failed) throw new DesktopSessionError('ERR_IDENTITY_PERSIST', { cause: failed.reason })
}

/**
 * Notes who is signed in and which accounts are saved, and fails where that cannot be read: a way
 * back to what is not known would erase it. The function given back returns to the noted state.
 */
export async function noteSignIn(
  context: IdentityContext,
  kv: Kv,
  accounts: SavedAccounts,
): Promise<() => Promise<void>> {
  const [identity, session, saved] = await Promise.all([
    kv.get(AUTH_ID_KEY),
    kv.get(AUTH_SESSION_KEY),
    accounts.readAccounts(),
  ])
  const auth = context.auth()

  return async () => {
    // First: a stop in between must not sign in the account that did not make it. On a full disk,
    // where nothing has changed, this would be the one write that fails.
    const isOther = !isDeepStrictEqual(await kv.get(AUTH_ID_KEY), identity)
    if (isOther || session === null) await kv.remove(AUTH_SESSION_KEY)
    await accounts.flushAccounts().catch(() => {
      console.warn('[desktop-accounts] replacing failed list write')
    })
    await requireWrites([
      accounts.replaceAccounts(saved),
      identity === null ? kv.remove(AUTH_ID_KEY) : kv.set(AUTH_ID_KEY, identity),
    ])
    context.setCurrentIdentity(auth.loggedIn ? auth.did : null)
    context.assignAuth(auth)
    context.emitAuth()
    if (session !== null) await kv.set(AUTH_SESSION_KEY, session)
  }
}

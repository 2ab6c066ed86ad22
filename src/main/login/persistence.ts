import {
  AUTH_ID_KEY,
  AUTH_SESSION_KEY,
  type IdentityContext,
  type SavedAccounts,
  type SavedIdentity,
} from '@quorl/app-core/domains/identity/accounts'
import type { Kv } from '@quorl/app-core/storage'
import { DesktopSessionError } from '../owner/index.ts'

const ACCOUNTS_KEY = 'auth.accounts.v1'

/** Waits for all of them: a restart has to find what the user has been told. */
export async function requireWrites(writes: readonly Promise<unknown>[]): Promise<void> {
  const outcomes = await Promise.allSettled(writes)
  if (outcomes.some(({ status }) => status === 'rejected')) {
    throw new DesktopSessionError('ERR_IDENTITY_PERSIST')
  }
}

export const saveAccounts = (kv: Kv, accounts: readonly SavedIdentity[]): Promise<void> =>
  kv.set(ACCOUNTS_KEY, accounts)

/** Notes who is signed in and which accounts are saved. The function given back returns to that. */
export async function noteSignIn(
  context: IdentityContext,
  kv: Kv,
  accounts: SavedAccounts,
): Promise<() => Promise<void>> {
  const [identity, session] = await Promise.all([kv.get(AUTH_ID_KEY), kv.get(AUTH_SESSION_KEY)])
  const auth = context.auth()
  const saved = accounts.listAccounts()

  return async () => {
    // First: a stop in between must not sign in the account that did not make it.
    await kv.remove(AUTH_SESSION_KEY)
    await accounts.flushAccounts().catch(() => {
      console.warn('[desktop-accounts] replacing failed list write')
    })
    await requireWrites([
      saveAccounts(kv, saved),
      identity === null ? kv.remove(AUTH_ID_KEY) : kv.set(AUTH_ID_KEY, identity),
    ])
    await accounts.hydrateAccounts(auth.loggedIn ? auth : null)
    context.assignAuth(auth)
    context.emitAuth()
    if (session !== null) await kv.set(AUTH_SESSION_KEY, session)
  }
}

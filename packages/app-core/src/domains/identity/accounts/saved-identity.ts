import { asRecord, didHex, type WalletCreationChain, type WalletId } from '../../../lib/index.ts'

export type SignInMethod = 'google' | 'apple' | 'wallet' | 'restore'

/** How an account signs in, as far as people see it. */
export interface AccountOrigin {
  readonly method?: SignInMethod
  /** An e-mail address, or the address of a wallet. */
  readonly owner?: string
  readonly walletId?: WalletId
  readonly creationChain?: WalletCreationChain
}

/** An account as the installation remembers it. */
export interface SavedIdentity extends AccountOrigin {
  readonly did: string
}

/** The preference that holds the `SavedIdentity` of whoever signed in last. */
export const AUTH_ID_KEY = 'auth.identity.v1'
/** The preference that is true while that account is signed in. */
export const AUTH_SESSION_KEY = 'auth.session.v1'

/** Only the DID decides anything; the other fields are shown, and pass as they were stored. */
export function isSavedIdentity(value: unknown): value is SavedIdentity {
  const { did } = asRecord(value)
  return typeof did === 'string' && did !== ''
}

export const isSameAccount = (a: string, b: string): boolean => didHex(a) === didHex(b)

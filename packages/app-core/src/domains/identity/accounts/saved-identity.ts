import type { WalletCreationChain, WalletId } from '../../../lib/index.ts'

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

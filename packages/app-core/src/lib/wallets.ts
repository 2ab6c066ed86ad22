const WALLET_IDS = ['metamask', 'okx', 'trust', 'coinbase'] as const

/** A wallet that people can sign in with. */
export type WalletId = (typeof WALLET_IDS)[number]

export const isWalletId = (x: unknown): x is WalletId => WALLET_IDS.some((id) => id === x)

const CREATION_CHAINS = ['ETH', 'BSC', 'Polygon'] as const

/** The chain on which a wallet's account was created. */
export type WalletCreationChain = (typeof CREATION_CHAINS)[number]

export const isWalletCreationChain = (x: unknown): x is WalletCreationChain =>
  CREATION_CHAINS.some((chain) => chain === x)

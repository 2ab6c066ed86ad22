const WALLET_IDS = ['metamask', 'okx', 'trust', 'coinbase'] as const

/** A wallet that people can sign in with. */
export type WalletId = (typeof WALLET_IDS)[number]

export const isWalletId = (x: unknown): x is WalletId => WALLET_IDS.some((id) => id === x)

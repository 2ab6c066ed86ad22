/** Signing in, and what all accounts of the program share. */
export { createLoginServices, type LoginServices } from './login-services.ts'
export type { AttachConversations } from './login-source.ts'
export type { PairLoginDeps, PairOfferSecrets } from './pairing.ts'

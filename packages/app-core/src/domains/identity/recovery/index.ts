/** Getting an account back by its login, and what a wallet's account remembers of its chains. */
export {
  createRecovery,
  type IdentityRecovery,
  type RecoveredIdentity,
  type RecoveredSession,
  type RecoveryPorts,
} from './create-recovery.ts'
export { type LoginMaterial, type OidcLogin, oidcLogin, type WalletLogin } from './logins.ts'
export { createWalletIdentity, type WalletIdentity } from './wallet-identity.ts'
export {
  createWalletNetworks,
  type DetectedNetwork,
  type NetworkEnv,
  type WalletNetworks,
} from './wallet-networks.ts'

/** Signing in, and what all accounts of the program share. */
export {
  createLoginServices,
  type LoginServices,
  type LoginServicesOptions,
} from './login-services.ts'
export type { AttachConversations } from './login-source.ts'
export type { NetworkPorts } from './network.ts'
export type { PairLoginDeps, PairOfferSecrets } from './pairing.ts'
export type { SettingsAuthorization, TransferGuard } from './settings-authorization.ts'

/** Getting the key of an account's backup from the nodes that keep its shares. */
export {
  createThresholdClient,
  type ThresholdClient,
  type ThresholdNode,
} from './client.ts'
export type { OidcGate, WalletGate, WalletSigner } from './gates.ts'
export { createThresholdDiscovery } from './srv.ts'

/** Getting the key of an account's backup from the nodes that keep its shares. */
export {
  createThresholdClient,
  type ThresholdClient,
  type ThresholdMeta,
  type ThresholdNode,
} from './client.ts'
export type { OidcGate, OidcGateInput, WalletGate, WalletSigner } from './gates.ts'
export { createThresholdDiscovery, DNS_RESOLVERS } from './srv.ts'

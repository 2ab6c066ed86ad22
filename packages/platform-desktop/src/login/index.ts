/** Signing in with Google, Apple or a wallet: through the browser, app links and WalletConnect. */
export {
  type AppLink,
  type AppLinkOutcome,
  type AppLinkRouter,
  createAppLinkRouter,
  findAppLinkArgument,
  type LoginChannel,
  type ProtocolRegistrar,
  registerAppLinks,
} from './app-links.ts'
export {
  type BrowserAuth,
  type BrowserAuthConfig,
  type BrowserAuthPorts,
  type BrowserAuthResult,
  createBrowserAuth,
} from './browser-auth.ts'
export { type Capability, desktopIdentityCapabilities } from './capabilities.ts'
export {
  createWalletConnect,
  type WalletApproval,
  type WalletOptions,
  type WalletPairing,
  type WalletSession,
} from './wallet.ts'
export { loadSignClient, type WalletClient, type WalletClientFactory } from './wallet-client.ts'
export type { ProxyFor } from './wallet-relay-socket.ts'

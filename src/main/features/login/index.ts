/** Signing in by a code, a provider or a wallet, and the page's way to it. */
export type { ExternalAuthPorts } from './external/external-auth.ts'
export { createExternalLogins } from './external-logins.ts'
export { createLoginFeature, type LoginPorts } from './login-servers.ts'
export { createPairLogin, type PairLogin } from './pair-login.ts'
export type { SettingsLogin, SettingsVisit } from './settings-login.ts'

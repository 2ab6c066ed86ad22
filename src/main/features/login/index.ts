/** Signing in by a code, and the page's way to it. */
export { createLoginFeature, type LoginPorts } from './login-servers.ts'
export { createPairLogin, type PairLogin } from './pair-login.ts'

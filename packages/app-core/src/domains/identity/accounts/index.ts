/** The accounts of this installation, and which of them is signed in. */
export {
  type AuthState,
  createIdentityContext,
  type IdentityContext,
  identityContext,
} from './identity-context.ts'
export { type AccountLifecycle, createAccountLifecycle, type SwitchResult } from './lifecycle.ts'
export type { AccountLifecyclePorts, AccountSecrets } from './ports.ts'
export type { RemovalResult } from './removal.ts'
export { createAccounts, type SavedAccounts } from './saved-accounts.ts'
export type { AccountOrigin, SavedIdentity, SignInMethod } from './saved-identity.ts'
export { AUTH_ID_KEY, AUTH_SESSION_KEY } from './sign-in.ts'
export type { SignOutResult } from './sign-out.ts'
export { createTwoFactor, type TwoFactor } from './two-factor.ts'

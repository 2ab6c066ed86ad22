/** The accounts of this installation, and which of them is signed in. */
export {
  type AuthState,
  createIdentityContext,
  type IdentityContext,
  identityContext,
} from './identity-context.ts'
export { type AccountLifecycle, createAccountLifecycle, type SwitchResult } from './lifecycle.ts'
export { type AccountLifecyclePorts, type AccountSecrets, accountsPort } from './ports.ts'
export type { RemovalResult } from './removal.ts'
export { createAccounts, type SavedAccounts } from './saved-accounts.ts'
export {
  type AccountOrigin,
  AUTH_ID_KEY,
  AUTH_SESSION_KEY,
  type SavedIdentity,
  type SignInMethod,
} from './saved-identity.ts'
export type { SignOutResult } from './sign-out.ts'
export { createTwoFactor, type TwoFactor } from './two-factor.ts'

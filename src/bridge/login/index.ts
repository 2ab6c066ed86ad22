/** The ways to sign in. */
export {
  type ExternalLoginClient,
  type ExternalLoginState,
  isExternalLoginRequest,
  type LoginChannel,
  type LoginFailure,
  type PasswordPrompt,
  parseExternalLoginRequest,
} from './external-login.ts'
export {
  isPairLoginRequest,
  type PairLoginClient,
  type PairLoginState,
  parsePairLoginRequest,
} from './pair-login.ts'

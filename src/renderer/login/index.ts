/** The ways to an account: what the window shows while nobody is signed in, and its parts. */
export { BrandedQrImage } from './branded-qr-image.tsx'
export { DeviceRemovedPage } from './device-removed-page.tsx'
export { bindExternalLogin } from './external/external-login-binding.ts'
export {
  type ExternalLoginCommands,
  ExternalLoginPage,
} from './external/external-login-page.tsx'
export { LoginApplication } from './login-application.tsx'
export { LoginFailureDialog } from './login-failure-dialog.tsx'
export { LoginLayout } from './login-layout.tsx'
export { PairLoginQrCard } from './login-qr-card.tsx'
export {
  bindPairLogin,
  initialPairLoginView,
  type PairLoginView,
} from './pair-login-binding.ts'
export { PairLoginMethods } from './pair-login-methods.tsx'
export { WaitingPage } from './waiting-page.tsx'

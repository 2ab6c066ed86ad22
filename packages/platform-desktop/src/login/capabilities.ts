/**
 * Turns plain availability flags into answers for the page, with a reason attached to whatever is
 * missing.
 */
export type Capability =
  | { readonly available: true }
  | { readonly available: false; readonly reason: 'ERR_CAPABILITY_UNAVAILABLE' }

type Channels = Readonly<Record<'google' | 'apple' | 'wallet', { readonly available: boolean }>>

/**
 * The default makes `undefined` count as unavailable, so leaving out `channels` switches off
 * Google, Apple and wallet alike.
 */
const capability = (available = false): Capability =>
  available ? { available } : { available, reason: 'ERR_CAPABILITY_UNAVAILABLE' }

/** Which ways to sign in the page may offer. */
export const desktopIdentityCapabilities = (pairLoginAvailable = false, channels?: Channels) => ({
  pairLogin: capability(pairLoginAvailable),
  googleLogin: capability(channels?.google.available),
  appleLogin: capability(channels?.apple.available),
  walletLogin: capability(channels?.wallet.available),
})

/** Where the providers really are, and the program's names there as its build settings have them. */
export const GOOGLE = {
  pages: 'accounts.google.com',
  tokens: 'oauth2.googleapis.com',
  issuer: 'https://accounts.google.com',
  client: '000000000000-quorldesktop.apps.googleusercontent.com',
  redirect: 'com.tarnholm.kestro:/oauthredirect',
} as const

export const APPLE = {
  pages: 'appleid.apple.com',
  issuer: 'https://appleid.apple.com',
  client: 'com.tarnholm.kestro.services',
  /** Takes what Apple's page posts, and hands it to the program. */
  returnHost: 'quorl.example',
  returnPath: '/api/auth/apple/callback',
  redirect: 'kestroapp://apple-callback',
} as const

export const WALLET_RELAY = 'relay.walletconnect.org'

export const LOGIN_HOSTS: readonly string[] = [
  GOOGLE.pages,
  GOOGLE.tokens,
  APPLE.pages,
  APPLE.returnHost,
  WALLET_RELAY,
]

/** How the program is known to Google, Apple and wallets; whoever builds it puts their own here. */
export const GOOGLE_CLIENT_ID = '000000000000-quorldesktop.apps.googleusercontent.com'

export const GOOGLE_REDIRECT_URI = 'com.tarnholm.kestro:/oauthredirect'

export const APPLE_WEB_LOGIN = {
  servicesId: 'com.tarnholm.kestro.services',
  authorizeUrl: 'https://appleid.apple.com/auth/authorize',
  redirectUri: 'https://quorl.example/api/auth/apple/callback',
}

/** How the program is known to Google, Apple and wallets; whoever builds it puts their own here. */
export const GOOGLE_CLIENT_ID = '000000000000-quorldesktop.apps.googleusercontent.com'

export const GOOGLE_REDIRECT_URI = 'com.tarnholm.kestro:/oauthredirect'

export const APPLE_WEB_LOGIN = {
  servicesId: 'com.tarnholm.kestro.services',
  authorizeUrl: 'https://appleid.apple.com/auth/authorize',
  redirectUri: 'https://quorl.example/api/auth/apple/callback',
}

/** Of the relay by which wallets are reached. */
export const REOWN_PROJECT_ID = '00000000000000000000000000000000'

/** What a wallet shows its owner about the program. */
export const WALLET_APP_METADATA = {
  name: 'Quorl',
  description: 'Quorl 去中心化身份与加密聊天',
  url: 'https://quorl.example',
  icons: ['https://quorl.example/icon.png'],
}

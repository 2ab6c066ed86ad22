import {
  APPLE_WEB_LOGIN,
  GOOGLE_CLIENT_ID,
  GOOGLE_REDIRECT_URI,
  REOWN_PROJECT_ID,
  WALLET_APP_METADATA,
} from '@quorl/app-core/lib'
import {
  type AppLinkRouter,
  createBrowserAuth,
  createWalletConnect,
  loadSignClient,
  type ProxyFor,
} from '@quorl/platform-desktop/login'
import type { RecoveryProfile } from './recovery-profile.ts'

/** How a login leaves the program, and how it comes back. */
export interface ExternalAuthPorts {
  readonly appLinks: Pick<AppLinkRouter, 'expect'>
  /** In the person's browser. */
  openUrl(url: string): Promise<void>
  readonly proxyFor: ProxyFor
  readonly fetch: typeof globalThis.fetch
}

export type DesktopExternalAuth = ReturnType<typeof createDesktopExternalAuth>

/** The ways to sign in without a phone, under the names that Google, Apple and wallets know. */
export function createDesktopExternalAuth(
  { appLinks, openUrl, proxyFor, fetch }: ExternalAuthPorts,
  { appleAvailable, wallet }: Pick<RecoveryProfile, 'appleAvailable' | 'wallet'>,
) {
  const google = { clientId: GOOGLE_CLIENT_ID, redirectUri: GOOGLE_REDIRECT_URI }
  const connector = createWalletConnect(
    { projectId: REOWN_PROJECT_ID, metadata: WALLET_APP_METADATA, ...wallet },
    loadSignClient(proxyFor),
  )
  return {
    browser: createBrowserAuth(
      { google, apple: appleAvailable ? APPLE_WEB_LOGIN : null },
      {
        router: appLinks,
        openExternal: openUrl,
        fetch: (url, init) =>
          fetch(url, { ...init, credentials: 'omit', redirect: 'error', cache: 'no-store' }),
      },
    ),
    wallet: connector,
    /** Says goodbye to a wallet that is still connected. */
    dispose: connector.dispose,
  }
}

/*
 * Signs a user in through the system's browser and yields an ID token or a reason for its absence.
 * `begin` builds the provider's page, registers a waiter with the router under a fresh state,
 * opens the page and waits for the link. Google's link holds a code that is exchanged for a token,
 * Apple's holds the token. Either way the token must name this client and the caller's nonce
 * before it is handed out. Bad input throws from `begin`; later failures arrive as values in
 * `result`.
 */
import { createHash, randomBytes } from 'node:crypto'
import { asRecord, decodeJwtPayload } from '@quorl/app-core/lib'
import { CodeError } from '../lib/index.ts'
import { type AppLink, type AppLinkRouter, ID_TOKEN, type LoginChannel } from './app-links.ts'
import { exchangeGoogleCode, type Fetch } from './google-exchange.ts'
import { providerCode } from './provider-error.ts'

export interface BrowserAuthConfig {
  readonly google: { readonly clientId: string; readonly redirectUri: string }
  /**
   * `null` turns Apple off: `available` says no, its page is not accepted by `isAuthorizeUrl`, and
   * `begin` throws.
   */
  readonly apple: {
    readonly servicesId: string
    readonly authorizeUrl: string
    readonly redirectUri: string
  } | null
}

export interface BrowserAuthPorts {
  readonly router: Pick<AppLinkRouter, 'expect'>
  openExternal(url: string): Promise<void>
  /** Without cookies, cache and redirects. */
  readonly fetch: Fetch
  /**
   * Source of the state and the verifier; `randomBytes` serves when it is left out.
   */
  random?(length: number): Uint8Array
}

interface Failure {
  readonly reason: 'open-failed' | 'cancelled' | 'denied' | 'provider-error' | 'exchange-failed'
  readonly code?: string
  readonly status?: number
}

export type BrowserAuthResult =
  | { readonly ok: true; readonly channel: LoginChannel; readonly idToken: string }
  | ({ readonly ok: false; readonly channel: LoginChannel } & Failure)

/**
 * What differs between the providers. `tokenOf` gets the token out of the link, and `audience` is
 * the client that token has to name.
 */
interface Attempt {
  readonly url: string
  readonly audience: string
  tokenOf(link: AppLink, signal: AbortSignal): Promise<string | Failure>
}

export type BrowserAuth = ReturnType<typeof createBrowserAuth>

const GOOGLE_AUTHORIZE_URL = 'https://accounts.google.com/o/oauth2/v2/auth'
const NONCE = /^[A-Za-z0-9._~-]{1,128}$/

const MISMATCH: Failure = { reason: 'provider-error', code: 'token_mismatch' }

/**
 * The raw text picks the reason, while the code is narrowed to the known ones:
 * `user_cancelled_authorize` gives `denied` with `other_provider_error`.
 */
const refusal = (error: string): Failure => ({
  reason: /denied|cancel/.test(error) ? 'denied' : 'provider-error',
  code: providerCode(error),
})

const base64Url = (bytes: Uint8Array): string => Buffer.from(bytes).toString('base64url')

/** Whether the token is meant for this client and attempt. The services check its signature. */
function tokenMatches(idToken: string, audience: string, nonce: string): boolean {
  const claims = ID_TOKEN.test(idToken) ? asRecord(decodeJwtPayload(idToken)) : {}
  // `aud` may be a string or a list. `'a'` and `['a']` both give one entry and can match; `['a',
  // 'b']` leaves `'b'` in `others` and fails, and a missing claim gives `undefined`, which matches
  // no client.
  const [aud, ...others] = [claims.aud].flat()
  return aud === audience && others.length === 0 && claims.nonce === nonce
}

/** Logins with Google and Apple, in the system's browser. */
export function createBrowserAuth(config: BrowserAuthConfig, ports: BrowserAuthPorts) {
  const { google, apple } = config
  const { router, openExternal, fetch, random = randomBytes } = ports
  const pages = [GOOGLE_AUTHORIZE_URL, ...(apple ? [apple.authorizeUrl] : [])].map(
    (page) => new URL(page),
  )

  // Compares origin and path exactly and ignores the query, so the address of an attempt with its
  // parameters passes.
  function isAuthorizeUrl(text: string): boolean {
    if (!URL.canParse(text)) return false
    const { protocol, username, password, origin, pathname } = new URL(text)
    return (
      protocol === 'https:' &&
      !username &&
      !password &&
      pages.some((page) => page.origin === origin && page.pathname === pathname)
    )
  }

  function askGoogle(state: string, nonce: string): Attempt {
    const { clientId, redirectUri } = google
    // Stays in this closure until the exchange; the page gets its SHA-256 hash. 48 bytes make 64
    // characters.
    const verifier = base64Url(random(48))
    const query = new URLSearchParams({
      client_id: clientId,
      redirect_uri: redirectUri,
      response_type: 'code',
      scope: 'openid email profile',
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
      state,
      nonce,
    })
    return {
      url: `${GOOGLE_AUTHORIZE_URL}?${query}`,
      audience: clientId,
      async tokenOf({ result }, signal) {
        if (!('code' in result)) return { reason: 'provider-error', code: 'missing_code' }
        const request = { clientId, redirectUri, verifier, code: result.code }
        const outcome = await exchangeGoogleCode(fetch, request, signal)
        // Keeps the exchange's own code and, where there was a response, its status.
        return 'idToken' in outcome ? outcome.idToken : { reason: 'exchange-failed', ...outcome }
      },
    }
  }

  function askApple(state: string, nonce: string): Attempt {
    if (!apple) throw new CodeError('ERR_CAPABILITY_UNAVAILABLE')
    const query = new URLSearchParams({
      response_type: 'code id_token',
      response_mode: 'form_post',
      client_id: apple.servicesId,
      redirect_uri: apple.redirectUri,
      scope: 'name email',
      state,
      nonce,
    })
    // A real plus sign is already encoded as `%2B`, so each `+` left in the query stands for a
    // space.
    return {
      url: `${apple.authorizeUrl}?${query.toString().replaceAll('+', '%20')}`,
      audience: apple.servicesId,
      tokenOf: async ({ result }) => ('idToken' in result ? result.idToken : MISMATCH),
    }
  }

  return {
    available: (channel: LoginChannel): boolean => channel === 'google' || apple !== null,
    isAuthorizeUrl,

    /** The nonce has to come back inside the token. What goes wrong from here on is in the result. */
    begin(channel: LoginChannel, { nonce }: { readonly nonce: string }) {
      // 24 bytes make 32 base64url characters, within the 8 to 200 that the router accepts.
      const state = base64Url(random(24))
      const attempt = (channel === 'google' ? askGoogle : askApple)(state, nonce)
      if (!NONCE.test(nonce)) throw new CodeError('ERR_BROWSER_AUTH_NONCE')
      if (!isAuthorizeUrl(attempt.url)) throw new CodeError('ERR_BROWSER_AUTH_URL')
      // Comes after the checks, so that a throw leaves no waiter behind, and before the page
      // opens, so that a quick link finds one. It throws by itself when too many attempts wait.
      const waiter = router.expect(channel, state)
      const controller = new AbortController()
      const { signal } = controller
      // Cancelling the waiter looks the same to `finish` whoever does it; this flag keeps the two
      // reasons apart.
      let openFailed = false

      async function open(): Promise<void> {
        try {
          await openExternal(attempt.url)
        } catch (error) {
          const name = error instanceof Error ? error.name : typeof error
          console.warn('[desktop-browser-auth] open_failed', { channel, name })
          openFailed = true
          // Has no effect if the link has arrived meanwhile: the login then goes on although the
          // opener reported an error.
          waiter.cancel()
        }
      }

      async function finish(): Promise<string | Failure> {
        const link = await waiter.result.catch(() => undefined)
        if (!link) return { reason: openFailed ? 'open-failed' : 'cancelled' }
        if ('error' in link.result) return refusal(link.result.error)
        const token = await attempt.tokenOf(link, signal)
        // The caller's cancel aborts `signal`, the exchange's time limit does not, so a timeout
        // stays `exchange-failed`.
        if (channel === 'google' && signal.aborted) return { reason: 'cancelled' }
        if (typeof token !== 'string') return token
        return tokenMatches(token, attempt.audience, nonce) ? token : MISMATCH
      }

      async function run(): Promise<BrowserAuthResult> {
        void open() // the link may come back while the browser's start still counts as running
        const outcome = await finish()
        return typeof outcome === 'string'
          ? { ok: true, channel, idToken: outcome }
          : { ok: false, channel, ...outcome }
      }

      return {
        result: run(),
        // Covers both phases: the abort stops a running exchange, the waiter's cancel ends the
        // wait for a link. Whichever phase is over is left untouched.
        cancel(): void {
          controller.abort()
          waiter.cancel()
        },
      }
    },
  }
}

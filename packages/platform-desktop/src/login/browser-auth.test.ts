/*
 * Runs whole logins against a real router, with a recorded browser and a mocked `fetch`. `begin`
 * opens the page, the test reads the state from the recorded address and sends a link back through
 * `returnTo`, and the attempt's result shows what came of it. For Google the mocked token endpoint
 * answers in between; for Apple the link itself carries the token. The later tests cover timeouts,
 * cancelling, the check of addresses and the list of capabilities.
 */
import { createHash } from 'node:crypto'
import { afterEach, describe, expect, it, vi } from 'vitest'
import {
  type BrowserAuthPorts,
  createAppLinkRouter,
  createBrowserAuth,
  desktopIdentityCapabilities,
} from './index.ts'

const NONCE = '123456789'
const CLIENT = 'client.example'
const SERVICE = 'com.example.services'

// One test below fakes the timers; restoring them here works even when that test fails halfway.
afterEach(() => vi.useRealTimers())

/**
 * Three base64url parts joined by dots, the shape that `ID_TOKEN` asks for. The signature is plain
 * filler, since this code compares claims and leaves signatures to the services.
 */
const token = (claims: object): string =>
  ['{}', JSON.stringify(claims), 'signature']
    .map((part) => Buffer.from(part).toString('base64url'))
    .join('.')

const GOOD = token({ aud: CLIENT, nonce: NONCE })

/** The browser's part: `open` gets the page's query, and may answer by link. */
function setUp(answer: () => Promise<Response> = async () => Response.json({ id_token: GOOD })) {
  const router = createAppLinkRouter()
  // Filled before `begin` returns, because the opener is called synchronously on the way. That is
  // why tests may read `opened[0]` without awaiting anything.
  const opened: URL[] = []
  const openExternal = vi.fn(async (url: string) => void opened.push(new URL(url)))
  const fetch = vi.fn<BrowserAuthPorts['fetch']>(answer)
  const auth = createBrowserAuth(
    {
      google: { clientId: CLIENT, redirectUri: 'com.tarnholm.kestro:/oauthredirect' },
      apple: {
        servicesId: SERVICE,
        authorizeUrl: 'https://apple.example/auth/authorize',
        redirectUri: 'https://quorl.example/callback',
      },
    },
    { router, openExternal, fetch },
  )
  // Answers the first opened page, so a test that begins several attempts cannot use it for the
  // later ones. `query` is spread last and could replace the state.
  const returnTo = (
    query: Record<string, string>,
    place = 'com.tarnholm.kestro:/oauthredirect',
  ) => {
    const state = opened[0].searchParams.get('state') ?? ''
    return router.deliver(`${place}?${new URLSearchParams({ state, ...query })}`)
  }
  return { auth, router, opened, openExternal, fetch, returnTo }
}

it('signs in with Google: the code goes back with the proof that it was asked for here', async () => {
  const { auth, opened, fetch, returnTo } = setUp()
  const { result } = auth.begin('google', { nonce: NONCE })
  const query = Object.fromEntries(opened[0].searchParams)
  expect(opened[0].href).toContain('https://accounts.google.com/o/oauth2/v2/auth?')
  expect(query).toMatchObject({
    client_id: CLIENT,
    response_type: 'code',
    scope: 'openid email profile',
    code_challenge_method: 'S256',
    nonce: NONCE,
  })
  returnTo({ code: 'the-code' })
  expect(await result).toEqual({ ok: true, channel: 'google', idToken: GOOD })

  // The call is there to inspect because the result, awaited above, depends on the exchange.
  const [url, init] = fetch.mock.calls[0]
  const body = new URLSearchParams(String(init.body))
  expect([url, body.get('code')]).toEqual(['https://oauth2.googleapis.com/token', 'the-code'])
  const verifier = body.get('code_verifier') ?? ''
  // 48 random bytes make 64 base64url characters, with no padding, as 48 divides by 3.
  expect(verifier).toHaveLength(64)
  // Recomputes the challenge from the verifier in the token request: the page saw the hash alone,
  // and the verifier appears first in the exchange.
  expect(createHash('sha256').update(verifier).digest('base64url')).toBe(query.code_challenge)
})

it('signs in with Apple by the token in the link', async () => {
  const { auth, opened, returnTo } = setUp()
  const { result } = auth.begin('apple', { nonce: NONCE })
  // `URLSearchParams` would write the space in `code id_token` as a plus sign; Apple's address
  // must carry `%20` instead.
  expect(opened[0].search).toContain('response_type=code%20id_token&response_mode=form_post')
  // An audience given as a list of one counts like a plain string.
  const idToken = token({ aud: [SERVICE], nonce: NONCE })
  returnTo({ id_token: idToken }, 'kestroapp://apple-callback')
  expect(await result).toEqual({ ok: true, channel: 'apple', idToken })
})

describe('takes no token', () => {
  it.each([
    ['for another client', { aud: 'other', nonce: NONCE }],
    ['for several clients', { aud: [CLIENT, 'other'], nonce: NONCE }],
    ['of another attempt', { aud: CLIENT, nonce: '987654321' }],
    ['without claims', []],
  ])('%s', async (_, claims) => {
    // The exchange itself succeeds in these cases, so the refusal comes from comparing the claims
    // with the client and the nonce.
    const { auth, returnTo } = setUp(async () => Response.json({ id_token: token(claims) }))
    const { result } = auth.begin('google', { nonce: NONCE })
    returnTo({ code: 'x' })
    expect(await result).toMatchObject({ reason: 'provider-error', code: 'token_mismatch' })
  })
})

// Reason and code are worked out separately. `user_cancelled_authorize` contains `cancel`, hence
// `denied`, but it is not among the known codes, hence `other_provider_error`.
it.each([
  ['access_denied', 'denied', 'access_denied'],
  ['user_cancelled_authorize', 'denied', 'other_provider_error'],
  ['server_error', 'provider-error', 'server_error'],
])('tells what the provider said: %s', async (error, reason, code) => {
  const { auth, returnTo } = setUp()
  const { result } = auth.begin('google', { nonce: NONCE })
  returnTo({ error })
  expect(await result).toEqual({ ok: false, channel: 'google', reason, code })
})

// A status appears where a response arrived. When `fetch` itself rejects, the code comes from the
// error's cause, or is `network_error` if there is none.
it.each([
  [
    'a refusal',
    async () => Response.json({ error: 'invalid_grant' }, { status: 400 }),
    { code: 'invalid_grant', status: 400 },
  ],
  ['no token', async () => Response.json({}), { code: 'missing_id_token', status: 200 }],
  [
    'no JSON',
    async () => new Response('<html>', { status: 502 }),
    { code: 'other_provider_error', status: 502 },
  ],
  [
    'no name server',
    () =>
      Promise.reject(
        new TypeError('fetch failed', { cause: Object.assign(new Error(), { code: 'ENOTFOUND' }) }),
      ),
    { code: 'ENOTFOUND' },
  ],
  ['no network', () => Promise.reject(new TypeError('fetch failed')), { code: 'network_error' }],
])('tells why the exchange failed: %s', async (_, answer, failure) => {
  const { auth, returnTo } = setUp(answer)
  const { result } = auth.begin('google', { nonce: NONCE })
  returnTo({ code: 'x' })
  expect(await result).toEqual({
    ok: false,
    channel: 'google',
    reason: 'exchange-failed',
    ...failure,
  })
})

describe('an attempt ends', () => {
  // Never answers and rejects once its signal aborts, as a real `fetch` would on a silent server.
  const untilAborted: BrowserAuthPorts['fetch'] = (_, { signal }) =>
    new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))

  it('with the exchange, after 20 seconds', async () => {
    // Must come before the link is delivered, or the exchange would set its limit on the real
    // clock.
    vi.useFakeTimers()
    const { auth, fetch, returnTo } = setUp()
    fetch.mockImplementation(untilAborted)
    const { result } = auth.begin('google', { nonce: NONCE })
    returnTo({ code: 'x' })
    // The async variant also lets pending promises run, which the attempt needs to get from the
    // link to the exchange and its timer.
    await vi.advanceTimersByTimeAsync(20_000)
    expect(await result).toMatchObject({ reason: 'exchange-failed', code: 'aborted' })
  })

  it('when it is cancelled while the browser has the word', async () => {
    const { auth, router } = setUp()
    const { result, cancel } = auth.begin('apple', { nonce: NONCE })
    cancel()
    expect(await result).toEqual({ ok: false, channel: 'apple', reason: 'cancelled' })
    // A waiter left behind would hold one of the router's eight places.
    expect(router.pending).toBe(0)
  })

  it('when it is cancelled during the exchange', async () => {
    const { auth, fetch, returnTo } = setUp()
    fetch.mockImplementation(untilAborted)
    const { result, cancel } = auth.begin('google', { nonce: NONCE })
    returnTo({ code: 'x' })
    // Without this wait the cancel would come before the request is under way, and the test would
    // miss the case it is named for.
    await vi.waitFor(() => expect(fetch).toHaveBeenCalled())
    cancel()
    // The exchange reports `aborted` here too, but a cancel by the caller takes precedence over
    // `exchange-failed`.
    expect(await result).toMatchObject({ reason: 'cancelled' })
  })

  it('where no browser opens', async () => {
    const { auth, router, openExternal } = setUp()
    openExternal.mockRejectedValue(new Error('xdg-open'))
    const { result } = auth.begin('google', { nonce: NONCE })
    // The same waiter is cancelled as in a cancel by the user; the reason alone tells the two
    // apart.
    expect(await result).toEqual({ ok: false, channel: 'google', reason: 'open-failed' })
    expect(router.pending).toBe(0)
  })
})

it('opens only the pages of the providers, with a sound nonce', () => {
  const { auth, opened } = setUp()
  expect(() => auth.begin('google', { nonce: 'a b' })).toThrow('ERR_BROWSER_AUTH_NONCE')
  // A bad nonce throws out of `begin` before any page is opened.
  expect(opened).toEqual([])
  // The first two pass, since a query does not matter. The others differ in protocol, user, path
  // or host, or are no address.
  expect(
    [
      'https://accounts.google.com/o/oauth2/v2/auth?x=1',
      'https://apple.example/auth/authorize',
      'http://accounts.google.com/o/oauth2/v2/auth',
      'https://user@accounts.google.com/o/oauth2/v2/auth',
      'https://accounts.google.com/o/oauth2/v2/auth/other',
      'https://evil.example/o/oauth2/v2/auth',
      'nonsense',
    ].filter(auth.isAuthorizeUrl),
  ).toHaveLength(2)
})

it('offers no sign-in that cannot be had', () => {
  const no = { available: false, reason: 'ERR_CAPABILITY_UNAVAILABLE' }
  const yes = { available: true }
  // Called without arguments, as when nothing is configured: what is not known to be available
  // counts as unavailable.
  expect(Object.values(desktopIdentityCapabilities())).toEqual([no, no, no, no])
  expect(
    desktopIdentityCapabilities(true, {
      google: yes,
      apple: { available: false },
      wallet: yes,
    }),
  ).toEqual({ pairLogin: yes, googleLogin: yes, appleLogin: no, walletLogin: yes })
})

/*
 * Plays logins against a local service network that answers at the providers' real addresses. The
 * first test goes through `createBrowserAuth` from page to token; the second speaks to the
 * authorize and token endpoints directly, to check that the network is as strict about codes as
 * the logins need.
 */
import {
  APPLE_WEB_LOGIN,
  decodeJwtPayload,
  GOOGLE_CLIENT_ID,
  GOOGLE_REDIRECT_URI,
} from '@quorl/app-core/lib'
import { type BrowserAnswer, newLogin, startServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished } from 'vitest'
import { createBrowserAuth } from './index.ts'
import { openLocalLogins } from './testing/local-logins.ts'

async function startLogins() {
  const net = await startServiceNetwork()
  // Vitest runs these hooks in reverse, so the logins close before the network they use.
  onTestFinished(net.close)
  const { appLinks: router, openUrl: openExternal, close } = await openLocalLogins(net)
  onTestFinished(close)
  const google = { clientId: GOOGLE_CLIENT_ID, redirectUri: GOOGLE_REDIRECT_URI }
  const auth = createBrowserAuth(
    { google, apple: APPLE_WEB_LOGIN },
    { router, fetch, openExternal },
  )
  return { net, auth }
}

it.each(['google', 'apple'] as const)('signs in with %s at its real address', async (channel) => {
  const { net, auth } = await startLogins()
  const login = newLogin(channel, 'alice')
  net.phone.createAccount(login)
  const result = await auth.begin(channel, { nonce: '123' }).result
  if (!result.ok) throw new Error(result.reason)
  expect(decodeJwtPayload(result.idToken)).toMatchObject({ sub: 'alice', iss: login.iss })

  // The same account and network serve all three attempts; what changes is how the browser
  // answers.
  net.state.browser = 'deny'
  const denied = await auth.begin(channel, { nonce: '123' }).result
  expect(denied).toMatchObject({ ok: false, reason: 'denied' })

  net.state.browser = 'silent' satisfies BrowserAnswer
  // With a silent browser no link would end the attempt, so the cancel has to.
  const { result: silence, cancel } = auth.begin(channel, { nonce: '123' })
  cancel()
  expect(await silence).toMatchObject({ ok: false, reason: 'cancelled' })
})

it('gives no token for a code that was used or asked for by others, and leads nowhere else', async () => {
  await startLogins()
  const verifier = 'v'.repeat(43)
  // Belongs to `verifier`: the exchange that expects 200 works with this pair, so change both
  // together.
  const challenge = '7w_YNF9DSfIdPf_pRjSq646_kPr-2-o9NAl16JGghdM'
  const common = { client_id: GOOGLE_CLIENT_ID, redirect_uri: GOOGLE_REDIRECT_URI }

  async function ask(): Promise<string> {
    const query = new URLSearchParams({
      ...common,
      response_type: 'code',
      scope: 'openid email',
      code_challenge: challenge,
      code_challenge_method: 'S256',
      state: 'state-123',
      nonce: '123',
    })
    const page = `https://accounts.google.com/o/oauth2/v2/auth?${query}`
    // The redirect is held back because the code is in its `location` header and the app's scheme
    // cannot be fetched.
    const { headers } = await fetch(page, { redirect: 'manual' })
    return new URL(headers.get('location') ?? '').searchParams.get('code') ?? ''
  }

  // `changed` is spread last, so a test can spoil one field of an otherwise good request.
  async function trade(code: string, changed: Record<string, string> = {}): Promise<number> {
    const form = { ...common, grant_type: 'authorization_code', code, code_verifier: verifier }
    const body = new URLSearchParams({ ...form, ...changed })
    return (await fetch('https://oauth2.googleapis.com/token', { method: 'POST', body })).status
  }

  const code = await ask()
  // The array is evaluated in order: the first trade uses the code up, the second is refused.
  expect([await trade(code), await trade(code)]).toEqual([200, 400])
  // A fresh code for each attempt, so that the refusal is due to the changed field and not to
  // reuse.
  expect(await trade(await ask(), { code_verifier: 'w'.repeat(43) })).toBe(400)
  expect(await trade(await ask(), { redirect_uri: 'https://example.org' })).toBe(400)
  // Global `fetch` goes through the local network too, and a host it does not serve fails.
  await expect(fetch('https://example.org')).rejects.toThrow()
})

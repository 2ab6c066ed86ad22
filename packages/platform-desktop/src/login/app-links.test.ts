/*
 * Exercises the app-link router, the search of the command line and the claiming of schemes, with
 * no browser or desktop shell. The router tests share one path: `expect` registers a kind and a
 * state, `deliver` parses a raw link and looks for that pair, and the returned outcome tells which
 * step ended it. The registrar is a pair of mocks, so its answers can disagree with each other.
 */
import { describe, expect, it, vi } from 'vitest'
import { createAppLinkRouter, findAppLinkArgument, registerAppLinks } from './index.ts'

const GOOGLE = 'com.tarnholm.kestro:/oauthredirect'
const APPLE = 'kestroapp://apple-callback'
const STATE = 'state-1234'

describe('a link', () => {
  it.each([
    ['google', `${GOOGLE}?state=${STATE}&code=4/0Ab`, { code: '4/0Ab' }],
    ['google', `${GOOGLE}?state=${STATE}&error=access_denied&code=x`, { error: 'access_denied' }],
    ['apple', `${APPLE}?state=${STATE}&id_token=a.b-_.c`, { idToken: 'a.b-_.c' }],
    [
      'apple',
      `${APPLE}/?state=${STATE}&code=x&error=user_cancelled_authorize`,
      { error: 'user_cancelled_authorize' },
    ],
  ] as const)('reaches the attempt that waits for it, once: %s %s', async (kind, link, result) => {
    const router = createAppLinkRouter()
    const waiter = router.expect(kind, STATE)
    // Well formed but with a state nobody waits for: it must not use up the waiter, or the next
    // line could not deliver.
    expect(router.deliver(link.replace(STATE, 'state-5678'))).toBe('unexpected')
    expect(router.deliver(link)).toBe('delivered')
    expect(router.deliver(link)).toBe('unexpected')
    // Cancelling after delivery changes nothing, because the router no longer holds this waiter;
    // the promise keeps the link.
    waiter.cancel()
    expect(await waiter.result).toEqual({ kind, state: STATE, result })
  })

  it.each([
    ['no text', 7],
    ['no URL', 'com.tarnholm.kestro'],
    ['another scheme', `https://apple-callback?state=${STATE}&id_token=a.b.c`],
    ['another place', `com.tarnholm.kestro:/other?state=${STATE}&code=x`],
    ['another host', `kestroapp://other?state=${STATE}&id_token=a.b.c`],
    ['a user', `kestroapp://user@apple-callback?state=${STATE}&id_token=a.b.c`],
    ['a fragment', `${GOOGLE}?state=${STATE}&code=x#y`],
    ['two states', `${GOOGLE}?state=${STATE}&state=${STATE}&code=x`],
    ['two codes', `${GOOGLE}?state=${STATE}&code=x&code=y`],
    ['a short state', `${GOOGLE}?state=1234567&code=x`],
    ['a code with a space', `${GOOGLE}?state=${STATE}&code=x+y`],
    ['a token of two parts', `${APPLE}?state=${STATE}&id_token=a.b`],
    ['an error in capitals', `${GOOGLE}?state=${STATE}&error=Denied&code=x`],
    ['no end', `${GOOGLE}?state=${STATE}&code=x&more=${'y'.repeat(8192)}`],
  ])('is refused with %s', (_, link) => {
    const router = createAppLinkRouter()
    // Both kinds wait under the very state the links carry, so a refusal can come from parsing
    // alone, and the count of 2 shows that no waiter was taken.
    router.expect('google', STATE)
    router.expect('apple', STATE)
    expect(router.deliver(link)).toBe('rejected')
    expect(router.pending).toBe(2)
  })
})

it('lets eight attempts wait, each under a name of its own', async () => {
  const router = createAppLinkRouter()
  const waiters = Array.from({ length: 8 }, (_, i) => router.expect('google', `${STATE}${i}`))
  // The router is full here, yet the duplicate is what gets reported, since that check runs before
  // the one for room. The malformed state below is caught earlier still.
  expect(() => router.expect('google', `${STATE}0`)).toThrow('ERR_APP_LINK_DUPLICATE')
  expect(() => router.expect('apple', STATE)).toThrow('ERR_APP_LINK_BUSY')
  expect(() => router.expect('apple', 'a b')).toThrow('ERR_APP_LINK_STATE')
  // One cancelled attempt makes room for the Apple one, so `dispose` finds eight again: seven from
  // Google and one from Apple.
  waiters[0].cancel()
  router.expect('apple', STATE)
  router.dispose()
  expect(router.pending).toBe(0)
  for (const { result } of waiters) await expect(result).rejects.toThrow('ERR_APP_LINK_CANCELLED')
})

it('finds the link among the arguments of a second start', () => {
  // Two links are present and the first wins.
  expect(findAppLinkArgument(['quorl', '--no-tray', APPLE, GOOGLE])).toBe(APPLE)
  // A scheme's name without its colon is no link.
  expect(findAppLinkArgument(['quorl', 'kestroapp'])).toBeNull()
})

it('claims the schemes for an installed program only', () => {
  const setAsDefaultProtocolClient = vi.fn(() => true)
  // Setting succeeds for both schemes, but asking back confirms one, so the other counts as
  // failed.
  const isDefaultProtocolClient = vi.fn((scheme: string) => scheme === 'kestroapp')
  const registrar = { setAsDefaultProtocolClient, isDefaultProtocolClient }
  expect(Object.values(registerAppLinks(registrar, false))).toEqual(['skipped', 'skipped'])
  expect(setAsDefaultProtocolClient).not.toHaveBeenCalled()
  expect(registerAppLinks(registrar, true)).toEqual({
    'com.tarnholm.kestro': 'failed',
    kestroapp: 'registered',
  })
  setAsDefaultProtocolClient.mockThrow(new Error('no desktop'))
  expect(Object.values(registerAppLinks(registrar, true))).toEqual(['failed', 'failed'])
})

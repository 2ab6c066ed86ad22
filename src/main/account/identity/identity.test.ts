/*
 * Exercises the way from one account to the next against a login source held in memory, with the
 * real owner and cores. `openIdentity` records each attach and close in `events`, and the order of
 * these entries is what most of the switching tests check. The source signs in to a real identity
 * context, since an account is accepted only if that context agrees with it. Tests replace a
 * single preparation through the `prepared` mock to make it slow, wrong or failing.
 */
import type { AppCore } from '@quorl/app-core/api'
import { createIdentityContext } from '@quorl/app-core/domains/identity/accounts'
import { BUILT_IN_SERVICES } from '@quorl/app-core/lib'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { createDesktopIdentity, type PreparedAccount } from './identity.ts'

/**
 * 32 digits from a to f or 0 to 9 are what `assertDid` accepts, so both names pass it.
 */
const [alice, bob] = ['a', 'b'].map((digit) => `did:vq:${digit.repeat(32)}`)

/** A login that keeps its accounts in memory. */
function openIdentity(saved: string | null = null) {
  const context = createIdentityContext()
  const events: string[] = []
  const prepared = vi.fn(
    async (did: string, _signal: AbortSignal): Promise<PreparedAccount> => ({
      identity: { did },
      ports: { config: BUILT_IN_SERVICES, log: { trace() {} } },
      attach: () => void events.push(`attach ${did}`),
      close: async () => void events.push(`close ${did}`),
    }),
  )
  // Login state and current identity are both set, because `assemble` compares each with the
  // wanted did and refuses the account if either differs.
  const signIn = (did: string) => {
    context.assignAuth({ loggedIn: true, did })
    context.setCurrentIdentity(did)
    return did
  }
  const restore = vi.fn(async () => saved && signIn(saved))
  const identity = createDesktopIdentity(
    { serverTimeNow: Date.now },
    {
      context,
      restore,
      // The context is signed in to the did that was asked for, even where `prepared` is made to
      // answer with another account.
      async prepare(did, signal) {
        signIn(did)
        return prepared(did, signal)
      },
    },
  )
  // A stop may be rejected after a test that spoiled the cleanup; that must not fail the test
  // afterwards.
  onTestFinished(() => identity.stop().catch(() => {}))
  const current = () => identity.owner.readLocal(identity.owner.session(), (core) => core)
  return { context, events, restore, prepared, identity, current }
}

beforeEach(() => {
  for (const method of ['info', 'warn'] as const) {
    vi.spyOn(console, method).mockImplementation(() => {})
  }
  // Vitest runs a function returned from `beforeEach` after the test, which brings the console
  // back.
  return () => vi.restoreAllMocks()
})

it('brings back the account of the last time, once', async () => {
  const { events, identity, current } = openIdentity(alice)
  // The first two calls share one pending restore, and the third returns at once because the
  // identity is initialized. Generation 1 and the single attach show that only one change took
  // place.
  await Promise.all([identity.initialize(), identity.initialize()])
  await identity.initialize()
  expect(identity.owner.session()).toEqual({ account: alice, generation: 1 })
  expect([current().currentDid(), events]).toEqual([alice, [`attach ${alice}`]])
})

it('lets a page that comes early wait for the account', async () => {
  const { identity } = openIdentity(alice)
  const initialized = identity.initialize()
  // Read while the restore is still running: the generation already belongs to the coming account,
  // and `connect` waits until its core is there.
  const { generation } = identity.owner.session()
  const session = await identity.owner.connect(generation, (_, bound) => bound)
  expect(session).toEqual({ account: alice, generation })
  await initialized
})

it('stands without an account where there is no service network', async () => {
  const identity = createDesktopIdentity({ serverTimeNow: Date.now })
  onTestFinished(identity.stop)
  // Being initialized is checked before anything else about the account, so even null is refused
  // here. Afterwards only a real account fails, for want of a source.
  await expect(identity.switchAccount(null)).rejects.toThrow('ERR_IDENTITY_NOT_READY')
  await identity.initialize()
  await expect(identity.switchAccount(alice)).rejects.toThrow('ERR_CAPABILITY_UNAVAILABLE')
  expect(identity.owner.readLocal(identity.owner.session(), (core) => core.currentDid())).toBe(null)
})

it('lets an account go before the next one comes, and signs out at the end', async () => {
  const { context, events, identity, current } = openIdentity(alice)
  await identity.initialize()
  const left: AppCore = current()
  await identity.switchAccount(bob)
  // The old core answers null as soon as its closing has begun, so whoever still holds it cannot
  // act as alice.
  expect([left.currentDid(), current().currentDid()]).toEqual([null, bob])
  await identity.switchAccount(null)
  expect(context.auth().loggedIn).toBe(false)
  await identity.transition({ select: async () => alice })
  await identity.stop()
  // Gives six entries, attach and close for alice, bob and alice again. Any overlap of two
  // accounts would change their order.
  const lives = [alice, bob, alice].flatMap((did) => [`attach ${did}`, `close ${did}`])
  expect(events).toEqual(lives)
  expect(context.auth()).toEqual({ loggedIn: false, did: '' })
  await expect(identity.switchAccount(bob)).rejects.toThrow('ERR_DESKTOP_STOPPED')
})

it('gives up an account that is slow to prepare when another one is wanted', async () => {
  const { events, prepared, identity, current } = openIdentity()
  await identity.initialize()
  // This direct call only makes an account to hand out later, but the mock counts it. The switch
  // to alice is thus the second call that is waited for below.
  const account = await prepared(alice, new AbortController().signal)
  const slow = Promise.withResolvers<PreparedAccount>()
  prepared.mockReturnValueOnce(slow.promise)

  const first = identity.switchAccount(alice)
  await vi.waitFor(() => expect(prepared).toHaveBeenCalledTimes(2))
  const second = identity.switchAccount(bob)
  // The last call is still alice's, since bob's preparation has not begun. Its signal is aborted
  // synchronously by the second switch, before alice's account arrives.
  expect(prepared.mock.lastCall?.[1].aborted).toBe(true)
  slow.resolve(account)

  await expect(first).rejects.toThrow('ERR_IDENTITY_SWITCH')
  await second
  // Alice is closed without ever being attached: `assemble` looks at the signal first, and closes
  // what was prepared when it is aborted.
  expect([current().currentDid(), events]).toEqual([bob, [`close ${alice}`, `attach ${bob}`]])
})

it('refuses an account that turns out to be another, and closes it', async () => {
  const { events, prepared, identity } = openIdentity()
  await identity.initialize()
  // Calling `prepared` directly leaves the context alone. In the transition the context then says
  // alice while the account says bob, which is the mismatch.
  const other = await prepared(bob, new AbortController().signal)
  prepared.mockResolvedValueOnce(other)
  await expect(identity.transition({ select: async () => alice })).rejects.toThrow(
    'ERR_IDENTITY_MISMATCH',
  )
  expect(events).toEqual([`close ${bob}`])
})

it('brings up nobody after an account that could not be closed', async () => {
  const { prepared, identity } = openIdentity()
  await identity.initialize()
  const account = await prepared(alice, new AbortController().signal)
  // The failed attach leads to a close, and the failed close marks the identity as leaking. From
  // then on `build` throws for every did, null included, so neither the rollback nor the later
  // switch can bring up a core.
  prepared.mockResolvedValueOnce({
    ...account,
    attach: () => Promise.reject(new Error('no')),
    close: () => Promise.reject(new Error('no')),
  })
  const change = { select: async () => alice, rollback: async () => null }
  await expect(identity.transition(change)).rejects.toThrow('ERR_IDENTITY_CLEANUP')
  await expect(identity.switchAccount(null)).rejects.toThrow('ERR_IDENTITY_SWITCH')
})

it('can be asked again when the saved account could not be read', async () => {
  const { restore, identity } = openIdentity(alice)
  // Too short for `assertDid`, so the restore fails before any account is prepared. The failed
  // attempt has used up generation 1, and the second one ends at 2.
  restore.mockResolvedValueOnce('did:vq:short')
  await expect(identity.initialize()).rejects.toThrow('ERR_IDENTITY_INITIALIZE')
  await identity.initialize()
  expect(identity.owner.session()).toEqual({ account: alice, generation: 2 })
})

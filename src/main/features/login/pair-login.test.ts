/*
 * Tests the phone login against a faked surrounding program, with fake timers that move both the
 * clock and the expiry checks. openPairLogin collects three traces: the phases that were
 * published, the listeners stopped and keys released, and the callbacks through which a test plays
 * the phone. Accepting and activating stay pending until a test settles them, which lets it step
 * in between any two stages of a sign-in.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { PairLoginDeps } from '../../account/devices/index.ts'
import { createPairLogin } from './pair-login.ts'

/**
 * Taken from the dependencies' own signatures, so a change there shows up here as a type error.
 */
type Receive = Parameters<PairLoginDeps['listen']>[1]
type Offered = ReturnType<PairLoginDeps['create']>
type Message = Parameters<Receive>[0]
type Verified = Awaited<ReturnType<PairLoginDeps['accept']>>

const LIFETIME_MS = 120_000
const grant = { ciphertext: 'grant' } as Message

/** The program around it: what it does is written down, and what takes time waits for the test. */
function openPairLogin(more: Partial<PairLoginDeps> = {}) {
  const done: string[] = []
  const phones: Receive[] = []
  const states: string[] = []
  const accepting = Promise.withResolvers<Verified>()
  const activating = Promise.withResolvers<void>()
  let offers = 0

  const deps: PairLoginDeps = {
    session: () => ({ account: null, generation: 1 }),
    now: Date.now,
    assertStart() {},
    canKeepSecrets: async () => true,
    create() {
      // Codes are numbered c1, c2 and so on, which tells in the traces whose listener or keys
      // went.
      const channelId = `c${++offers}`
      const offer = { channelId, expiry: Date.now() + LIFETIME_MS }
      return { offer, qr: `code ${channelId}`, secret: { channelId } } as Offered
    },
    async listen({ channelId }, receive) {
      // Stored as soon as listening is asked for, so phones[0] is there once start has resolved.
      phones.push(receive)
      return async () => void done.push(`stop ${channelId}`)
    },
    accept: () => accepting.promise,
    activate: () => activating.promise,
    release: ({ channelId }) => void done.push(`release ${channelId}`),
    ...more,
  }
  const login = createPairLogin(deps)
  // Subscribing delivers the current state at once, which is why the phases begin with "idle".
  login.subscribe((change) => {
    if (change.kind === 'snapshot') states.push(change.snapshot.data.phase)
  })
  return { login, done, phones, states, accepting, activating }
}

beforeEach(() => {
  // This has to precede openPairLogin, which picks up Date.now and must get the faked one.
  vi.useFakeTimers()
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Vitest runs the returned function after each test.
  return () => {
    vi.useRealTimers()
    warn.mockRestore()
  }
})

it('shows a code until it has expired, and another one to whoever knows of that', async () => {
  const { login, done, phones, states } = openPairLogin()
  const { attemptId } = await login.start()
  // Revision 0 is idle, 1 is creating and 2 is waiting-scan.
  expect(login.getSnapshot()).toMatchObject({ revision: 2, data: { qr: 'code c1' } })
  await vi.advanceTimersByTimeAsync(LIFETIME_MS)
  // The phone answers too late: the attempt is aborted by now, so the message is dropped and the
  // phase stays expired.
  phones[0]?.(grant)
  expect([login.getSnapshot().data, done]).toEqual([
    { phase: 'expired', attemptId },
    ['stop c1', 'release c1'],
  ])

  // An expired attempt remains the active one, so its id still allows a refresh while any other id
  // is refused.
  await expect(login.refresh('another')).rejects.toThrow('ERR_PAIR_ATTEMPT')
  const next = await login.refresh(attemptId)
  expect(next.attemptId).not.toBe(attemptId)
  await login.cancel(next.attemptId)
  expect(states).toEqual([
    'idle',
    'creating',
    'waiting-scan',
    'expired',
    'creating',
    'waiting-scan',
    'idle',
  ])
})

it('takes a code back that has expired while the computer slept', async () => {
  const { login, states } = openPairLogin()
  await login.start()
  // Moves the clock without firing timers. The next check, a second later, compares the expiry
  // with the clock and not just with the time it has counted down.
  vi.setSystemTime(Date.now() + LIFETIME_MS) // no timer runs any earlier for it
  await vi.advanceTimersByTimeAsync(1_000)
  expect(states.at(-1)).toBe('expired')
})

it('takes the first answer only, and lets nobody cut the sign-in off', async () => {
  const accept = vi.fn(async () => ({}) as Verified)
  const { login, phones, done, activating } = openPairLogin({ accept })
  const { attemptId } = await login.start()
  phones[0]?.(grant)
  // The second answer finds the attempt already handled and is ignored, so accept runs once.
  phones[0]?.(grant)
  await vi.advanceTimersByTimeAsync(LIFETIME_MS)
  // The expiry timer was cleared when activating began, so the code's whole lifetime can pass
  // without ending the attempt.
  expect([login.isActivating(), login.getSnapshot().data.phase]).toEqual([true, 'waiting-scan'])

  const cancelled = login.cancel(attemptId)
  // The expectation is attached before activating ends, so that the rejection never goes
  // unhandled. The cancel waits for that end and then finds the account signed in.
  const closed = expect(cancelled).rejects.toThrow('ERR_PAIR_ALREADY_AUTHENTICATED')
  activating.resolve()
  await closed
  expect(accept).toHaveBeenCalledOnce()
  expect([login.getSnapshot().data, done]).toEqual([
    { phase: 'authenticated', attemptId },
    ['stop c1', 'release c1'],
  ])
})

it('keeps the keys of a code that was replaced until nothing works with them', async () => {
  const { login, phones, done, accepting } = openPairLogin()
  await login.start()
  phones[0]?.(grant)
  await login.start()
  // Listening stops at once, but the first code's keys stay because accept is still working with
  // them.
  expect(done).toEqual(['stop c1'])
  accepting.resolve({} as Verified)
  await login.drain()
  // The late result belongs to a replaced attempt, so it releases c1's keys and leaves the second
  // code on show.
  expect([done, login.getSnapshot().data]).toEqual([
    ['stop c1', 'release c1'],
    expect.objectContaining({ qr: 'code c2' }),
  ])
})

it.each([
  ['ERR_IDENTITY_MISMATCH', { phase: 'failed', error: { code: 'ERR_PAIR_AUTHORIZATION' } }],
  ['ERR_LOGIN_SWITCH_CANCELLED', { phase: 'idle' }],
])('ends after %s', async (code, state) => {
  // Must be called however the attempt ends, on failure as well as on cancelling.
  const finishEnrollment = vi.fn()
  const { login, phones, accepting } = openPairLogin({ finishEnrollment })
  await login.start()
  phones[0]?.(grant)
  // The code has to be a property, since the login tells a cancelled switch by it. The other code
  // is replaced by ERR_PAIR_AUTHORIZATION before the page sees it.
  accepting.reject(Object.assign(new Error(code), { code }))
  await login.drain()
  expect(login.getSnapshot().data).toMatchObject(state)
  expect(finishEnrollment).toHaveBeenCalledOnce()
})

// An error without a code becomes ERR_PAIR_CREATE, while missing secure storage keeps its own
// code. Either way the caller gets a rejection and the state turns to failed.
it.each<[string, Partial<PairLoginDeps>]>([
  ['ERR_PAIR_CREATE', { create: vi.fn().mockThrow(new Error('no randomness')) }],
  ['ERR_SECURE_STORAGE_UNAVAILABLE', { canKeepSecrets: async () => false }],
])('says so when no code can be made: %s', async (code, deps) => {
  const { login } = openPairLogin(deps)
  await expect(login.start()).rejects.toThrow(code)
  expect(login.getSnapshot().data).toMatchObject({ phase: 'failed', error: { code } })
})

it('leads to no browser or wallet either where the keys could not be kept', async () => {
  const { login } = openPairLogin({ canKeepSecrets: async () => false })
  await expect(login.leaveForExternal()).rejects.toThrow('ERR_SECURE_STORAGE_UNAVAILABLE')
})

it('ends a listener that opens only after its code has gone', async () => {
  const listening = Promise.withResolvers<() => Promise<void>>()
  const { login } = openPairLogin({ listen: () => listening.promise })
  const { attemptId } = await login.start()
  await login.cancel(attemptId)
  const stop = vi.fn(async () => {})
  // At the cancel there was nothing to stop yet. The listener arrives now, finds its attempt no
  // longer current and is closed.
  listening.resolve(stop)
  await login.drain()
  expect(stop).toHaveBeenCalledOnce()
})

it('gives way to another way of signing in, whatever is waiting for its turn', async () => {
  const { login, done } = openPairLogin()
  const { attemptId } = await login.start()
  // The refresh remembers the number of departures when it is called. Leaving raises that number,
  // so the refresh gives up and makes no second code.
  const next = expect(login.refresh(attemptId)).rejects.toThrow('ERR_PAIR_ATTEMPT')
  await login.leaveForExternal()
  await next
  expect([login.getSnapshot().data, done]).toEqual([{ phase: 'idle' }, ['stop c1', 'release c1']])
})

it('ends in silence with the program', async () => {
  const { login, done, states } = openPairLogin()
  await login.start()
  await login.dispose()
  await expect(login.start()).rejects.toThrow('ERR_DESKTOP_STOPPED')
  // Keys and listener are gone, yet the last phase heard is still waiting-scan, because nothing is
  // published once disposal has begun.
  expect([states.at(-1), done]).toEqual(['waiting-scan', ['stop c1', 'release c1']])
})

import { beforeEach, expect, it, vi } from 'vitest'
import { createPairLogin, type PairLoginDeps } from './pair-login.ts'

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
    create() {
      // Counts up, so entries tell the codes apart: the first offer is c1, shown as "code c1", and
      // ends as "stop c1" and "release c1".
      const channelId = `c${++offers}`
      const offer = { channelId, expiry: Date.now() + LIFETIME_MS }
      return { offer, qr: `code ${channelId}`, secret: { channelId } } as Offered
    },
    async listen({ channelId }, receive) {
      // Keeps the callback, by which the test can send a message as the phone would.
      phones.push(receive)
      return async () => void done.push(`stop ${channelId}`)
    },
    accept: () => accepting.promise,
    activate: () => activating.promise,
    release: ({ channelId }) => void done.push(`release ${channelId}`),
    ...more,
  }
  const login = createPairLogin(deps)
  login.subscribe((change) => {
    if (change.kind === 'snapshot') states.push(change.snapshot.data.phase)
  })
  return { login, done, phones, states, accepting, activating }
}

beforeEach(() => {
  // Date.now is faked along with the timers, so an offer's 120 seconds pass when the test moves
  // the clock.
  vi.useFakeTimers()
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Vitest runs the returned function after the test.
  return () => {
    vi.useRealTimers()
    warn.mockRestore()
  }
})

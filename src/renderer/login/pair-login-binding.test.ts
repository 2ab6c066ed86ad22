/*
 * Checks how bindPairLogin turns the snapshots and answers of the main process into views. Each
 * test starts from bind, and most publish states through the fake query and settle the pending
 * requests by hand, so that they decide which of the two comes first. The last view received
 * stands for what the page would show, and the cancelled list for the attempts that were given up.
 */
import { expect, it, vi } from 'vitest'
import type { BridgeResult } from '../../bridge/index.ts'
import type { PairLoginState } from '../../bridge/login/index.ts'
import { fakeQuery } from '../testing/fake-query.ts'
import { bindPairLogin, type PairLoginView } from './pair-login-binding.ts'

type Started = BridgeResult<{ readonly attemptId: string }>

const failure = (code: `ERR_${string}`): Started => ({ ok: false, error: { code } })

/** The main process, as the test plays it. Each request waits for its answer. */
function bind(first: PairLoginState = { phase: 'idle' }, available = true) {
  const query = fakeQuery<PairLoginState>({ account: null, generation: 1 }, first)
  // Filled when the binding calls start or refresh, both of which are ask; a test answers them by
  // index.
  const requests: PromiseWithResolvers<Started>[] = []
  const cancelled: string[] = []
  const views: PairLoginView[] = []

  const ask = () => {
    const request = Promise.withResolvers<Started>()
    requests.push(request)
    return request.promise
  }
  const binding = bindPairLogin(
    {
      ...query,
      capability: available ? { available } : { available, code: 'ERR_CAPABILITY_UNAVAILABLE' },
      start: ask,
      refresh: ask,
      // The code is one that the binding takes for settled, so a cancel in a test logs no warning.
      async cancel(attemptId) {
        cancelled.push(attemptId)
        return { ok: false, error: { code: 'ERR_PAIR_ATTEMPT' } }
      },
    },
    (view) => views.push(view),
  )

  return {
    ...binding,
    query,
    requests,
    cancelled,
    view: () => views.at(-1),
    // A press reaches the API some microtasks later, after the binding's queue and the readiness
    // of the query, so tests wait for the count before they touch a request.
    asked: (count: number) =>
      vi.waitFor(() => expect(requests).toHaveLength(count), { interval: 0 }),
  }
}

const waiting = (attemptId: string): PairLoginState => ({
  phase: 'waiting-scan',
  attemptId,
  qr: `offer of ${attemptId}`,
  expiresAt: 0,
})

it.each<[string, PairLoginState, Partial<PairLoginView>]>([
  ['nothing', { phase: 'idle' }, { screen: 'welcome' }],
  ['a finished attempt', { phase: 'authenticated', attemptId: 'a' }, { screen: 'welcome' }],
  ['a running attempt', waiting('a'), { screen: 'pair', qr: 'offer of a' }],
])('opens on what the program shows already: %s', (_, state, expected) => {
  expect(bind(state).view()).toMatchObject(expected)
})

it('keeps the code under what became of its attempt, and no other', async () => {
  const login = bind()
  const started = login.start()
  await login.asked(1)
  const shown = (state: PairLoginState) => {
    login.query.publish(state)
    return login.view()?.qr
  }

  // The expired state of 'a' keeps the code drawn, as the attempt is the same; that of 'b' has
  // another id, so the code goes.
  expect([
    shown({ phase: 'creating', attemptId: 'a' }),
    shown(waiting('a')),
    shown({ phase: 'expired', attemptId: 'a' }),
    shown({ phase: 'expired', attemptId: 'b' }),
  ]).toEqual([undefined, 'offer of a', 'offer of a', undefined])
  login.requests[0].resolve({ ok: true, value: { attemptId: 'a' } })
  await started
})

it('stays for its own attempt while one that somebody else has begun comes to its end', async () => {
  const login = bind()
  const started = login.start()
  await login.asked(1)
  // The idle state ends the attempt of others while refreshPending is still true, so the page
  // stays on 'pair' and goes on listening for 'a'.
  for (const state of [waiting('of others'), { phase: 'idle' } as const, waiting('a')]) {
    login.query.publish(state)
    expect(login.view()?.screen).toBe('pair')
  }
  login.requests[0].resolve({ ok: true, value: { attemptId: 'a' } })
  await started
  expect(login.view()).toMatchObject({ qr: 'offer of a', refreshPending: false })
})

it('sends one request for two presses, and a refresh for the expired code alone', async () => {
  const login = bind()
  // The second press finds refreshPending set and returns without a request.
  const presses = [login.start(), login.start()]
  await login.asked(1)
  login.query.publish(waiting('a'))
  login.requests[0].resolve({ ok: true, value: { attemptId: 'a' } })
  await Promise.all(presses)

  // Nothing is sent here, as 'a' still waits for its scan, nor below for 'b', which isn't the
  // expired attempt.
  await login.refresh('a')
  login.query.publish({ phase: 'expired', attemptId: 'a' })
  await login.refresh('b')
  expect(login.requests).toHaveLength(1)

  void login.refresh('a')
  await login.asked(2)
  expect(login.view()).toMatchObject({ refreshPending: true, qr: 'offer of a' })
})

it('cancels what was started for somebody who has left', async () => {
  const login = bind()
  const started = login.start()
  await login.asked(1)
  login.query.publish({ phase: 'creating', attemptId: 'a' })

  // The state on show belongs to attempt 'a', so back() cancels it at once and restores the
  // initial view. The snapshot that follows is ignored.
  login.back()
  expect(login.view()).toMatchObject({ screen: 'welcome', state: { phase: 'idle' } })
  login.query.publish(waiting('a'))
  login.requests[0].resolve({ ok: true, value: { attemptId: 'a' } })
  await started

  // The first 'a' comes from back(), the second from the late answer, a success for a request that
  // had become stale by then.
  expect(login.cancelled).toEqual(['a', 'a'])
  expect(login.view()).toMatchObject({ screen: 'welcome', refreshPending: false })
})

it('tells a failure once, whichever way it comes first', async () => {
  const login = bind()
  const started = login.start()
  await login.asked(1)
  login.query.publish({ phase: 'failed', attemptId: 'a', error: { code: 'ERR_PAIR_CREATE' } })
  login.dismissFailure()
  // The snapshot has told this failure and the dialog has been closed since, so the answer must
  // not open it again.
  login.requests[0].resolve(failure('ERR_PAIR_CREATE'))
  await started
  expect(login.view()).toMatchObject({ failureOpen: false, refreshPending: false })

  const again = login.start()
  await login.asked(2)
  // Moves the state on from the earlier failure to 'creating'. No snapshot then tells of the
  // second failure, so its answer has to open the dialog.
  login.query.publish({ phase: 'creating', attemptId: 'b' })
  login.requests[1].resolve(failure('ERR_PAIR_TRANSPORT'))
  await again
  expect(login.view()).toMatchObject({ failureOpen: true, refreshPending: false })
})

it('gives a new code in place of one that has failed, or says that this failed too', async () => {
  const login = bind(waiting('a'))
  login.query.publish({
    phase: 'failed',
    attemptId: 'a',
    error: { code: 'ERR_PAIR_AUTHORIZATION' },
  })
  login.dismissFailure()
  const renewed = login.refresh('a')
  await login.asked(1)
  // The state is still the same object as before the request, so the old failure doesn't count as
  // having told this one.
  login.requests[0].resolve(failure('ERR_PAIR_TRANSPORT'))
  await renewed
  expect(login.view()).toMatchObject({ failureOpen: true, refreshPending: false })
})

it('says at once that signing in is not to be had', async () => {
  const login = bind({ phase: 'idle' }, false)
  await login.start()
  expect(login.view()).toMatchObject({ screen: 'pair', failureOpen: true })
  // Without the capability, the request stops before it calls start, so none is recorded.
  expect(login.requests).toEqual([])
})

it('cancels its attempt when the page goes, and says no more', async () => {
  const login = bind(waiting('a'))
  const last = login.view()

  login.dispose()
  login.dispose()
  login.back()
  await login.start()

  // One cancel, though dispose ran twice and back once: the later calls return at the disposed
  // flag.
  expect(login.cancelled).toEqual(['a'])
  // Compares identity, not content: no further view has been received since.
  expect(login.view()).toBe(last)
})

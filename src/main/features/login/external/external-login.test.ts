/*
 * Runs the external login flow against fakes for the browser, the wallet, the restore and the
 * account. `openFlow` puts each pending answer in a list, and a test settles the newest one when
 * it wants the flow to go on. Time is faked too, so deadlines pass only when a test advances the
 * clock. What the page would see is collected as short strings in `states`, and the tests compare
 * these with the calls that reached the fakes.
 */
import type {
  BrowserAuthResult,
  WalletApproval,
  WalletSession,
} from '@quorl/platform-desktop/login'
import { beforeEach, expect, it, vi } from 'vitest'
import type { ExternalLoginState, LoginChannel } from '../../../../bridge/login/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { createExternalLoginFlow, type ExternalLoginPorts } from './external-login.ts'
import type { RecoveryCredential } from './login-recovery.ts'
import type { RecoveredLogin, RecoveryResult, RecoveryRun } from './restoring.ts'

const MINUTE = 60_000
const LOGIN = { identity: { did: 'alice' } } as RecoveredLogin
/** The user, the services and the account are the test. What expires does so after ten minutes. */
function openFlow(more: Partial<ExternalLoginPorts> = {}) {
  const browser: PromiseWithResolvers<BrowserAuthResult>[] = []
  const approvals: PromiseWithResolvers<WalletApproval>[] = []
  const signatures: PromiseWithResolvers<void>[] = []
  const restores: (PromiseWithResolvers<RecoveryResult> & { run: RecoveryRun })[] = []
  const states: string[] = []
  const disposed = vi.fn()
  const left = vi.fn(async (_what: string) => {})
  const wallet = { disconnect: () => left('wallet') } as WalletSession

  // Each call adds an entry that stays in the list, so the length also tells how often something
  // was asked for.
  function waitIn<T>(list: PromiseWithResolvers<T>[]): Promise<T> {
    const waiting = Promise.withResolvers<T>()
    list.push(waiting)
    return waiting.promise
  }

  function credential(expiresAt?: number): RecoveryCredential {
    let isSpent = false
    return {
      expiresAt,
      // A credential with an expiry can be used again until then, one without it only once. The
      // browser's is of the first kind and the wallet's of the second, which is why only a wallet
      // has to sign again for a password.
      get usable() {
        return expiresAt === undefined ? !isSpent : Date.now() < expiresAt
      },
      dispose: disposed,
      recover(run) {
        isSpent = true
        const restore = { ...Promise.withResolvers<RecoveryResult>(), run }
        restores.push(restore)
        return restore.promise
      },
    }
  }

  // A mock, so that a test can put a relay in its place that never answers.
  const connect = vi.fn<ExternalLoginPorts['auth']['wallet']['begin']>(async () => ({
    uri: 'wc:1',
    approval: waitIn(approvals),
    cancel: () => left('code'),
  }))
  const ports: ExternalLoginPorts = {
    auth: {
      browser: {
        available: (channel) => channel !== 'apple',
        isAuthorizeUrl: () => true,
        begin: () => ({ result: waitIn(browser), cancel: () => void left('browser') }),
      },
      wallet: {
        begin: connect,
        dispose: async () => {},
      },
    },
    recovery: {
      prepareBrowser: () => ({
        nonce: '1',
        // The ten minutes count from the provider's answer and not from the start of the attempt.
        credential: () => credential(Date.now() + 10 * MINUTE),
        dispose() {},
      }),
      async authorizeWallet() {
        await waitIn(signatures)
        return credential()
      },
    },
    session: () => ({ account: null, generation: 1 }),
    now: Date.now,
    canStart: () => true,
    activate: async () => 'signed-in',
    ...more,
  }
  const flow = createExternalLoginFlow(ports)

  // A failure is shown by its reason alone, a password prompt by its status and notice, such as
  // "password: input signature-timeout". The trim is for prompts without a notice.
  function summarise(state: ExternalLoginState): string {
    if (state.phase === 'failed') return state.reason
    if (state.phase !== 'password') return state.phase
    const notice = 'notice' in state.prompt ? state.prompt.notice : ''
    return `password: ${state.prompt.status} ${notice}`.trim()
  }
  // The current snapshot arrives upon subscribing, so `states` begins with "idle". Several tests
  // cut that off with `slice(1)`.
  flow.subscribe((change) => {
    if (change.kind === 'snapshot') states.push(summarise(change.snapshot.data))
  })

  // Throws where the flow refuses to start, so that a test stops there and not at some later
  // expectation.
  function begin(channel: LoginChannel): string {
    const started = flow.start({ channel })
    if (!started.ok) throw new Error(started.error.code)
    return started.value.attemptId
  }

  return {
    flow,
    states,
    disposed,
    left,
    connect,
    begin,
    now: () => states.at(-1),
    restores,
    signatures,
    browser,

    /** The provider's page leads back. */
    async agree(): Promise<void> {
      browser.at(-1)?.resolve({ ok: true, channel: 'google', idToken: 'token' })
      // Advancing by nothing lets the pending promise callbacks run, without bringing a deadline
      // nearer.
      await vi.advanceTimersByTimeAsync(0)
    },

    async approve(): Promise<void> {
      // Lets the connector answer first, so that the flow has shown its code before the approval
      // comes.
      await vi.advanceTimersByTimeAsync(0)
      approvals.at(-1)?.resolve({ ok: true, session: wallet })
      await vi.advanceTimersByTimeAsync(0)
    },

    async sign(): Promise<void> {
      signatures.at(-1)?.resolve()
      await vi.advanceTimersByTimeAsync(0)
    },

    async restore(result: RecoveryResult | Error): Promise<void> {
      const restore = restores.at(-1)
      if (result instanceof Error) restore?.reject(result)
      else restore?.resolve(result)
      await vi.advanceTimersByTimeAsync(0)
    },
  }
}

beforeEach(() => {
  // This fakes `Date` along with the timers, so the credential's expiry and the flow's deadlines
  // move together.
  vi.useFakeTimers()
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Vitest runs the returned function after each test.
  return () => {
    vi.useRealTimers()
    warn.mockRestore()
  }
})

it('gives up a browser that stays silent, and takes no answer from it afterwards', async () => {
  const { begin, agree, states, restores } = openFlow()
  begin('google')
  // Exactly the browser's limit of 120,000 ms, so the timer fires before `agree` settles the
  // promise.
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  await agree()
  expect(states).toEqual(['idle', 'awaiting-browser', 'authorization-timeout'])
  expect(restores).toEqual([])
})

it('calls an answer late that came in before the timer, after a long sleep of the machine', async () => {
  const { begin, agree, now } = openFlow()
  begin('google')
  // Moves the clock without firing any timer. Three minutes are past the limit of two, so the flow
  // has to compare the time itself when the answer comes.
  vi.setSystemTime(Date.now() + 3 * MINUTE)
  await agree()
  expect(now()).toBe('authorization-timeout')
})

it('calls no answer late because the clock was behind, as the services have told meanwhile', async () => {
  let behind = 0
  const { begin, agree, now } = openFlow({ now: () => Date.now() + behind })
  begin('google')
  // Only the services' time jumps here, while `Date.now` stays. A deadline measured by the
  // services' time would take the answer for ten minutes late.
  behind = 10 * MINUTE
  await agree()
  expect(now()).toBe('restoring')
})

it('gives a wallet a minute to come, and another to sign', async () => {
  const { begin, approve, sign, states } = openFlow()
  begin('wallet')
  // The first go runs out at 60,000 ms. The second is approved after 59,999 ms and still gets a
  // full minute to sign, so the signature has a deadline of its own. The `sign` at the end comes
  // too late to add a state.
  await vi.advanceTimersByTimeAsync(MINUTE)
  begin('wallet')
  await vi.advanceTimersByTimeAsync(MINUTE - 1)
  await approve()
  await vi.advanceTimersByTimeAsync(MINUTE)
  await sign()
  const comes = ['wallet-connecting', 'wallet-qr']
  expect(states.slice(1)).toEqual([
    ...comes,
    'connect-timeout',
    ...comes,
    'wallet-signing',
    'signature-timeout',
  ])
})

it('waits for no relay that is down, neither to go back nor to quit', async () => {
  const { flow, begin, now, connect } = openFlow()
  // `begin` never settles, so a `dispose` that waited for it would hang this test.
  connect.mockReturnValue(new Promise(() => {}))
  const attemptId = begin('wallet')
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(now()).toBe('connect-timeout')
  expect([flow.cancel(attemptId).ok, now()]).toEqual([true, 'idle'])
  begin('wallet')
  await flow.dispose()
})

it('lets go of whatever it waits for, once the user goes back', async () => {
  const { flow, begin, approve, left } = openFlow()
  flow.cancel(begin('google'))
  const second = begin('wallet')
  // Until the connector has answered there is no pairing to cancel, and "code" would not be
  // recorded yet.
  await vi.advanceTimersByTimeAsync(0)
  flow.cancel(second)
  const third = begin('wallet')
  await approve()
  flow.cancel(third)
  // The third attempt leaves only "wallet": once approved, its pairing is no longer cancelled.
  expect(left.mock.calls.flat()).toEqual(['browser', 'code', 'wallet'])
})

it('starts only where it may, and what there is', () => {
  const start = (channel: LoginChannel, canStart = true) =>
    openFlow({ canStart: () => canStart }).flow.start({ channel })
  expect(start('google', false)).toMatchObject({ error: { code: 'ERR_STALE_SESSION' } })
  expect(start('apple')).toMatchObject({ error: { code: 'ERR_CAPABILITY_UNAVAILABLE' } })
})

it('drops what comes for an attempt that was replaced', async () => {
  const { flow, begin, agree, browser, restore, now, disposed } = openFlow()
  const first = begin('google')
  await agree()
  const second = begin('google')
  // The second attempt has no credential yet, so the newest restore is still the first one's. Its
  // result must not sign anybody in, but its credential is disposed of once it has settled.
  await restore(LOGIN)
  expect([now(), disposed.mock.calls.length]).toEqual(['awaiting-browser', 1])
  expect(flow.cancel(first)).toMatchObject({ error: { code: 'ERR_STALE_ATTEMPT' } })
  expect([flow.cancel(second).ok, now(), browser.length]).toEqual([true, 'idle', 2])
})

it('gives a restore the time that it takes, and no say in another session', async () => {
  let generation = 1
  const { flow, begin, agree, restore, states } = openFlow({
    session: () => ({ account: null, generation }),
  })
  const attemptId = begin('google')
  await agree()
  // Longer than the browser's two minutes, which no longer apply once the credential is there.
  await vi.advanceTimersByTimeAsync(5 * MINUTE)
  // With a new generation the result belongs to a session that is gone, so no further state
  // appears.
  generation++
  await restore(LOGIN)
  expect(states.slice(1)).toEqual(['awaiting-browser', 'restoring'])
  expect(flow.cancel(attemptId)).toMatchObject({ error: { code: 'ERR_STALE_ATTEMPT' } })
})

it('restores again with the same login, unless that has expired', async () => {
  const { flow, begin, agree, restore, restores, browser, now } = openFlow()
  begin('google')
  await agree()
  await restore(new Error('offline'))
  expect(now()).toBe('restore-failed')

  const retry = () => {
    const snapshot = flow.getSnapshot()
    const data = snapshot.ok && snapshot.value.data
    return flow.retry(data && data.phase === 'failed' ? data.attemptId : '')
  }
  // The browser was asked only once: the retry uses the credential that is still valid.
  expect([retry().ok, now(), browser.length]).toEqual([true, 'restoring', 1])
  await vi.advanceTimersByTimeAsync(0)
  await restore(new Error('offline'))
  // Now the ten minutes are over, so the retry goes back to the browser and no third restore
  // begins.
  await vi.advanceTimersByTimeAsync(10 * MINUTE)
  expect([retry().ok, now(), browser.length]).toEqual([true, 'awaiting-browser', 2])
  expect(restores).toHaveLength(2)
})

it('checks passwords until one opens the backup or the login has expired', async () => {
  const { flow, begin, agree, restore, restores, now, browser } = openFlow()
  const attemptId = begin('google')
  const submit = (password: string) => flow.submitPassword({ attemptId, password })
  await agree()
  await restore('need-password')
  expect(submit('')).toMatchObject({ error: { code: 'ERR_ARGUMENT' } })
  expect([submit('wrong').ok, now()]).toEqual([true, 'password: verifying'])
  expect(submit('again')).toMatchObject({ error: { code: 'ERR_INVALID_STATE' } })
  // Makes sure that the check has begun, so that `restore` settles this one and not the one
  // before.
  await vi.advanceTimersByTimeAsync(0)
  await restore('need-password')
  expect(now()).toBe('password: wrong-password')
  submit('right')
  await vi.advanceTimersByTimeAsync(0)
  await restore(new Error('offline'))
  expect(now()).toBe('password: failed')
  submit('right')
  await vi.advanceTimersByTimeAsync(0)
  // Once the password is known to be right, the page shows the restore, though its result is still
  // to come.
  restores.at(-1)?.run.verification?.verified()
  expect(now()).toBe('restoring')
  await restore('need-password')

  // The login expires while the prompt is open, and the page learns it without another submit.
  await vi.advanceTimersByTimeAsync(10 * MINUTE)
  expect(now()).toBe('password: authorization-expired')
  expect([flow.reauthorize(attemptId).ok, browser.length]).toEqual([true, 2])
})

it('has a wallet sign for each password, without which the attempt goes on', async () => {
  const { flow, begin, approve, sign, restore, signatures, now } = openFlow()
  const attemptId = begin('wallet')
  await approve()
  await sign()
  await restore('need-password')
  const submit = () => flow.submitPassword({ attemptId, password: 'right' })

  submit()
  // The first restore has spent the wallet's credential, so a new signature is needed before the
  // password can be checked.
  expect(now()).toBe('password: awaiting-wallet-signature')
  await vi.advanceTimersByTimeAsync(MINUTE)
  // Only the signature is given up. The same attempt takes the next submit, as it does after a
  // rejection below.
  expect(now()).toBe('password: input signature-timeout')
  submit()
  signatures.at(-1)?.reject(new DesktopSessionError('ERR_SIGNATURE_REJECTED'))
  await vi.advanceTimersByTimeAsync(0)
  expect(now()).toBe('password: input signature-rejected')
  submit()
  await sign()
  expect(now()).toBe('password: verifying')
  await restore(LOGIN)
  expect(now()).toBe('completed')
})

it('shows on the welcome page, which is a new one, that the account could not be opened', async () => {
  let generation = 1
  const { begin, agree, restore, now } = openFlow({
    session: () => ({ account: null, generation }),
    async activate() {
      // Opening the account moves the session on before it fails. Unlike a change during the
      // restore, this one must not silence the attempt, or the user would see no reason.
      generation++
      throw new Error('ERR_DISK')
    },
  })
  begin('google')
  await agree()
  await restore(LOGIN)
  expect(now()).toBe('restore-failed')
})

it('lets nobody cut off a change of accounts, and ends quietly where the user has declined it', async () => {
  const activating = Promise.withResolvers<string>()
  let isCommitting = false
  const finishEnrollment = vi.fn()
  const { flow, begin, agree, restore, now } = openFlow({
    activate: () => activating.promise,
    isCommitting: () => isCommitting,
    finishEnrollment,
  })
  const attemptId = begin('google')
  await agree()
  await restore(LOGIN)
  // From here the change of accounts can't be interrupted: neither a new start nor a cancel may
  // end the attempt.
  isCommitting = true
  const busy = { error: { code: 'ERR_BUSY' } }
  expect(flow.start({ channel: 'google' })).toMatchObject(busy)
  expect(flow.cancel(attemptId)).toMatchObject(busy)
  isCommitting = false
  // A switch that the user declined is no failure, so the flow returns to "idle". The enrollment
  // is finished all the same, and once.
  activating.reject(new DesktopSessionError('ERR_LOGIN_SWITCH_CANCELLED'))
  await vi.advanceTimersByTimeAsync(0)
  expect([now(), finishEnrollment.mock.calls.length]).toEqual(['idle', 1])
})

it('ends with the program, but not before a restore under way', async () => {
  const { flow, begin, agree, restore, disposed } = openFlow()
  begin('google')
  await agree()
  const heard = vi.fn()
  flow.subscribe(heard)
  const ended = vi.fn()
  const ending = flow.dispose().then(ended)
  // However long the restore takes, the end waits for it, and the credential is kept until then
  // because the restore may still be using its keys.
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect([ended.mock.calls.length, disposed.mock.calls.length]).toEqual([0, 0])
  await restore(LOGIN)
  await ending
  expect(disposed).toHaveBeenCalledOnce()
  // Subscribers are told last that the flow is invalid, and from then on a snapshot is refused.
  expect(heard).toHaveBeenLastCalledWith({ kind: 'invalidated' })
  expect(flow.getSnapshot()).toMatchObject({ error: { code: 'ERR_STALE_SESSION' } })
})

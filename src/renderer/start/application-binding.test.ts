/*
 * Checks how the page learns whose session it belongs to, and how it recovers when asking or
 * subscribing fails. bind plays the main process: it collects each question as an open promise,
 * keeps the listener and can refuse the first subscription. Tests emit events and answer questions
 * by index, then compare what was heard, where undefined stands for a cleared page. Time is faked,
 * so the retries after a second run without waiting.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import {
  type ApplicationEvent,
  type ApplicationIdentity,
  DesktopBridgeError,
  type ErrorCode,
} from '../../bridge/index.ts'
import { bindApplication } from './application-binding.ts'

const available = { available: true } as const

/**
 * Differs only in the generation, which is all that the tests compare.
 */
const identityOf = (generation: number): ApplicationIdentity => ({
  session: { account: 'did:vq:alice', generation },
  status: 'authenticated',
  capabilities: {
    pairLogin: available,
    googleLogin: available,
    appleLogin: available,
    walletLogin: available,
  },
})

/** The main process, as the test plays it. What the page heard is a list of generations. */
function bind({ refuseFirst = false } = {}) {
  vi.useFakeTimers()
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  // One entry per question, in the order asked. Answering an index that was never asked does
  // nothing, so a missing question shows up in what was heard.
  const asked: PromiseWithResolvers<ApplicationIdentity>[] = []
  const heard: (number | undefined)[] = []
  const released = vi.fn()
  let listener: (event: ApplicationEvent) => void = () => {}
  let refuse = refuseFirst

  const dispose = bindApplication(
    {
      getIdentity() {
        const answer = Promise.withResolvers<ApplicationIdentity>()
        asked.push(answer)
        return answer.promise
      },
      async subscribe(listen) {
        if (refuse) {
          refuse = false
          throw new DesktopBridgeError('ERR_IPC_CALLER')
        }
        listener = listen
        return released
      },
    },
    (identity) => heard.push(identity?.session.generation),
  )
  onTestFinished(() => {
    dispose()
    vi.useRealTimers()
    vi.restoreAllMocks()
  })

  const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
  return {
    asked,
    heard,
    released,
    dispose,
    settle,
    warnings: () => warn.mock.calls.map(([, details]) => details.code),
    // Settles first, because the listener is in place only once the subscription has gone through,
    // and again afterwards so that the questions it causes are asked.
    async emit(...events: ('invalidated' | number)[]) {
      await settle()
      for (const event of events) {
        listener(
          event === 'invalidated'
            ? { kind: 'invalidated', connection: 'c' }
            : {
                kind: 'snapshot',
                connection: 'c',
                snapshot: {
                  session: identityOf(event).session,
                  revision: 1,
                  conversations: [],
                  loaded: true,
                  syncing: false,
                },
              },
        )
      }
      await settle()
    },
    async answer(index: number, reply: number | ErrorCode) {
      if (typeof reply === 'number') asked[index]?.resolve(identityOf(reply))
      else asked[index]?.reject(new DesktopBridgeError(reply))
      await settle()
    },
  }
}

it('tells the identity of the newest session alone', async () => {
  const app = bind()

  await app.emit(1)
  await app.emit(2)
  // Generation 2 has been announced by now, so this answer is too late to be told.
  await app.answer(0, 1)
  await app.answer(1, 2)
  // Generation 2 is already known, so hearing of it again asks nothing: two questions remain.
  await app.emit(2)

  expect(app.heard).toEqual([2])
  expect(app.asked).toHaveLength(2)
})

it('clears the page at once when the session ends, and asks who comes next', async () => {
  const app = bind()

  await app.emit(1)
  await app.emit('invalidated')
  // Answers the question from before the session ended. Only the second one, asked on
  // 'invalidated', may fill the page.
  await app.answer(0, 1)
  await app.answer(1, 2)

  expect(app.heard).toEqual([undefined, 2])
})

it('keeps the page through time-outs', async () => {
  const app = bind()

  await app.emit(1)
  // No time passes between these answers, so each time-out is followed by a new question at once.
  // The page is not cleared meanwhile, as no undefined is heard.
  for (const index of [0, 1, 2]) await app.answer(index, 'ERR_IPC_TIMEOUT')
  await app.answer(3, 1)

  expect(app.heard).toEqual([1])
  expect(app.warnings()).toEqual(Array(3).fill('ERR_IPC_TIMEOUT'))
})

it('asks again after any other failure, so that the window does not stay blank', async () => {
  const app = bind()

  await app.emit(1)
  await app.answer(0, 'ERR_IDENTITY_MISMATCH')
  // Unlike after a time-out, the next question waits, here until a second has passed.
  expect(app.asked).toHaveLength(1)
  await app.settle(1000)
  await app.answer(1, 1)

  expect(app.heard).toEqual([undefined, 1])
})

it('subscribes again when that was refused', async () => {
  const app = bind({ refuseFirst: true })

  await app.settle(1000)
  await app.emit(1)
  await app.answer(0, 1)

  // The refusal clears the page first. The identity follows once the second attempt has
  // subscribed.
  expect(app.heard).toEqual([undefined, 1])
})

it('lets go of everything when the page goes, even before it was subscribed', async () => {
  const app = bind()

  app.dispose()
  // Disposing twice must release the subscription just once, although it was only granted after
  // the first call. The event that follows must ask nothing.
  app.dispose()
  await app.emit(1)

  expect(app.released).toHaveBeenCalledOnce()
  expect([app.asked, app.heard]).toEqual([[], []])
})

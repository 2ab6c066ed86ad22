import { setImmediate } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, it } from 'vitest'
import { captureDrops } from '../media/drops.ts'
import { handleQuery } from './query.ts'
import { createSubscription } from './subscription.ts'

setFlagsFromString('--expose-gc')
const collectGarbage: () => void = runInNewContext('gc')

const answered = async () => ({ ok: true, value: { revision: 1 } }) as never
const listen = () => () => {}

type Subscribe = (listener: () => void) => (() => void) | Promise<() => void>

/** The test itself must not hold the listener. */
async function subscribed(subscribe: Subscribe) {
  const listener = () => {}
  return { end: await subscribe(listener), listener: new WeakRef(listener) }
}

it.each([
  ['a query', handleQuery({ getSnapshot: answered, listen }).subscribe],
  ['a subscription', createSubscription({ call: answered, listen, area: '' })],
  ['dropped files', captureDrops(new EventTarget(), { pathsOf: answered, capture: answered })],
])('forgets who has left, although they keep the end of it: %s', async (_, subscribe) => {
  const { end, listener } = await subscribed(subscribe)
  end()

  // Once may not be enough: what was made while a collection was under way outlives that one.
  for (let times = 0; times < 10 && listener.deref(); times++) {
    await setImmediate() // what was looked at stays until the end of the turn
    collectGarbage()
  }
  expect(listener.deref()).toBeUndefined()
  end() // still there
})

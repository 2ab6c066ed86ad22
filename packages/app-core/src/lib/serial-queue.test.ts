/*
 * Queues three tasks in one go, the second of which throws, and compares the recorded steps and
 * the settled outcomes.
 */
import { expect, it } from 'vitest'
import { createSerialQueue } from './serial-queue.ts'

it('keeps the order of the calls, past a failure', async () => {
  const enqueue = createSerialQueue()
  const steps: string[] = []
  const first = Promise.withResolvers<void>()

  const runs = [
    enqueue(async () => {
      steps.push('first starts')
      // The pause between the two steps is where the second task would slip in if tasks
      // overlapped.
      await first.promise
      steps.push('first ends')
    }),
    enqueue(() => {
      steps.push('second fails')
      throw new Error('ERR_SECOND')
    }),
    enqueue(() => steps.push('third')),
  ]
  first.resolve()

  const outcomes = await Promise.allSettled(runs)
  expect(outcomes.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
  expect(steps).toEqual(['first starts', 'first ends', 'second fails', 'third'])
})

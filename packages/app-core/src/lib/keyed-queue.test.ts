/*
 * Checks that tasks of one key run in turn, that a failure does not block those behind it, and
 * that other keys do not wait.
 */
import { expect, it } from 'vitest'
import { createKeyedQueue } from './keyed-queue.ts'

it('lets a task wait for those of its key alone, also after one of them has failed', async () => {
  const inTurn = createKeyedQueue()
  const steps: string[] = []
  const held = Promise.withResolvers<void>()

  const failing = inTurn('a', () => Promise.reject(new Error('ERR_FIRST')))
  const slow = inTurn('a', () => held.promise.then(() => steps.push('a, slow')))
  await expect(failing).rejects.toThrow('ERR_FIRST')
  const behind = inTurn('a', () => steps.push('a, behind'))
  // Awaited while the slow task of "a" is still held: if the keys shared a queue, this would never
  // return.
  await inTurn('b', () => steps.push('b'))
  held.resolve()
  await Promise.all([slow, behind])

  expect(steps).toEqual(['b', 'a, slow', 'a, behind'])
})

/*
 * Checks the limit, the order of the results and the stop after a failure, in the first test with
 * promises settled by hand.
 */
import { expect, it } from 'vitest'
import { mapConcurrent } from './map-concurrent.ts'

it('keeps to the limit and to the order of the items', async () => {
  const runs: PromiseWithResolvers<string>[] = []
  const done = mapConcurrent(['a', 'b', 'c'], 2, (_, index) => {
    runs[index] = Promise.withResolvers<string>()
    return runs[index].promise
  })

  // Both workers start before `mapConcurrent` first returns, so nothing has to be awaited here.
  expect(runs).toHaveLength(2)
  runs[1].resolve('B')
  // The worker that 'b' set free takes 'c' only after its `await` resumes.
  await expect.poll(() => runs.length).toBe(3)
  runs[2].resolve('C')
  runs[0].resolve('A')
  expect(await done).toEqual(['A', 'B', 'C'])
})

it('fails with the first failure, and starts nothing after it', async () => {
  const started: number[] = []
  const done = mapConcurrent([1, 2, 3], 1, async (item) => {
    started.push(item)
    if (item === 2) throw new Error('ERR_SECOND')
  })
  await expect(done).rejects.toThrow('ERR_SECOND')
  expect(started).toEqual([1, 2])
})

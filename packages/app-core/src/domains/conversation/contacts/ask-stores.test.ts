/*
 * Checks how askStores handles many accounts of one store: lookups overlap within a bound, and the
 * questions go out in chunks of the limit.
 */
import { expect, it } from 'vitest'
import { askStores } from './ask-stores.ts'

it('looks a thousand people up by a few at a time, and asks for all of them at once', async () => {
  const people = Array.from({ length: 1000 }, (_, i) => i.toString(16).padStart(32, '0'))
  const chunks: number[] = []
  let underWay = 0
  let most = 0

  const answers = await askStores(people, {
    limit: 500,
    concurrency: 6,
    async resolveStoreForDid() {
      most = Math.max(most, ++underWay)
      // Waiting a turn keeps lookups open together, so `most` records their real overlap.
      await new Promise(setImmediate)
      underWay--
      return 'https://store'
    },
    async askMany(_, dids) {
      chunks.push(dids.length)
      return new Map(dids.map((did) => [did, did]))
    },
    isTooOld: () => false,
    askOne: async () => undefined,
  })

  expect([answers.size, ...chunks]).toEqual([1000, 500, 500])
  expect(most).toBeLessThan(100)
})

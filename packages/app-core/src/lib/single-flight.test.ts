/*
 * Settles the loader's promises by hand; `answers` gains an entry for each load that really
 * starts.
 */
import { expect, it } from 'vitest'
import { singleFlight } from './single-flight.ts'

it('asks once for callers that overlap, and again after a failure', async () => {
  const answers: PromiseWithResolvers<string>[] = []
  const load = singleFlight((_key: string) => {
    const answer = Promise.withResolvers<string>()
    answers.push(answer)
    return answer.promise
  })

  // Both calls share `answers[0]`; a second load would stay pending, and this wait would never
  // end.
  const joined = Promise.allSettled([load('a'), load('a')])
  answers[0].reject(new Error('ERR_LOAD'))
  expect((await joined).map(({ status }) => status)).toEqual(['rejected', 'rejected'])

  const next = load('a')
  answers[1].resolve('answer')
  expect(await next).toBe('answer')
  expect(answers).toHaveLength(2)
})

import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { hedgedRace } from './hedged-race.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

/** Each relay answers with its own name, or fails with it, after so many milliseconds. */
async function race(relays: Record<string, { answers?: number; fails?: number }>, winner = /./) {
  const log: string[] = []
  const start = Date.now()
  const outcome = hedgedRace<string>({
    relays: Object.keys(relays),
    wins: (answer) => winner.test(answer),
    ask(relay, signal) {
      log.push(`${relay} ${Date.now() - start}`)
      signal.addEventListener('abort', () => log.push(`${relay} cancelled`))
      const { answers, fails } = relays[relay]
      return new Promise((resolve, reject) => {
        if (answers !== undefined) setTimeout(resolve, answers, relay)
        if (fails !== undefined) setTimeout(reject, fails, new Error(relay))
      })
    },
  }).then(
    (answer) => log.push(`${answer} wins ${Date.now() - start}`),
    (error) => log.push(`${error.message} fails ${Date.now() - start}`),
  )
  await vi.runAllTimersAsync()
  await outcome
  return log.join(', ')
}

it.each([
  [
    'goes on from a silent one',
    { a: {}, b: { answers: 100 }, c: {} },
    'a 0, b 250, a cancelled, b cancelled, b wins 350',
  ],
  [
    'goes on from a failure at once',
    { a: { fails: 50 }, b: { answers: 10 } },
    'a 0, b 50, a cancelled, b cancelled, b wins 60',
  ],
  [
    'takes a late answer of the first',
    { a: { answers: 300 }, b: {} },
    'a 0, b 250, a cancelled, b cancelled, a wins 300',
  ],
  [
    'fails with the last failure',
    { a: { fails: 400 }, b: { fails: 10 } },
    'a 0, b 250, a fails 400',
  ],
  ['fails without relays', {}, 'relay 全部不可达 fails 0'],
])('%s', async (_, relays, log) => expect(await race(relays)).toBe(log))

it('gives an answer that does not win when there is no better one', async () => {
  const relays = { a: { answers: 10 }, b: { answers: 10 }, c: { fails: 10 } }
  expect(await race(relays, /none/)).toBe('a 0, b 10, c 20, b wins 30')
  expect(await race(relays, /b/)).toContain('b wins 20')
})

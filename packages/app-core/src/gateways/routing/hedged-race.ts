import { ServiceError } from '../http/index.ts'

const HEDGE_DELAY_MS = 250

export interface Contest<T> {
  relays: readonly string[]
  ask(relay: string, signal: AbortSignal): Promise<T>
  /** An answer that does not win is still given when no other does. */
  wins(answer: T, relay: string): boolean
}

/**
 * Asks the relays in turn: the next one as soon as one fails, or when all have been silent for a
 * moment. The first answer that wins ends all other requests.
 */
export function hedgedRace<T>({ relays, ask, wins }: Contest<T>): Promise<T> {
  const decided = new AbortController()
  const { promise, resolve, reject } = Promise.withResolvers<T>()
  let started = 0
  let running = 0
  let hedge: ReturnType<typeof setTimeout> | undefined
  let second: { answer: T } | undefined
  let failure: unknown = new ServiceError('ERR_NETWORK', 'relay 全部不可达')

  function next(): void {
    clearTimeout(hedge)
    if (started < relays.length) void run(relays[started++])
    else if (running > 0) return
    else if (second) resolve(second.answer)
    else reject(failure)
  }

  async function run(relay: string): Promise<void> {
    running++
    hedge = setTimeout(next, HEDGE_DELAY_MS)
    try {
      const answer = await ask(relay, decided.signal)
      if (decided.signal.aborted) return
      if (wins(answer, relay)) {
        clearTimeout(hedge)
        decided.abort()
        return resolve(answer)
      }
      second = { answer }
    } catch (error) {
      if (decided.signal.aborted) return
      failure = error
    }
    running--
    next()
  }

  next()
  return promise
}

import { didKey } from './did.ts'

const FIRST_PAUSE_MS = 5_000
const LONGEST_PAUSE_MS = 60 * 60_000

interface Waiting {
  readonly pauseMs: number
  timer?: ReturnType<typeof setTimeout>
}

/**
 * Does again what could not be done for a person or a group, because a store was silent or the disk
 * was full. Nothing else would ask for it before the user comes back.
 */
export function createLaterTries(
  tryAgain: (id: string) => Promise<unknown>,
  longestPauseMs = LONGEST_PAUSE_MS,
) {
  const waiting = new Map<string, Waiting>()

  function note(id: string, isLeft: boolean): void {
    const key = didKey(id)
    const last = waiting.get(key)
    if (!isLeft) {
      clearTimeout(last?.timer)
      waiting.delete(key)
      return
    }
    if (last?.timer) return
    const pauseMs = last ? Math.min(2 * last.pauseMs, longestPauseMs) : FIRST_PAUSE_MS
    const next: Waiting = { pauseMs }
    next.timer = setTimeout(() => {
      next.timer = undefined
      tryAgain(id).catch(() => {
        if (waiting.get(key) === next) note(id, true)
      })
    }, pauseMs)
    waiting.set(key, next)
  }

  return {
    /** Told after each try whether something is left to do. */
    note,

    /** For when the account leaves. */
    forget(): void {
      for (const { timer } of waiting.values()) clearTimeout(timer)
      waiting.clear()
    },
  }
}

import { didKey } from '../../../../lib/index.ts'

const FIRST_PAUSE_MS = 5_000
const LONGEST_PAUSE_MS = 60 * 60_000

interface Waiting {
  readonly pauseMs: number
  timer?: ReturnType<typeof setTimeout>
}

/**
 * Pulls again what was left, because a list could not be read or the disk was full. Nothing else
 * would ask for it before the user comes back.
 */
export function createLaterPulls(pullPeer: (peerDid: string) => Promise<void>) {
  const waiting = new Map<string, Waiting>()

  function note(peerDid: string, isLeft: boolean): void {
    const key = didKey(peerDid)
    const last = waiting.get(key)
    if (!isLeft) {
      clearTimeout(last?.timer)
      waiting.delete(key)
      return
    }
    if (last?.timer) return
    const pauseMs = last ? Math.min(2 * last.pauseMs, LONGEST_PAUSE_MS) : FIRST_PAUSE_MS
    const next: Waiting = { pauseMs }
    next.timer = setTimeout(() => {
      next.timer = undefined
      pullPeer(peerDid).catch(() => {
        if (waiting.get(key) === next) note(peerDid, true)
      })
    }, pauseMs)
    waiting.set(key, next)
  }

  return {
    /** Told after each pull of a conversation. */
    note,

    /** For when the account leaves. */
    forget(): void {
      for (const { timer } of waiting.values()) clearTimeout(timer)
      waiting.clear()
    },
  }
}

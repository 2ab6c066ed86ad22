import type { ParsedMessage } from './parsed-message.ts'

/** So many messages wait at most; those furthest ahead come again from the store. */
const BUF_MAX = 512
const RELEASED_MAX = 256
const GAP_MAX_ROUNDS = 3
/** Anybody can publish something that stands in the place of another's message. */
const CANDIDATES_MAX = 8

/** What a page from a store tells beside its messages. */
export interface PageEnd {
  readonly reachedEnd: boolean
}

/** What came for one place in the chain. */
export interface Waiting {
  readonly position: number
  /** Mostly copies of one message. */
  candidates: ParsedMessage[]
  /** How often it was tried out of turn, and when last. */
  tries: number
  lastTry: number | null
}

export type ChainLine = ReturnType<typeof createChainLine>

/**
 * The messages of one ratchet chain, which leave in the order in which they were sealed. Without a
 * start, the lowest of the first ones is it.
 */
export function createChainLine(start?: number) {
  /** Up to here all have had their turn, or were given up. */
  let head = start
  /** Up to here all have opened. */
  let left = start ?? 0
  const leftAhead = new Set<number>()
  const waiting = new Map<number, Waiting>()
  /** For which message pages were in vain, and how many in a row. */
  let missing: number | undefined
  let rounds = 0

  const hasLeft = (position: number) => position < left || leftAhead.has(position)
  const first = () => Math.min(...waiting.keys())

  function pass(position: number): void {
    waiting.delete(position)
    if (position === head) head++
  }

  return {
    /** How far a restart need not look back. */
    get progress() {
      return left
    },
    get isEmpty() {
      return waiting.size === 0
    },
    waiting: () => waiting.values(),

    /** Copies of what was opened are left out: their key is spent. */
    offer(position: number, message: ParsedMessage): void {
      if (hasLeft(position)) return
      const place = waiting.get(position) ?? { position, candidates: [], tries: 0, lastTry: null }
      if (!place.candidates.includes(message)) place.candidates.push(message)
      waiting.set(position, place)
      if (waiting.size > BUF_MAX) waiting.delete(Math.max(...waiting.keys()))
    },

    /** Runs after a batch, so that forgeries cannot crowd out a message before it was tried. */
    trim(): void {
      for (const { candidates } of waiting.values()) candidates.splice(CANDIDATES_MAX)
    },

    /** The message whose turn it is; one that was given up and came after all need not wait. */
    next(): Waiting | undefined {
      if (waiting.size === 0) return
      head = Math.max(head ?? first(), left)
      while (leftAhead.has(head)) head++
      const lowest = first()
      return lowest <= head ? waiting.get(lowest) : undefined
    },

    /** A message opened in this place. */
    leave(position: number): void {
      pass(position)
      if (position < left) return
      leftAhead.add(position)
      while (leftAhead.delete(left)) left++
      if (leftAhead.size > RELEASED_MAX) leftAhead.delete(Math.min(...leftAhead))
    },

    /**
     * Nothing opened in this place. Those behind it go on, but it stays free: what came may have been
     * a stranger's copy of another message.
     */
    pass,

    /** Nothing that came for the place was genuine. */
    refuse: (position: number): boolean => waiting.delete(position),

    /** How far ahead of its turn a position is, or 0. */
    lead: (position: number): number =>
      hasLeft(position) ? 0 : Math.max(0, position - (head ?? position)),

    /** Whether the store has shown that it does not have what the others wait for. */
    isGapLasting(page: PageEnd | undefined): boolean {
      if (!page || waiting.size === 0) {
        missing = undefined
        return false
      }
      rounds = missing === head ? rounds + 1 : 1
      missing = head
      return page.reachedEnd || rounds >= GAP_MAX_ROUNDS
    },

    /** Gives up what is missing before the next message, and answers where that began. */
    skipGap(): number | undefined {
      const skipped = head
      head = first()
      return skipped
    },
  }
}

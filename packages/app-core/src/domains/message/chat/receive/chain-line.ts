import type { ParsedMessage } from './parsed-message.ts'

/** So many messages wait at most; those furthest ahead come again from the store. */
const BUF_MAX = 512
const RELEASED_MAX = 256
const GAP_MAX_ROUNDS = 3

/** What a page from a store tells beside its messages. */
export interface PageEnd {
  readonly reachedEnd: boolean
}

/** A message that came before one that was sealed before it. */
export interface Waiting {
  readonly position: number
  readonly message: ParsedMessage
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
  /** Up to here all have left or were given up. */
  let head = start
  /** Up to here all have been opened. */
  let opened = start ?? 0
  const openedAhead = new Set<number>()
  const waiting = new Map<number, Waiting>()
  /** For which message pages were in vain, and how many in a row. */
  let missing: number | undefined
  let rounds = 0

  const isOpened = (position: number) => position < opened || openedAhead.has(position)
  const first = () => Math.min(...waiting.keys())

  return {
    /** How far a restart need not look back. */
    get progress() {
      return opened
    },
    get isEmpty() {
      return waiting.size === 0
    },
    waiting: () => waiting.values(),

    /** Copies of what has been opened are left out: their key is spent. */
    offer(position: number, message: ParsedMessage): void {
      if (isOpened(position) || waiting.has(position)) return
      waiting.set(position, { position, message, tries: 0, lastTry: null })
      if (waiting.size > BUF_MAX) waiting.delete(Math.max(...waiting.keys()))
    },

    /** The message whose turn it is; one that was given up and came after all need not wait. */
    next(): Waiting | undefined {
      if (waiting.size === 0) return
      head = Math.max(head ?? first(), opened)
      while (openedAhead.has(head)) head++
      const lowest = first()
      return lowest <= head ? waiting.get(lowest) : undefined
    },

    /** What leaves unopened may come again: what was in its place may not have been genuine. */
    leave(position: number, wasOpened: boolean): void {
      waiting.delete(position)
      if (position === head) head++
      if (!wasOpened) return
      openedAhead.add(position)
      while (openedAhead.delete(opened)) opened++
      if (openedAhead.size > RELEASED_MAX) openedAhead.delete(Math.min(...openedAhead))
    },

    /** Makes room for the message that belongs in its place. */
    refuse: (position: number): boolean => waiting.delete(position),

    /** How far ahead of its turn a position is, or 0. */
    lead: (position: number): number =>
      isOpened(position) ? 0 : Math.max(0, position - (head ?? position)),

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

    /** Gives up what is missing before the next message. */
    skipGap(): void {
      head = first()
    },
  }
}

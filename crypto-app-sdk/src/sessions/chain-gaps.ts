import { messageKey, nextChainKey, type RatchetHeader } from './ratchet-keys.ts'

/** How many messages a gap can span. */
const SPAN = 256

/** Beyond it, the oldest go. */
const MAX_GAPS = 500

/** A part of a chain of which messages are still on their way: too many for a key each. */
export interface ChainGap {
  /** The peer's ratchet key in hex. */
  readonly dhPub: string
  readonly start: number
  /** The chain's key at the start, from which those of all its messages follow. */
  readonly ck: Uint8Array
  /** One bit for each message, set until it comes: none opens twice. */
  readonly missing: Uint8Array
}

const placeIn = ({ start }: ChainGap, n: number) =>
  [Math.floor((n - start) / 8), 1 << ((n - start) % 8)] as const

function lacks(gap: ChainGap, n: number): boolean {
  const [byte, bit] = placeIn(gap, n)
  return (gap.missing[byte] & bit) !== 0
}

/** The gap that the message closes in part. */
export const gapOf = (
  gaps: readonly ChainGap[],
  { dhPub, n }: RatchetHeader,
): ChainGap | undefined => gaps.find((gap) => gap.dhPub === dhPub && lacks(gap, n))

export function keyIn({ start, ck }: ChainGap, n: number): Uint8Array {
  let key = ck
  for (let at = start; at < n; at++) key = nextChainKey(key)
  return messageKey(key)
}

export function noteArrived(gaps: ChainGap[], gap: ChainGap, n: number): void {
  const [byte, bit] = placeIn(gap, n)
  gap.missing[byte] &= ~bit
  if (gap.missing.every((bits) => bits === 0)) gaps.splice(gaps.indexOf(gap), 1)
}

/** The messages from this one on are passed over; `keys` are those of the chain there. */
export function noteMissing(
  gaps: ChainGap[],
  dhPub: string,
  from: number,
  keys: readonly Uint8Array[],
): void {
  for (const [index, ck] of keys.entries()) {
    const n = from + index
    let gap = gaps.at(-1)
    if (gap?.dhPub !== dhPub || n >= gap.start + SPAN) {
      gap = { dhPub, start: n, ck, missing: new Uint8Array(SPAN / 8) }
      gaps.push(gap)
    }
    const [byte, bit] = placeIn(gap, n)
    gap.missing[byte] |= bit
  }
  gaps.splice(0, gaps.length - MAX_GAPS)
}

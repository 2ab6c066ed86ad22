/** A reading of a hybrid logical clock: milliseconds, and a counter of events within one. */
export interface HlcValue {
  readonly l: number
  readonly c: number
}

/** How far `l` may lead the physical clock. */
export const MAX_OFFSET_MS = 30 * 60 * 1000
const MAX_COUNTER = 2 ** 16

/**
 * Nobody signs a message's clock: one ahead of the time with its counter at the end would stop
 * everybody's sending until that time. So a counter at its end goes on with the next millisecond.
 * The stored state stays as it was when this fails.
 */
function within({ l, c }: HlcValue, ptMs: number): HlcValue {
  const next = c < MAX_COUNTER ? { l, c } : { l: l + 1, c: 0 }
  if (next.l - ptMs > MAX_OFFSET_MS) throw new Error('HLC: 领先物理时钟过多')
  return next
}

export function hlcSendLocal(state: HlcValue, ptMs: number): HlcValue {
  const l = Math.max(state.l, ptMs)
  return within({ l, c: l === state.l ? state.c + 1 : 0 }, ptMs)
}

export function hlcReceive(state: HlcValue, msgL: number, msgC: number, ptMs: number): HlcValue {
  const l = Math.max(state.l, msgL, ptMs)
  const before = Math.max(l === state.l ? state.c : -1, l === msgL ? msgC : -1)
  return within({ l, c: before + 1 }, ptMs)
}

export const hlcCompare = (a: HlcValue, b: HlcValue): number => a.l - b.l || a.c - b.c

/** Comparing these bytes orders them like the readings. */
export function hlcEncode10({ l, c }: HlcValue): Uint8Array {
  const bytes = new DataView(new ArrayBuffer(10))
  bytes.setUint32(0, l / 2 ** 32)
  bytes.setUint32(4, l)
  bytes.setUint16(8, c)
  return new Uint8Array(bytes.buffer)
}

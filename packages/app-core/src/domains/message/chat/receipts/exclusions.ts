import type { DecodedReceipt, Exclusions, ReceiptMark, SeqRange } from './receipt-body.ts'

/** What of one sending device was refused here. */
export interface ExclusionState {
  ranges: SeqRange[]
  /** The last range is a run of refusals, which the next one makes longer. */
  open: boolean
}

export const EMPTY_EXCLUSION_STATE: ExclusionState = { ranges: [], open: false }

/** What one device of a peer has confirmed in receipts that could be opened. */
export interface ReceiptCache {
  /** By sending device: the highest number. */
  w: Record<string, number>
  exclusions: Exclusions
}

/** A receipt counts them in one byte. */
const MAX_EXCLUSION_RANGES = 255

export const isExcluded = (ranges: readonly SeqRange[], seq: number): boolean =>
  ranges.some(([lo, hi]) => lo <= seq && seq <= hi)

/** Sorted, and with a gap between any two. */
function normalize(ranges: readonly SeqRange[]): SeqRange[] {
  const joined: SeqRange[] = []
  for (const [lo, hi] of [...ranges].sort(([a], [b]) => a - b)) {
    const last = joined.at(-1)
    if (last && lo <= last[1] + 1) last[1] = Math.max(last[1], hi)
    else joined.push([lo, hi])
  }
  return joined
}

/** Too much is left out rather than too little: nobody is told of a message that was refused. */
function cap(ranges: readonly SeqRange[]): SeqRange[] {
  const kept = [...ranges]
  while (kept.length > MAX_EXCLUSION_RANGES) {
    const gaps = kept.slice(1).map(([lo], i) => lo - kept[i][1])
    const closest = gaps.indexOf(Math.min(...gaps))
    kept.splice(closest, 2, [kept[closest][0], kept[closest + 1][1]])
  }
  return kept
}

export const normalizeAndCap = (ranges: readonly SeqRange[]): SeqRange[] => cap(normalize(ranges))

export function noteRejected({ ranges, open }: ExclusionState, seq: number): ExclusionState {
  if (isExcluded(ranges, seq)) return { ranges, open: true }
  const last = ranges.at(-1)
  // What lies between two refusals has not arrived yet.
  const from = open && last && last[1] < seq ? last[0] : seq
  return { ranges: normalizeAndCap([...ranges, [from, seq]]), open: true }
}

/** Unlike a refusal it says nothing of the numbers beside it, which were dealt with long ago. */
export const noteLost = ({ ranges, open }: ExclusionState, seq: number): ExclusionState => ({
  ranges: normalizeAndCap([...ranges, [seq, seq]]),
  open,
})

export function noteAccepted({ ranges }: ExclusionState, seq: number): ExclusionState {
  const parts = ranges.flatMap(([lo, hi]): SeqRange[] =>
    isExcluded([[lo, hi]], seq)
      ? [
          [lo, seq - 1],
          [seq + 1, hi],
        ]
      : [[lo, hi]],
  )
  return { ranges: cap(parts.filter(([lo, hi]) => lo <= hi)), open: false }
}

export interface ReceivedReceipt {
  /** Null where the body did not open. */
  readonly decoded: DecodedReceipt | null
  /** What the message says for everybody to read, and to forge. */
  readonly ackMarks: readonly ReceiptMark[] | null
  readonly cached: ReceiptCache | undefined
}

export interface ReceiptOutcome {
  readonly apply: { readonly marks: ReceiptMark[]; readonly exclusions: Exclusions } | null
  /** To be kept for later receipts of the same device. */
  readonly cache?: ReceiptCache
}

/** Open marks count only as far as a sealed receipt of the same device went before. */
export function resolveReceiptApply({
  decoded,
  ackMarks,
  cached,
}: ReceivedReceipt): ReceiptOutcome {
  if (decoded) {
    const { marks } = decoded
    const exclusions = decoded.exclusions ?? {}
    const w = { ...cached?.w }
    for (const { deviceHex, seq } of marks) w[deviceHex] = Math.max(w[deviceHex] ?? 0, seq)
    return { apply: marks.length > 0 ? { marks, exclusions } : null, cache: { w, exclusions } }
  }
  if (!cached || !ackMarks) return { apply: null }
  const { w, exclusions } = cached
  const marks = ackMarks
    .filter(({ deviceHex }) => Object.hasOwn(w, deviceHex))
    .map(({ deviceHex, seq }) => ({ deviceHex, seq: Math.min(seq, w[deviceHex]) }))
  return { apply: marks.length > 0 ? { marks, exclusions } : null }
}

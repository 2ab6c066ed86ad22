/*
 * Collects durations, counts and start offsets during an offline sync and reports them as one
 * record of strings. Beginning a pass throws away earlier sums and sets the start time; reporting
 * needs that start and clears it, so each pass is reported at most once. Durations and counts are
 * added at any time, but those from outside a pass are discarded when the next one begins.
 * Timeline entries are taken only during a pass.
 */
import type { MessageDeps } from '../dependencies.ts'

/** So many of each are listed: enough to see whether the pulls run side by side. */
const TIMELINE_CAP = 12

/**
 * Must stay in ascending order, because the first bucket that fits is taken: 10 is above 9 and
 * within 99, so it falls into '10-99'. The infinite bound catches the rest.
 */
const SKIPPED_BUCKETS = [
  { upTo: 0, name: '0' },
  { upTo: 9, name: '1-9' },
  { upTo: 99, name: '10-99' },
  { upTo: 499, name: '100-499' },
  { upTo: Number.POSITIVE_INFINITY, name: '500+' },
] as const

/**
 * A function rather than a constant, so that each pass gets maps and arrays of its own and cannot
 * add to the last one's.
 */
const nothingYet = () => ({
  phases: new Map<string, { ms: number; runs: number }>(),
  counts: { msgs: 0, pages: 0, keys: 0, groups: 0 },
  counters: new Map<string, number>(),
  timeline: {
    peerStart: [] as number[],
    lockIn: [] as number[],
    lockOut: [] as number[],
    peerEnd: [] as number[],
  },
  wraps: new Map<number, number>(),
  skipped: new Map<string, number>(),
  skippedMax: 0,
})

type Sums = ReturnType<typeof nothingYet>

function add<Key>(sums: Map<Key, number>, key: Key, n: number): void {
  sums.set(key, (sums.get(key) ?? 0) + n)
}

/**
 * A dash marks an empty list, so that a field is never blank.
 */
const listOf = (parts: readonly (string | number)[], separator: string): string =>
  parts.join(separator) || '-'

const pairsOf = (entries: Iterable<readonly [string | number, number]>): string =>
  listOf(
    [...entries].map(([key, n]) => `${key}:${n}`),
    ' ',
  )

function reportOf(total: number, peers: number, sums: Sums): Record<string, string> {
  const { phases, counts, counters, timeline, wraps, skipped, skippedMax } = sums
  return {
    total: `${total}ms`,
    peers: `${peers}`,
    groups: `${counts.groups}`,
    pages: `${counts.pages}`,
    msgs: `${counts.msgs}`,
    keys: `${counts.keys}`,
    perMsg: counts.msgs === 0 ? '-' : `${Math.round(total / counts.msgs)}ms`,
    wrapIdx: pairsOf([...wraps].sort(([a], [b]) => a - b)),
    skipped: pairsOf(skipped),
    skippedMax: `${skippedMax}`,
    ...Object.fromEntries([...counters].map(([name, n]) => [`n_${name}`, `${n}`])),
    tl_s: listOf(timeline.peerStart, ','),
    tl_in: listOf(timeline.lockIn, ','),
    tl_out: listOf(timeline.lockOut, ','),
    tl_e: listOf(timeline.peerEnd, ','),
    ...Object.fromEntries(
      [...phases].map(([name, { ms, runs }]) => [name, `${Math.round(ms)}ms/${runs}`]),
    ),
  }
}

export type SyncTiming = ReturnType<typeof createSyncTiming>

/**
 * Where the time of an offline sync goes. The program has one: it sums up whatever runs meanwhile,
 * for all peers and the live messages too.
 */
export function createSyncTiming({ chatDiag }: Pick<MessageDeps, 'chatDiag'>) {
  let sums = nothingYet()
  // Undefined while no pass runs; reportSyncTiming and noteTimeline depend on it.
  let startedAt: number | undefined

  // Steps that overlap are added up in full, so two parallel requests of 70 ms count as 140 ms in
  // 2 runs and a phase can exceed the total.
  function addSyncMs(phase: string, ms: number): void {
    const before = sums.phases.get(phase) ?? { ms: 0, runs: 0 }
    sums.phases.set(phase, { ms: before.ms + ms, runs: before.runs + 1 })
  }

  return {
    addSyncMs,

    beginSyncTiming(): void {
      sums = nothingYet()
      startedAt = Date.now()
    },

    reportSyncTiming({ peers }: { readonly peers: number }): void {
      if (startedAt === undefined) return
      const ctx = reportOf(Date.now() - startedAt, peers, sums)
      startedAt = undefined
      chatDiag('receive', 'warn', '离线同步分段耗时', { ctx })
    },

    async timed<T>(phase: string, step: () => Promise<T>): Promise<T> {
      const start = Date.now()
      try {
        return await step()
      } finally {
        // In finally, so a step that throws is counted too while its error still reaches the
        // caller.
        addSyncMs(phase, Date.now() - start)
      }
    },

    timedSync<T>(phase: string, step: () => T): T {
      const start = Date.now()
      try {
        return step()
      } finally {
        addSyncMs(phase, Date.now() - start)
      }
    },

    // For waits that are not a single awaited step: the clock starts here, and entered() books the
    // time until then as 'lockWait'. Each further call would book it again.
    lockTimer() {
      const start = Date.now()
      return { entered: () => addSyncMs('lockWait', Date.now() - start) }
    },

    countSync(kind: keyof Sums['counts'], n: number): void {
      sums.counts[kind] += n
    },

    bumpSync: (name: string, n = 1): void => add(sums.counters, name, n),

    noteTimeline(kind: keyof Sums['timeline']): void {
      const offsets = sums.timeline[kind]
      // Offsets count from the start of the pass, and entries beyond the cap are dropped, so the
      // first twelve remain.
      if (startedAt !== undefined && offsets.length < TIMELINE_CAP) {
        offsets.push(Date.now() - startedAt)
      }
    },

    /** The place of this device's wrap in a message, or -1. */
    noteWrapIndex: (position: number): void => add(sums.wraps, position, 1),

    /** How many skipped keys a session carries along. */
    noteSkipped(n: number): void {
      const bucket = SKIPPED_BUCKETS.find(({ upTo }) => n <= upTo)
      if (bucket) add(sums.skipped, bucket.name, 1)
      sums.skippedMax = Math.max(sums.skippedMax, n)
    },
  }
}

/** Where a person notices it, in the order of the table. */
export const NOTICED = [
  'the start',
  'accounts',
  'typing and sending',
  'lively chats',
  'going through chats',
  'searches and contacts',
  'pictures and files',
  'catching up',
  'far from relays and stores',
  'memory',
] as const
export type Noticed = (typeof NOTICED)[number]

export interface BenchRow {
  readonly measured: string
  readonly noticed: Noticed
  /** Both from the same run, in milliseconds unless `unit` says otherwise. */
  readonly figure: number
  readonly floor: number
  readonly unit?: 'MiB'
  /** How many times the floor the figure may take; none where the floor is only a yardstick. */
  readonly target?: number
}

type Work = () => unknown

export interface Comparison extends Pick<BenchRow, 'measured' | 'noticed' | 'target'> {
  run: Work
  /** The least that anybody would have to do for it. */
  floor: Work
  /** How often both take a turn; the medians count. */
  rounds?: number
}

const ROUND_MS = 20

async function timeOf(work: Work, calls: number): Promise<number> {
  const start = performance.now()
  for (let i = 0; i < calls; i++) {
    const result = work()
    if (result instanceof Promise) await result
  }
  return (performance.now() - start) / calls
}

export const median = (values: readonly number[]): number =>
  [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)]

/** The two take turns, so that whatever else the machine does slows both alike. */
export async function compare(comparison: Comparison): Promise<BenchRow> {
  const { measured, noticed, target, run, floor, rounds = 15 } = comparison
  const sides = []
  for (const work of [run, floor]) {
    const once = Math.min(await timeOf(work, 1), await timeOf(work, 1))
    sides.push({ work, calls: Math.max(1, Math.ceil(ROUND_MS / once)), times: [] as number[] })
  }
  for (let round = 0; round < rounds; round++) {
    for (const { work, calls, times } of sides) times.push(await timeOf(work, calls))
  }
  const [figure, least] = sides.map(({ times }) => median(times))
  return { measured, noticed, target, figure, floor: least }
}

/** Tells beside the row's name how many of its operations fit into a second. */
export const withRate = (row: BenchRow): BenchRow => ({
  ...row,
  measured: `${row.measured} (${Math.round(1000 / row.figure).toLocaleString('en')} a second)`,
})

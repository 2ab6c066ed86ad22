interface Row {
  readonly id: string
}

/** Neighbouring rows. React and the engine pass over a block as one, however long the chat is. */
export interface MessageBlock<R extends Row> {
  readonly key: number
  readonly rows: readonly R[]
}

/** Each block costs a little in every frame, and its rows are laid out at once as it comes near. */
const BLOCK_SIZE = 64

/** A block in the making, and the earlier one whose place it takes. */
interface Run<R extends Row> {
  home?: MessageBlock<R>
  readonly members: R[]
}

const sameRecords = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((record, index) => record === b[index])

/** How many blocks at the start hold just the rows there, but for the last of them. */
function countUnchanged<R extends Row>(
  rows: readonly R[],
  blocks: readonly MessageBlock<R>[],
): number {
  let start = 0
  const isChanged = ({ rows: own }: MessageBlock<R>) => {
    const isSame = own.every((row, index) => row === rows[start + index])
    start += own.length
    return !isSame
  }
  const changed = blocks.findIndex(isChanged)
  return Math.max(0, (changed < 0 ? blocks.length : changed) - 1)
}

/**
 * A row stays in the block that it was in `before`, so that it lives on, and with it the reader's
 * place and selection. A block that did not change is the same record.
 */
export function intoBlocks<R extends Row>(
  rows: readonly R[],
  before: readonly MessageBlock<R>[] = [],
): MessageBlock<R>[] {
  // Most changes are at the end of a long chat: all that stands above is passed over.
  const kept = before.slice(0, countUnchanged(rows, before))
  const keptRows = kept.reduce((sum, block) => sum + block.rows.length, 0)
  const lastKey = before.reduce((last, { key }) => Math.max(last, key), 0)
  return [...kept, ...regroup(rows.slice(keptRows), before.slice(kept.length), lastKey)]
}

function regroup<R extends Row>(
  rows: readonly R[],
  before: readonly MessageBlock<R>[],
  usedKey: number,
): MessageBlock<R>[] {
  const homes = new Map<string, MessageBlock<R>>()
  let lastKey = usedKey
  for (const block of before) for (const { id } of block.rows) homes.set(id, block)

  const runs: Run<R>[] = []
  const begun = new Set<MessageBlock<R>>()
  for (const row of rows) {
    const home = homes.get(row.id)
    const run = runs.at(-1)
    if (run && continues(run, home)) {
      if (home && !begun.has(home)) run.home = home
      run.members.push(row)
    } else runs.push({ home, members: [row] })
    if (home) begun.add(home)
  }

  function continues({ home: own, members }: Run<R>, home?: MessageBlock<R>): boolean {
    if (!home) return members.length < BLOCK_SIZE
    if (begun.has(home)) return true
    // Older rows fill up the block that they come before.
    return !own && members.length + home.rows.length <= BLOCK_SIZE
  }

  return runs.map(({ home, members }) =>
    home && sameRecords(home.rows, members) ? home : { key: home?.key ?? ++lastKey, rows: members },
  )
}

/** The last `count` rows, in their blocks. */
export function newestOf<R extends Row>(
  blocks: readonly MessageBlock<R>[],
  count: number,
): MessageBlock<R>[] {
  const newest: MessageBlock<R>[] = []
  let missing = count
  for (const { key, rows } of blocks.toReversed()) {
    if (missing <= 0) break
    newest.unshift({ key, rows: rows.slice(-missing) })
    missing -= rows.length
  }
  return newest
}

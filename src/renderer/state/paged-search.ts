import type { BridgeResult, LoadState, Page } from '../../bridge/index.ts'
import { latest } from './load-state.ts'
import { createStore } from './store.ts'

export interface PagedSearchView<Row> {
  readonly query: string
  /** All rows so far. They stay while the next page is on its way. */
  readonly rows?: LoadState<readonly Row[]>
}

/** Reads a page of what matches. Nothing at all means that nobody waits for it any more. */
type LoadPage<Row> = (input: {
  readonly query: string
  readonly cursor: string | null
}) => Promise<BridgeResult<Page<Row>> | undefined>

/** Rows that are searched for, and read page by page. Only the newest search is heard. */
export function createPagedSearch<Row>(load: LoadPage<Row>) {
  const view = createStore<PagedSearchView<Row>>({ query: '' })
  let newest = 0
  /** Of the next page, unless there is none or it is being read. */
  let next: string | null = null
  /** Whether more than the first page was asked for. */
  let isFurther = false

  function begin(query: string, rows?: LoadState<readonly Row[]>): void {
    newest++
    next = null
    view.update({ query, rows })
  }

  async function read(cursor: string | null): Promise<void> {
    const current = newest
    isFurther = cursor !== null
    next = null
    const answer = await load({ query: view.get().query, cursor })
    if (!answer || current !== newest) return
    if (!answer.ok) {
      view.update({ rows: { status: 'failed', error: answer.error } })
      return
    }
    const { items, nextCursor } = answer.value
    const before = view.get().rows
    next = nextCursor
    view.update({
      rows: { status: 'ready', value: [...((before && latest(before)) ?? []), ...items] },
    })
  }

  return {
    view,

    /** Begins at the first page, also for the same query: that is how to try again. */
    async search(query: string): Promise<void> {
      begin(query, { status: 'loading' })
      await read(null)
    },

    async more(): Promise<void> {
      if (next !== null) await read(next)
    },

    /** Some rows may look different by now. Whoever has gone further than the first page keeps theirs. */
    async refresh(): Promise<void> {
      const { query, rows } = view.get()
      if (rows?.status !== 'ready' || isFurther) return
      const current = newest
      const answer = await load({ query, cursor: null })
      if (!answer?.ok || current !== newest || isFurther) return
      next = answer.value.nextCursor
      view.update({ rows: { status: 'ready', value: answer.value.items } })
    },

    /** Nothing is searched for now. */
    clear: () => begin(''),
  }
}

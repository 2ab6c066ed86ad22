import type { FlowSnapshot, Loaded, LoadState, Query } from './records.ts'

type Rows = LoadState<readonly object[]>

/** What became of the rows of an earlier snapshot, which the receiver still has. */
interface Changes {
  /** Its revision; 0 for none, when all rows are given. */
  readonly since: number
  /** How many of its first and of its last rows stay. */
  readonly head: number
  readonly tail: number
  /** What stands between them. A number is the place of a row in the earlier snapshot. */
  readonly rows: readonly (object | number)[]
}

/** With the rows in its field K as they cross to the page. */
export type PackedRows<T, K extends keyof T> = Omit<T, K> & {
  readonly [Field in K]: Exclude<T[K], Loaded<unknown>> | Loaded<Changes>
}

const loaded = (rows?: Rows) => (rows?.status === 'ready' ? rows.value : [])

function pack(rows: readonly object[], old: readonly object[], since: number): Changes {
  const shorter = Math.min(old.length, rows.length)
  let head = 0
  while (head < shorter && old[head] === rows[head]) head++
  let tail = 0
  while (tail < shorter - head && old.at(-1 - tail) === rows.at(-1 - tail)) tail++

  const places = new Map<object, number>()
  for (let place = head; place < old.length - tail; place++) places.set(old[place], place)
  return {
    since,
    head,
    tail,
    rows: rows.slice(head, rows.length - tail).map((row) => places.get(row) ?? row),
  }
}

function unpack({ head, tail, rows }: Changes, old: readonly object[]): readonly object[] {
  if (rows.length === 0 && head + tail === old.length) return old
  return [
    ...old.slice(0, head),
    ...rows.map((row) => (typeof row === 'number' ? old[row] : row)),
    ...old.slice(old.length - tail),
  ]
}

interface PackOptions {
  /** The page begins with `getSnapshot`: what comes earlier would only be carried for nothing. */
  readonly isAskedFirst: boolean
}

/**
 * For the main process. Every key that the user presses makes a snapshot, so its rows cross once, not
 * each time. Whoever makes them keeps the record of a row that did not change.
 */
export function packRows<K extends string, T extends { readonly [Field in K]: Rows }>(
  query: Query<T>,
  field: K,
  { isAskedFirst }: PackOptions,
): Query<PackedRows<T, K>> {
  let sent: FlowSnapshot<T> | undefined

  function packed(snapshot: FlowSnapshot<T>, earlier?: FlowSnapshot<T>) {
    const state: Rows = snapshot.data[field]
    sent = snapshot
    const rows =
      state.status === 'ready'
        ? {
            status: 'ready',
            value: pack(state.value, loaded(earlier?.data[field]), earlier?.revision ?? 0),
          }
        : state
    return { ...snapshot, data: { ...snapshot.data, [field]: rows } as unknown as PackedRows<T, K> }
  }

  return {
    async getSnapshot() {
      const answer = await query.getSnapshot()
      return answer.ok ? { ok: true, value: packed(answer.value) } : answer
    },
    subscribe: (listener) =>
      query.subscribe((change) => {
        if (change.kind !== 'snapshot') listener(change)
        else if (sent || !isAskedFirst) {
          listener({ ...change, snapshot: packed(change.snapshot, sent) })
        }
      }),
  }
}

/**
 * For the page's own world: between the bridge's world and the page's, values are copied, and a copy
 * would make each row another record every time.
 */
export function unpackRows<K extends string, T extends { readonly [Field in K]: Rows }>(
  query: Query<PackedRows<T, K>>,
  field: K,
): Query<T> {
  let last: FlowSnapshot<T> | undefined

  /** Gives nothing for a snapshot that builds on one that was missed. */
  function unpacked(snapshot: FlowSnapshot<PackedRows<T, K>>): FlowSnapshot<T> | undefined {
    if (snapshot.revision === last?.revision) return last
    const state = snapshot.data[field] as LoadState<Changes>
    const since = state.status === 'ready' ? state.value.since : 0
    if (since !== 0 && since !== last?.revision) return undefined
    const old = since !== 0 ? loaded(last?.data[field]) : []
    const rows =
      state.status === 'ready' ? { status: 'ready', value: unpack(state.value, old) } : state
    // The rows are those that were packed.
    const data = { ...snapshot.data, [field]: rows } as unknown as T
    const full = { ...snapshot, data }
    if (!last || full.revision > last.revision) last = full
    return full
  }

  const getSnapshot: Query<T>['getSnapshot'] = async () => {
    const answer = await query.getSnapshot()
    if (!answer.ok) return answer
    return { ok: true, value: unpacked(answer.value) as FlowSnapshot<T> } // an answer builds on nothing
  }

  return {
    getSnapshot,
    async subscribe(listener) {
      let isOver = false
      const release = await query.subscribe((change) => {
        isOver ||= change.kind === 'invalidated'
        if (change.kind !== 'snapshot') return listener(change)
        const snapshot = unpacked(change.snapshot)
        if (snapshot) return listener({ kind: 'snapshot', snapshot })
        void getSnapshot().then((answer) => {
          if (isOver) return
          if (answer.ok) listener({ kind: 'snapshot', snapshot: answer.value })
          else listener({ kind: 'error', error: answer.error })
        })
      })
      return () => {
        isOver = true
        release()
      }
    },
  }
}

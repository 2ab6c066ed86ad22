import type { FlowSnapshot, Loaded, Loading, Query } from '../contract/records.ts'
import type { ThreadSnapshot } from './thread.ts'

/** What a conversation shows, whatever its messages are. */
interface Thread {
  readonly messages: Loading | Loaded<readonly object[]>
}

/** What became of the messages of an earlier snapshot, which the receiver still has. */
interface PackedRows {
  /** Its revision; 0 for none, when all messages are given. */
  readonly since: number
  /** How many of its first and of its last messages stay. */
  readonly head: number
  readonly tail: number
  /** What stands between them. A number is the place of a message in the earlier snapshot. */
  readonly rows: readonly (object | number)[]
}

/** Every key that the user presses makes a snapshot, so the messages cross once, not each time. */
export type Packed<T extends Thread> = Omit<T, 'messages'> & {
  readonly messages: Loading | Loaded<PackedRows>
}

export type PackedThread = Packed<ThreadSnapshot>

const rowsOf = ({ messages }: Thread) => (messages.status === 'ready' ? messages.value : [])

function packRows(rows: readonly object[], earlier?: FlowSnapshot<Thread>): PackedRows {
  const old = earlier ? rowsOf(earlier.data) : []
  const shorter = Math.min(old.length, rows.length)
  let head = 0
  while (head < shorter && old[head] === rows[head]) head++
  let tail = 0
  while (tail < shorter - head && old.at(-1 - tail) === rows.at(-1 - tail)) tail++

  const places = new Map<object, number>()
  for (let place = head; place < old.length - tail; place++) places.set(old[place], place)
  return {
    since: earlier?.revision ?? 0,
    head,
    tail,
    rows: rows.slice(head, rows.length - tail).map((row) => places.get(row) ?? row),
  }
}

function unpackRows(packed: PackedRows, old: readonly object[]) {
  const { head, tail, rows } = packed
  if (rows.length === 0 && head + tail === old.length) return old
  return [
    ...old.slice(0, head),
    ...rows.map((row) => (typeof row === 'number' ? old[row] : row)),
    ...old.slice(old.length - tail),
  ]
}

/** For the main process. The thread keeps the record of a message that did not change. */
export function packThread<T extends Thread>(thread: Query<T>): Query<Packed<T>> {
  let sent: FlowSnapshot<T> | undefined

  function pack(snapshot: FlowSnapshot<T>, earlier?: FlowSnapshot<T>): FlowSnapshot<Packed<T>> {
    const { messages } = snapshot.data
    sent = snapshot
    if (messages.status === 'loading') return { ...snapshot, data: { ...snapshot.data, messages } }
    const value = packRows(messages.value, earlier)
    return { ...snapshot, data: { ...snapshot.data, messages: { status: 'ready', value } } }
  }

  return {
    async getSnapshot() {
      const answer = await thread.getSnapshot()
      return answer.ok ? { ok: true, value: pack(answer.value) } : answer
    },
    subscribe: (listener) =>
      thread.subscribe((change) => {
        if (change.kind !== 'snapshot') listener(change)
        // The page begins with `getSnapshot`: what comes earlier would only be carried for nothing.
        else if (sent) listener({ ...change, snapshot: pack(change.snapshot, sent) })
      }),
  }
}

/**
 * For the page's own world: between the bridge's world and the page's, values are copied, and a copy
 * would make each message another record every time.
 */
export function unpackThread<T extends Thread>(thread: Query<Packed<T>>): Query<T> {
  let last: FlowSnapshot<T> | undefined

  /** Gives nothing for a snapshot that builds on one that was missed. */
  function unpack(snapshot: FlowSnapshot<Packed<T>>): FlowSnapshot<T> | undefined {
    if (snapshot.revision === last?.revision) return last
    const { messages } = snapshot.data
    const since = messages.status === 'ready' ? messages.value.since : 0
    if (since !== 0 && since !== last?.revision) return undefined
    const old = since !== 0 && last ? rowsOf(last.data) : []
    const data: Omit<T, 'messages'> & Thread = {
      ...snapshot.data,
      messages:
        messages.status === 'ready'
          ? { status: 'ready', value: unpackRows(messages.value, old) }
          : messages,
    }
    const full = { ...snapshot, data: data as unknown as T } // the rows are those that were packed
    if (!last || full.revision > last.revision) last = full
    return full
  }

  const getSnapshot: Query<T>['getSnapshot'] = async () => {
    const answer = await thread.getSnapshot()
    if (!answer.ok) return answer
    return { ok: true, value: unpack(answer.value) as FlowSnapshot<T> } // an answer builds on nothing
  }

  return {
    getSnapshot,
    async subscribe(listener) {
      let isOver = false
      const release = await thread.subscribe((change) => {
        isOver ||= change.kind === 'invalidated'
        if (change.kind !== 'snapshot') return listener(change)
        const snapshot = unpack(change.snapshot)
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

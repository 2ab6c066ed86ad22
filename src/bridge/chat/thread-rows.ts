import { type PackedRows, packRows, unpackRows } from '../contract/packed-rows.ts'
import type { Loaded, Loading, Query } from '../contract/records.ts'
import type { ThreadSnapshot } from './thread.ts'

/** What a conversation shows, whatever its messages are. */
interface Thread {
  readonly messages: Loading | Loaded<readonly object[]>
}

export type Packed<T extends Thread> = PackedRows<T, 'messages'>

export type PackedThread = Packed<ThreadSnapshot>

/** For the main process. The thread keeps the record of a message that did not change. */
export const packThread = <T extends Thread>(thread: Query<T>): Query<Packed<T>> =>
  packRows(thread, 'messages', { isAskedFirst: true })

/** For the page's own world. */
export const unpackThread = <T extends Thread>(thread: Query<Packed<T>>): Query<T> =>
  unpackRows(thread, 'messages')

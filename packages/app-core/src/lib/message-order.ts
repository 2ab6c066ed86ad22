/** Where a message stands in its conversation, on every device alike. */
export interface MessageOrder {
  /** The sender's hybrid logical clock. */
  readonly l: number
  readonly c: number
  /** The sending device's id in hex, or `LOCAL_SYSTEM_DEV`. */
  readonly dev: string
  readonly seq: number
}

export interface Ordered {
  readonly ts: number
  readonly order?: MessageOrder
}

/** Stands for the device of rows that exist only here: after every id in hex. */
export const LOCAL_SYSTEM_DEV = '~~'

/** A row without an order stands at its time. */
export const placeOf = ({ ts, order }: Ordered): MessageOrder =>
  order ?? { l: ts, c: 0, dev: LOCAL_SYSTEM_DEV, seq: 0 }

export function cmpMessage(rowA: Ordered, rowB: Ordered): number {
  const a = placeOf(rowA)
  const b = placeOf(rowB)
  if (a.l !== b.l) return a.l - b.l
  if (a.c !== b.c) return a.c - b.c
  if (a.dev !== b.dev) return a.dev < b.dev ? -1 : 1
  return a.seq - b.seq
}

export const insertSorted = <M extends Ordered>(messages: readonly M[], m: M): M[] =>
  [...messages, m].sort(cmpMessage)

/*
 * Sorts items of any type by the subject the caller derives from each. Presence becomes a weight,
 * and ties fall through to message time, name and key, which keeps the order definite.
 */
import type { PresenceView } from '../../../gateways/index.ts'

const BUCKET_WEIGHT: Readonly<Record<PresenceView['coarseSeen'], number>> = {
  online: 0,
  recent: 1,
  yesterday: 2,
  weekday: 3,
  n_days_ago: 4,
  earlier: 5,
  unspecified: 6,
}
const UNKNOWN_WEIGHT = 6

export interface SeenSubject {
  readonly key: string
  readonly name: string
  /** Of the last message with the peer. */
  readonly lastTs?: number
  readonly presence?: { readonly coarse: PresenceView['coarseSeen']; readonly visible: boolean }
}

/**
 * A peer who hides being online weighs 6, not 0, the same as one without presence.
 */
const weightOf = ({ presence }: SeenSubject): number =>
  presence?.visible ? BUCKET_WEIGHT[presence.coarse] : UNKNOWN_WEIGHT

const { compare: compareNames } = new Intl.Collator('zh-Hans-CN')

/** Whoever was there last comes first, then whoever wrote last. */
export const cmpByLastSeen = (a: SeenSubject, b: SeenSubject): number =>
  weightOf(a) - weightOf(b) ||
  (b.lastTs ?? -1) - (a.lastTs ?? -1) ||
  compareNames(a.name, b.name) ||
  (a.key < b.key ? -1 : Number(a.key > b.key))

/**
 * Subjects are derived once per item, before the comparisons, and the input list keeps its order.
 */
export const sortByLastSeen = <Item>(
  items: readonly Item[],
  subjectOf: (item: Item) => SeenSubject,
): Item[] =>
  items
    .map((item) => ({ item, subject: subjectOf(item) }))
    .sort((a, b) => cmpByLastSeen(a.subject, b.subject))
    .map(({ item }) => item)

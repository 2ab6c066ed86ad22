import { assertKeyEpoch } from './messages.ts'

/** A group's keys by epoch, since old messages need old keys. A change makes a new ring. */
export type GroupKeyRing = ReadonlyMap<number, Uint8Array>

export const emptyKeyRing = (): GroupKeyRing => new Map()

export function addGroupKey(ring: GroupKeyRing, keyEpoch: number, key: Uint8Array): GroupKeyRing {
  assertKeyEpoch(keyEpoch)
  return new Map(ring).set(keyEpoch, key)
}

export const selectGroupKey = (ring: GroupKeyRing, keyEpoch: number): Uint8Array | undefined =>
  ring.get(keyEpoch)

export const pruneGroupKeys = (ring: GroupKeyRing, keepEpochs: readonly number[]): GroupKeyRing =>
  new Map([...ring].filter(([keyEpoch]) => keepEpochs.includes(keyEpoch)))

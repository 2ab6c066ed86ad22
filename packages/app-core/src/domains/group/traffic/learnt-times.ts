import { asRecord, createKeyedQueue, didHex } from '../../../lib/index.ts'
import type { GroupEngine } from '../engine.ts'

export type LearntTimesPorts = Pick<GroupEngine, 'chatKv' | 'serverTimeNow'>

type Times = ReadonlyMap<string, number>
type Names = readonly (string | number)[]

const isTime = (entry: [string, unknown]): entry is [string, number] => typeof entry[1] === 'number'

export type LearntTimes = ReturnType<typeof createLearntTimes>

/**
 * When this device learnt something of its groups. It holds against what was written later, and not
 * against what was on its way already, however often the program has ended in between.
 */
function createLearntTimes(prefix: string, { chatKv, serverTimeNow }: LearntTimesPorts) {
  const inTurn = createKeyedQueue()
  const known = new Map<string, Times>()

  const keyOf = (did: string, groupId: string): string => `${prefix}.${didHex(did)}.${groupId}`

  async function read(key: string): Promise<Times> {
    const times =
      known.get(key) ?? new Map(Object.entries(asRecord(await chatKv().get(key))).filter(isTime))
    known.set(key, times)
    return times
  }

  return {
    /**
     * These are all that holds now, or what becomes of those that are known. What was known before
     * keeps its time. A device that was away then counts from when it was told, as the others do.
     */
    learn(
      did: string,
      groupId: string,
      names: Names | ((known: readonly string[]) => Names),
      toldAt?: number,
    ): Promise<void> {
      const key = keyOf(did, groupId)
      const now = serverTimeNow()
      const learntAt = Math.min(toldAt || now, now)
      return inTurn(key, async () => {
        const before = await read(key)
        const all = typeof names === 'function' ? names([...before.keys()]) : names
        const after = new Map(all.map((name) => [`${name}`, before.get(`${name}`) ?? learntAt]))
        if (after.size === before.size && [...after.keys()].every((name) => before.has(name)))
          return
        await chatKv().set(key, Object.fromEntries(after))
        known.set(key, after)
      })
    },

    timesOf: (did: string, groupId: string): Promise<Times> => {
      const key = keyOf(did, groupId)
      return inTurn(key, () => read(key))
    },
  }
}

/** Since when this device has each key of its groups, by epoch. The key ring notes it. */
export const createKeyTimes = (ports: LearntTimesPorts): LearntTimes =>
  createLearntTimes('group-key-times.v1', ports)

/** Since when this device knows of each mute in its groups. */
export const createMuteTimes = (ports: LearntTimesPorts): LearntTimes =>
  createLearntTimes('group-mute-times.v1', ports)

/** What this device heard while its author was muted, by author and nonce. */
export const createSilencedTexts = (ports: LearntTimesPorts): LearntTimes =>
  createLearntTimes('group-silenced.v1', ports)

/** Since when this device knows of each member that they have left, by account or signing key. */
export const createLeaveTimes = (ports: LearntTimesPorts): LearntTimes =>
  createLearntTimes('group-leave-times.v1', ports)

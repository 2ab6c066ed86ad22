import {
  addGroupKey,
  emptyKeyRing,
  type GroupKeyRing,
  pruneGroupKeys,
  selectGroupKey,
  stepGroupKey,
} from '../../../crypto/index.ts'
import {
  AppCoreError,
  asRecord,
  bytesToHex,
  createKeyedQueue,
  didHex,
  hexToBytes,
  messageOf,
} from '../../../lib/index.ts'
import type { SecretStore } from '../../../storage/index.ts'
import type { GroupKey } from '../membership.ts'
import { createLentKeys } from './lent-keys.ts'
import { parseSecret } from './parse-secret.ts'

const KEY_BYTES = 32

/** An epoch has one key: a second one is a forgery, or another group's. */
export class GroupKeyConflictError extends Error {
  override readonly name = 'GroupKeyConflictError'

  constructor(groupId: string, epoch: number) {
    super(`[group-keyring] ${groupId.slice(0, 8)} epoch ${epoch} already holds a different key`)
  }
}

const keyFor = (did: string, groupId: string): string => `groupkeys.${didHex(did)}.${groupId}`

/** Skips whatever is no key of an epoch. */
function parseRing(text: string | null): GroupKeyRing {
  if (!text) return emptyKeyRing()
  return Object.entries(asRecord(parseSecret(text))).reduce((ring, [name, key]) => {
    const isKey = typeof key === 'string' && /^[0-9a-f]{64}$/i.test(key)
    return isKey && /^\d+$/.test(name) ? addGroupKey(ring, Number(name), hexToBytes(key)) : ring
  }, emptyKeyRing())
}

const isSameKey = (a: Uint8Array | undefined, b: Uint8Array): boolean =>
  a !== undefined && bytesToHex(a) === bytesToHex(b)

function checkLength({ length }: Uint8Array): void {
  if (length === KEY_BYTES) return
  throw new AppCoreError('ERR_GROUP_KEY_LENGTH', `a group key of ${length} bytes`)
}

/** The later epochs whose keys were derived from this one. The first two of a group are one step. */
function derivedFrom(ring: GroupKeyRing, groupId: string, epoch: number, key: Uint8Array) {
  const derived: number[] = []
  let next = Math.max(epoch, 1) + 1
  let step = stepGroupKey(key, groupId, next)
  while (isSameKey(ring.get(next), step)) {
    derived.push(next++)
    step = stepGroupKey(step, groupId, next)
  }
  return derived
}

const inOrder = (ring: GroupKeyRing): GroupKey[] =>
  [...ring].map(([epoch, key]) => ({ epoch, key })).sort((a, b) => a.epoch - b.epoch)

const formatRing = (ring: GroupKeyRing): string =>
  JSON.stringify(
    Object.fromEntries(inOrder(ring).map(({ epoch, key }) => [epoch, bytesToHex(key)])),
  )

export type GroupKeyring = ReturnType<typeof createGroupKeyring>

/**
 * Told of all epochs that a ring is about to hold, before anybody can use a new key, and of when that
 * was given, if not now.
 */
export type NoteEpochs = (
  did: string,
  groupId: string,
  epochs: readonly number[],
  givenAt?: number,
) => Promise<void>

/** The keys that each account holds of each of its groups, of either kind. */
export function createGroupKeyring(storage: SecretStore, noteEpochs?: NoteEpochs) {
  const inTurn = createKeyedQueue()
  const { lendGroupKey, lentGroupKeys, forgetLentKeys } = createLentKeys(storage)
  /** What was read last: a page of messages asks for the same ring fifty times. */
  const parsed = new Map<string, { readonly text: string | null; readonly ring: GroupKeyRing }>()

  const warn = (what: string) => (error: unknown) =>
    console.warn(`[group-keyring] ${what} 失败:`, messageOf(error))

  /** Fails where a ring is there and cannot be read: it must not be written over. */
  async function read(storageKey: string): Promise<GroupKeyRing> {
    const text = await storage.get(storageKey)
    const known = parsed.get(storageKey)
    if (known?.text === text) return known.ring
    const ring = parseRing(text)
    parsed.set(storageKey, { text, ring })
    return ring
  }

  async function loadGroupKeyRing(did: string, groupId: string): Promise<GroupKeyRing> {
    try {
      return await read(keyFor(did, groupId))
    } catch (error) {
      warn('load')(error)
      return emptyKeyRing()
    }
  }

  function change(
    did: string,
    groupId: string,
    next: (ring: GroupKeyRing) => GroupKeyRing,
    givenAt?: number,
  ): Promise<GroupKeyRing> {
    const storageKey = keyFor(did, groupId)
    return inTurn(storageKey, async () => {
      const before = await read(storageKey)
      const ring = next(before)
      if (ring === before) return ring
      await noteEpochs?.(did, groupId, [...ring.keys()], givenAt).catch(warn('note'))
      await storage.set(storageKey, formatRing(ring))
      await forgetLentKeys(did, groupId, (epoch) => ring.has(epoch))
      return ring
    })
  }

  /** All of them are kept, or none. */
  const putGroupKeys = (
    did: string,
    groupId: string,
    entries: readonly GroupKey[],
  ): Promise<GroupKeyRing> =>
    change(did, groupId, (before) =>
      entries.reduce((ring, { epoch, key }) => {
        checkLength(key)
        const held = selectGroupKey(ring, epoch)
        if (!held) return addGroupKey(ring, epoch, key)
        if (!isSameKey(held, key)) throw new GroupKeyConflictError(groupId, epoch)
        return ring
      }, before),
    )

  const heldGroupKeys = async (did: string, groupId: string): Promise<GroupKey[]> =>
    inOrder(await loadGroupKeyRing(did, groupId))

  return {
    /** Empty where it cannot be read. */
    loadGroupKeyRing,
    heldGroupKeys,
    putGroupKeys,
    lendGroupKey,
    lentGroupKeys,

    /**
     * For a key that the group's owner gives. Another one at its place was made up by a member, and so
     * is what was derived from that.
     */
    putOwnersGroupKey: (
      did: string,
      groupId: string,
      { epoch, key }: GroupKey,
      givenAt?: number,
    ): Promise<GroupKeyRing> =>
      change(
        did,
        groupId,
        (ring) => {
          checkLength(key)
          const held = selectGroupKey(ring, epoch)
          if (!held) return addGroupKey(ring, epoch, key)
          if (isSameKey(held, key)) return ring
          const derived = derivedFrom(ring, groupId, epoch, held)
          const kept = [...ring.keys()].filter((other) => !derived.includes(other))
          return addGroupKey(pruneGroupKeys(ring, kept), epoch, key)
        },
        givenAt,
      ),

    /** Fails where they cannot be read. Whoever makes a new key for want of one asks here. */
    readGroupKeys: async (did: string, groupId: string): Promise<GroupKey[]> =>
      inOrder(await read(keyFor(did, groupId))),

    putGroupKey: (
      did: string,
      groupId: string,
      epoch: number,
      key: Uint8Array,
    ): Promise<GroupKeyRing> => putGroupKeys(did, groupId, [{ epoch, key }]),

    getGroupKey: async (
      did: string,
      groupId: string,
      epoch: number,
    ): Promise<Uint8Array | undefined> =>
      selectGroupKey(await loadGroupKeyRing(did, groupId), epoch),

    /** The one that messages are sealed with: that of the highest epoch. */
    async currentGroupKey(
      did: string,
      groupId: string,
    ): Promise<{ keyEpoch: number; key: Uint8Array } | undefined> {
      const newest = (await heldGroupKeys(did, groupId)).at(-1)
      return newest && { keyEpoch: newest.epoch, key: newest.key }
    },

    /** In place of whatever is there. */
    async saveGroupKeyRing(did: string, groupId: string, ring: GroupKeyRing): Promise<void> {
      const storageKey = keyFor(did, groupId)
      const save = () => storage.set(storageKey, formatRing(ring))
      await inTurn(storageKey, save).catch(warn('save'))
    },

    pruneGroupKeyRing(
      did: string,
      groupId: string,
      keepEpochs: readonly number[],
    ): Promise<GroupKeyRing> {
      const storageKey = keyFor(did, groupId)
      return inTurn(storageKey, async () => {
        const ring = pruneGroupKeys(await read(storageKey), keepEpochs)
        await storage.set(storageKey, formatRing(ring))
        return ring
      })
    },

    async clearGroupKeyRing(did: string, groupId: string): Promise<void> {
      const storageKey = keyFor(did, groupId)
      const clear = async () => {
        await forgetLentKeys(did, groupId)
        parsed.delete(storageKey)
        await storage.remove(storageKey)
      }
      await inTurn(storageKey, clear).catch(warn('clear'))
    },
  }
}

import {
  asList,
  asRecord,
  bytesToHex,
  createKeyedQueue,
  didHex,
  didKey,
  hexToBytes,
  messageOf,
} from '../../../lib/index.ts'
import type { SecretStore } from '../../../storage/index.ts'
import type { GroupKey } from '../membership.ts'
import { parseSecret } from './parse-secret.ts'

/** In hex, as they are stored. */
interface LentKey {
  readonly epoch: number
  readonly key: string
  readonly givers: readonly string[]
}

/** A member could give any number of them. */
const MOST = 32

const keyFor = (did: string, groupId: string): string => `group-lent-keys.${didHex(did)}.${groupId}`

const parse = (text: string | null): LentKey[] =>
  asList(text && parseSecret(text)).flatMap((stored) => {
    const { epoch, key, givers } = asRecord(stored)
    const isWhole = typeof epoch === 'number' && typeof key === 'string'
    return isWhole ? { epoch, key, givers: asList(givers).map(String) } : []
  })

/**
 * Keys for which there is only one member's word. They open messages, and nothing is sealed with them.
 * They stay until the ring has their epoch: whoever gave one may be away for long.
 */
export function createLentKeys(storage: SecretStore) {
  const inTurn = createKeyedQueue()
  /** Also what a full disk has refused. */
  const known = new Map<string, readonly LentKey[]>()

  const warn = (error: unknown) => console.warn('[group-keyring] lent keys:', messageOf(error))

  async function read(name: string): Promise<readonly LentKey[]> {
    const before = known.get(name)
    if (before) return before
    try {
      const stored = parse(await storage.get(name))
      const keys = known.get(name) ?? stored
      known.set(name, keys)
      return keys
    } catch (error) {
      warn(error)
      return []
    }
  }

  async function write(name: string, keys: readonly LentKey[]): Promise<void> {
    known.set(name, keys)
    const write = keys.length > 0 ? storage.set(name, JSON.stringify(keys)) : storage.remove(name)
    await write.catch(warn)
  }

  return {
    /** Answers how many members have given this key by now. */
    lendGroupKey(
      did: string,
      groupId: string,
      { epoch, key }: GroupKey,
      giver: string,
    ): Promise<number> {
      const name = keyFor(did, groupId)
      const hex = bytesToHex(key)
      return inTurn(name, async () => {
        const keys = await read(name)
        const same = keys.find((other) => other.epoch === epoch && other.key === hex)
        const givers = [...new Set([...(same?.givers ?? []), didKey(giver)])]
        // Of what one member alone has given for an epoch, the last one counts.
        const isReplaced = (other: LentKey) =>
          other.epoch === epoch && other.givers.every((each) => each === didKey(giver))
        const others = keys.filter((other) => other !== same && !isReplaced(other))
        await write(name, [...others, { epoch, key: hex, givers }].slice(-MOST))
        return givers.length
      })
    },

    /** Those of one epoch: members may have given several, of which one is right. */
    lentGroupKeys: async (did: string, groupId: string, epoch: number): Promise<Uint8Array[]> =>
      (await read(keyFor(did, groupId)))
        .filter((each) => each.epoch === epoch)
        .map(({ key }) => hexToBytes(key)),

    /** For epochs that the ring has now, or for all. */
    forgetLentKeys(
      did: string,
      groupId: string,
      isForgotten: (epoch: number) => boolean = () => true,
    ): Promise<void> {
      const name = keyFor(did, groupId)
      return inTurn(name, async () => {
        const keys = await read(name)
        const left = keys.filter(({ epoch }) => !isForgotten(epoch))
        if (left.length < keys.length) await write(name, left)
      })
    },
  }
}

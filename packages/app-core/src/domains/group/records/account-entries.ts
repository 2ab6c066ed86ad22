import { createSerialQueue } from '../../../lib/index.ts'
import type { Kv } from '../../../storage/index.ts'

export interface EntryFormat<Value> {
  keyOf(account: string): string
  decode(stored: unknown): Iterable<readonly [string, Value]>
  encode(entries: ReadonlyMap<string, Value>): unknown
  onReadFailure?(error: unknown): void
}

/**
 * Entries that an account keeps as one stored value, held here for one account at a time. While that
 * value cannot be read it is not written either, which would replace it. Nothing here fails but the
 * writing.
 */
export function createAccountEntries<Value>(
  { get, set }: Pick<Kv, 'get' | 'set'>,
  { keyOf, decode, encode, onReadFailure = () => {} }: EntryFormat<Value>,
) {
  const inTurn = createSerialQueue()
  let owner: string | undefined
  let entries: ReadonlyMap<string, Value> = new Map()
  let isRead = false

  async function read(account: string): Promise<void> {
    if (owner === account && isRead) return
    let stored: Iterable<readonly [string, Value]> = []
    let hasFailed = false
    try {
      stored = decode(await get(keyOf(account)))
    } catch (error) {
      hasFailed = true
      onReadFailure(error)
    }
    entries = new Map([...(owner === account ? entries : []), ...stored])
    owner = account
    isRead = !hasFailed
  }

  return {
    /** Those of the account that was read last. */
    get: (name: string): Value | undefined => entries.get(name),

    load: (account: string): Promise<void> => inTurn(() => read(account)),

    /** What is there already stays. `more` is given what is there, and may add nothing. */
    add: (
      account: string,
      more: (has: (name: string) => boolean) => Iterable<readonly [string, Value]>,
    ): Promise<void> =>
      inTurn(async () => {
        await read(account)
        const added = [...more((name) => entries.has(name))].filter(([name]) => !entries.has(name))
        if (added.length === 0) return
        entries = new Map([...entries, ...added])
        if (isRead) await set(keyOf(account), encode(entries))
      }),
  }
}

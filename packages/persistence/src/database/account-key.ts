import { randomBytes } from 'node:crypto'
import { createKeyedQueue } from '@quorl/app-core/lib'

export interface KeyStore {
  get(key: string): Promise<string | null>
  set(key: string, value: string): Promise<void>
  remove(key: string): Promise<void>
}

const entryOf = (account: string): string => `sqlcipher.key.${account}`

/** For the whole process, because each session of an account has a manager of its own. */
const inTurn = createKeyedQueue()

/** The raw key of each account's file, as 64 lowercase hex digits. */
export function createAccountKeys(
  store: KeyStore,
  randomBytes32: () => Uint8Array = () => randomBytes(32),
) {
  async function read(account: string): Promise<string | null> {
    const key = await store.get(entryOf(account))
    return key && /^[0-9a-f]{64}$/i.test(key) ? key.toLowerCase() : null
  }

  return {
    read,
    remove: (account: string) => store.remove(entryOf(account)),

    /** Never twice at once: the file would get the one key, and the store keep the other. */
    readOrMake: (account: string): Promise<string> =>
      inTurn(account, async () => {
        const stored = await read(account)
        if (stored) return stored
        const key = Buffer.from(randomBytes32()).toString('hex')
        await store.set(entryOf(account), key)
        return key
      }),
  }
}

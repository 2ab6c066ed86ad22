/*
 * Keeps the accounts' own pictures as files in one folder per account, and in the preferences the
 * reference of the one last remembered. A path is built from a checked account name and the hash
 * in the reference, so saving the same picture twice meets the same file. Saving comes before
 * remembering: a reference is stored only if its file is already usable. Writes and removals of
 * that pointer go through one queue per account, and an epoch settles which wins when remembering
 * and forgetting overlap.
 */
import { createKeyedQueue, messageOf } from '../../../lib/index.ts'
import { type AvatarFileSystem, isUsable } from './file-system.ts'
import { accountFolder, avatarHash } from './reference.ts'

export interface AvatarLocalCachePorts {
  readonly fileSystem: AvatarFileSystem
  readonly preferences: {
    getItem(key: string): Promise<string | null>
    setItem(key: string, text: string): Promise<void>
    removeItem(key: string): Promise<void>
  }
  serverTimeNow(): number
}

const lastGoodKey = (account: string) => `own-avatar.last-good.${account}`

export type AvatarLocalCache = ReturnType<typeof createAvatarLocalCache>

/** The accounts' own pictures, and which of each was shown last, for a start without a network. */
export function createAvatarLocalCache(ports: AvatarLocalCachePorts) {
  const { fileSystem, preferences, serverTimeNow } = ports
  const inTurn = createKeyedQueue()
  /** Raised when an account's pointer is forgotten: what was to be remembered before has no place. */
  const epochs = new Map<string, number>()

  const epochOf = (account: string) => epochs.get(account) ?? 0
  const folderOf = (account: string) => `${fileSystem.documentDirectory}own-avatar/${account}/`

  function fileOf(did: string, ref: string) {
    // The hash comes back in lower case, so references that differ only in the case of their
    // digits share one file.
    const [account, hash] = [accountFolder(did), avatarHash(ref)]
    return account && hash ? { account, uri: folderOf(account) + hash } : undefined
  }

  async function readOwnAvatar(did: string, ref: string): Promise<string | null> {
    const file = fileOf(did, ref)
    return file && (await isUsable(fileSystem, file.uri)) ? file.uri : null
  }

  function forget(account: string): Promise<void> {
    // Raised at once, before the removal waits in the queue: a rememberOwnAvatar that began at
    // epoch 0 then meets 1 and writes nothing.
    epochs.set(account, epochOf(account) + 1)
    return inTurn(account, () => preferences.removeItem(lastGoodKey(account)))
  }

  return {
    readOwnAvatar,

    /** Copies it: the source stays where it is. */
    async saveOwnAvatar(did: string, ref: string, source: string): Promise<string | null> {
      const file = fileOf(did, ref)
      if (!file) return null
      const { account, uri } = file
      if (await isUsable(fileSystem, uri)) return uri
      // Copied under a name of its own first, so that a copy that breaks off leaves nothing under
      // the final name, where later calls look for a finished picture.
      const temporary = `${uri}.tmp-${serverTimeNow()}`
      await fileSystem.makeDirectoryAsync(folderOf(account))
      try {
        await fileSystem.copyAsync({ from: source, to: temporary })
        await fileSystem.moveAsync({ from: temporary, to: uri })
        return uri
      } finally {
        await fileSystem
          .deleteAsync(temporary)
          .catch((error) => console.warn('[avatar-cache] 清理临时头像失败:', messageOf(error)))
      }
    },

    async rememberOwnAvatar(did: string, ref: string): Promise<void> {
      const account = accountFolder(did)
      if (!account) return
      const epoch = epochOf(account)
      if (!(await readOwnAvatar(did, ref)) || epoch !== epochOf(account)) return
      await inTurn(account, async () => {
        // Compared again because the task may have waited: a forget in the meantime must not be
        // followed by the old reference.
        if (epoch === epochOf(account)) await preferences.setItem(lastGoodKey(account), ref)
      })
    },

    async readLastOwnAvatar(did: string): Promise<{ key: string; uri: string } | null> {
      const account = accountFolder(did)
      const key = account && (await preferences.getItem(lastGoodKey(account)))
      const uri = key && (await readOwnAvatar(did, key))
      return key && uri ? { key, uri } : null
    },

    async forgetLastOwnAvatar(did: string): Promise<void> {
      const account = accountFolder(did)
      if (account) await forget(account)
    },

    /** For an account that leaves this installation. */
    async removeOwnAvatarCache(did: string): Promise<void> {
      const account = accountFolder(did)
      if (!account) return
      await forget(account)
      await fileSystem.deleteAsync(folderOf(account))
    },
  }
}

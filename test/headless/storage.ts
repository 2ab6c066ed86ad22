/*
 * Keeps the secrets and preferences of a test desktop in maps that outlive a single run.
 * `secretsOn` and `preferencesOn` give asynchronous access to them and pass each operation through
 * the `read` or `write` of a `Life`. A new `DesktopStorage` over the same `Disk` therefore starts
 * with what is in its maps.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { PreferencePort } from '@quorl/app-core/storage'
import type { DesktopStorage } from '../../src/main/desktop/storage/index.ts'
import type { Life } from './life.ts'

export type Disk = ReturnType<typeof createDisk>

/** What a restart finds again. */
export const createDisk = () => ({
  installId: randomBytes(16).toString('hex'),
  preferences: new Map<string, string>(),
  secrets: new Map<string, string>(),
  /** A directory that is made at its first use, and removed after the test. */
  databases: join(tmpdir(), `quorl-disk-${randomUUID()}`),
})

export const secretsOn = ({ secrets }: Disk, { read, write }: Life) => ({
  // A missing key gives null, but a stored empty string comes back as it is.
  get: (key: string) => read(async () => secrets.get(key) ?? null),
  set: (key: string, text: string) => write(key, async () => void secrets.set(key, text)),
  remove: (key: string) => write(key, async () => void secrets.delete(key)),
  removeByPrefixes: (prefixes: readonly string[]) =>
    write(prefixes.join(), async () => {
      // Deleting the current key of a Map while iterating skips none of the others. An empty list
      // of prefixes removes nothing.
      for (const key of secrets.keys()) {
        if (prefixes.some((prefix) => key.startsWith(prefix))) secrets.delete(key)
      }
    }),
})

export const preferencesOn = ({ preferences }: Disk, { read, write }: Life): PreferencePort => ({
  getString: (key) => read(async () => preferences.get(key) ?? null),
  setString: (key, text) => write(key, async () => void preferences.set(key, text)),
  remove: (key) => write(key, async () => void preferences.delete(key)),
  keysWithPrefix: (prefix) =>
    read(async () => [...preferences.keys()].filter((key) => key.startsWith(prefix))),
  removeMany: (keys) =>
    write(keys.join(), async () => {
      for (const key of keys) preferences.delete(key)
    }),
})

/** Both, as the main process takes them. */
export function storageOn(disk: Disk, life: Life): DesktopStorage {
  // Closing leaves the maps as they are, for the next run to find.
  const close = async () => {}
  return {
    secureStorage: { ...secretsOn(disk, life), close },
    preferences: { ...preferencesOn(disk, life), close },
    close,
  }
}

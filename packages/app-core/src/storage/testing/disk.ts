import type { PreferencePort } from '../index.ts'
import type { Life } from './life.ts'

export type Disk = ReturnType<typeof createDisk>

/** What a restart finds again. */
export const createDisk = () => ({
  preferences: new Map<string, string>(),
  secrets: new Map<string, string>(),
})

export const secretsOn = ({ secrets }: Pick<Disk, 'secrets'>, { read, write }: Life) => ({
  get: (key: string) => read(async () => secrets.get(key) ?? null),
  set: (key: string, text: string) => write(key, async () => void secrets.set(key, text)),
  remove: (key: string) => write(key, async () => void secrets.delete(key)),
  keysWithPrefix: (prefix: string) =>
    read(async () => [...secrets.keys()].filter((key) => key.startsWith(prefix))),
  removeByPrefixes: (prefixes: readonly string[]) =>
    write(prefixes.join(), async () => {
      for (const key of secrets.keys()) {
        if (prefixes.some((prefix) => key.startsWith(prefix))) secrets.delete(key)
      }
    }),
})

export const preferencesOn = (
  { preferences }: Pick<Disk, 'preferences'>,
  { read, write }: Life,
): PreferencePort => ({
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

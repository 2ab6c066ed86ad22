import type { PreferencePort } from './ports.ts'

export type Kv = ReturnType<typeof createKv>

/** JSON values over the preferences. It adds no order: who reads, changes and writes, queues. */
export function createKv(preferences: PreferencePort) {
  return {
    /** Null where nothing is stored. What is stored is unknown until the caller has checked it. */
    async get(key: string): Promise<unknown> {
      const text = await preferences.getString(key)
      return text ? JSON.parse(text) : null
    },
    set: (key: string, value: unknown) => preferences.setString(key, JSON.stringify(value)),
    remove: (key: string) => preferences.remove(key),
    keysWithPrefix: (prefix: string) => preferences.keysWithPrefix(prefix),
    removeMany: (keys: readonly string[]) => preferences.removeMany(keys),
  }
}

import { createKv } from '../../../../../storage/index.ts'

/** Storage that outlives whatever the test makes over it. */
export function memoryStorage() {
  const kvTexts = new Map<string, string>()
  const secrets = new Map<string, string>()
  const kv = createKv({
    getString: async (key) => kvTexts.get(key) ?? null,
    setString: async (key, text) => void kvTexts.set(key, text),
    remove: async (key) => void kvTexts.delete(key),
    keysWithPrefix: async (prefix) => [...kvTexts.keys()].filter((key) => key.startsWith(prefix)),
    async removeMany(keys) {
      for (const key of keys) kvTexts.delete(key)
    },
  })
  const secure = {
    get: async (key: string) => secrets.get(key) ?? null,
    set: async (key: string, text: string) => void secrets.set(key, text),
    remove: async (key: string) => void secrets.delete(key),
  }
  return { kv, secure, kvTexts, secrets }
}

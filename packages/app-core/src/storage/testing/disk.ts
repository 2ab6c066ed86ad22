/*
 * Two maps hold what outlives a process, and both the secrets and the preferences are views of
 * them made by `textsOn`. Each operation is handed to the given `Life` as a read or a write, so
 * the life decides whether it takes place. Views made with a new life over the same disk find the
 * texts that the former one left.
 */
import type { PreferencePort } from '../index.ts'
import type { Life } from './life.ts'

export type Disk = ReturnType<typeof createDisk>

/** What a restart finds again. */
export const createDisk = () => ({
  preferences: new Map<string, string>(),
  secrets: new Map<string, string>(),
})

/** As with the program's own files, only what changes them counts as a write. */
function textsOn(texts: Map<string, string>, { read, write }: Life) {
  function removeAll(what: string, isMeant: (key: string) => boolean): Promise<void> {
    const remove = async () => {
      for (const key of texts.keys()) if (isMeant(key)) texts.delete(key)
    }
    // Where no key matches, nothing is written, so a life that is limited in its writes is not
    // charged for the call.
    return [...texts.keys()].some(isMeant) ? write(what, remove) : read(remove)
  }

  return {
    get: (key: string) => read(async () => texts.get(key) ?? null),
    set(key: string, text: string): Promise<void> {
      const put = async () => void texts.set(key, text)
      // Putting back the text that is already there changes nothing, so it passes as a read.
      return texts.get(key) === text ? read(put) : write(key, put)
    },
    remove: (key: string) => removeAll(key, (other) => other === key),
    keysWithPrefix: (prefix: string) =>
      read(async () => [...texts.keys()].filter((key) => key.startsWith(prefix))),
    removeMany: (keys: readonly string[]) => removeAll(keys.join(), (key) => keys.includes(key)),
    removeByPrefixes: (prefixes: readonly string[]) =>
      removeAll(prefixes.join(), (key) => prefixes.some((prefix) => key.startsWith(prefix))),
  }
}

export function secretsOn({ secrets }: Pick<Disk, 'secrets'>, life: Life) {
  const { removeMany: _, ...secretTexts } = textsOn(secrets, life)
  return secretTexts
}

export function preferencesOn(
  { preferences }: Pick<Disk, 'preferences'>,
  life: Life,
): PreferencePort {
  const { get, set, remove, keysWithPrefix, removeMany } = textsOn(preferences, life)
  return { getString: get, setString: set, remove, keysWithPrefix, removeMany }
}

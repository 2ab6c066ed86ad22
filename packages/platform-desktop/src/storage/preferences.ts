/*
 * Binds the file store to preferences.json with a plain UTF-8 codec, and offers its calls under
 * the names of the port.
 */
import type { PreferencePort } from '@quorl/app-core/storage'
import { createFileStore } from './file-store.ts'

export interface DesktopPreferences extends PreferencePort {
  close(): Promise<void>
}

/** What may be read by anyone who can read the profile. */
export function createDesktopPreferences(directory: string): DesktopPreferences {
  const store = createFileStore(directory, 'preferences.json', {
    check() {},
    encode: (text) => Buffer.from(text),
    // Fatal, so that broken UTF-8 ends in ERR_STORAGE_CORRUPT instead of turning into replacement
    // characters.
    decode: (bytes) => new TextDecoder('utf-8', { fatal: true }).decode(bytes),
  })
  const { get, set, remove, keysWithPrefix, removeMany, close } = store
  return { getString: get, setString: set, remove, keysWithPrefix, removeMany, close }
}

import { join } from 'node:path'
import {
  createDesktopPreferences,
  createDesktopSecureStorage,
  type StringEncryption,
} from '@quorl/platform-desktop/storage'

export type DesktopStorage = ReturnType<typeof createDesktopStorage>

/** The secrets and the preferences below one root: the profile's, or those of its self-check. */
export function createDesktopStorage(
  root: string,
  backend: StringEncryption,
  platform: string = process.platform,
) {
  const directory = join(root, 'storage', 'secure')
  const secureStorage = createDesktopSecureStorage({ directory, backend, platform })
  const preferences = createDesktopPreferences(join(root, 'storage', 'preferences'))

  return {
    secureStorage,
    preferences,

    /** Waits for the writes of both, even where closing one of them fails. */
    async close(): Promise<void> {
      const stores = [secureStorage.close(), preferences.close()]
      await Promise.allSettled(stores)
      await Promise.all(stores)
    },
  }
}

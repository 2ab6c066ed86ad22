import { AUTH_SESSION_KEY } from '@quorl/app-core/domains/identity/accounts'
import { asText } from '@quorl/app-core/lib'
import type { Kv } from '@quorl/app-core/storage'
import { requireWrites } from './persistence.ts'

const REMOVED_KEY = 'desktop.device-removal.v1'

/** That an account has removed this device, from then until the user has confirmed it. */
export function createDeviceRemoval(kv: Kv, forgetDevice: (did: string) => Promise<void>) {
  let removed: string | null = null

  /** Signs the account out here, for good. */
  const clearRemovedSession = (did: string): Promise<void> =>
    requireWrites([kv.remove(AUTH_SESSION_KEY), forgetDevice(did)])

  return {
    clearRemovedSession,

    /** Whose device was removed. */
    removedDevice: () => removed,

    /** Holds at once, whether it can be written down or not. */
    async flagDeviceRemoval(did: string): Promise<void> {
      removed = did
      await kv.set(REMOVED_KEY, did)
    },

    /** Whatever the last run could not clear is cleared now. */
    async restore(): Promise<void> {
      removed = asText(await kv.get(REMOVED_KEY)) || null
      if (removed === null) return
      await clearRemovedSession(removed).catch(() => {
        console.warn('[desktop-accounts] removed_device_cleanup_pending')
      })
    },

    async confirm(): Promise<void> {
      await kv.remove(REMOVED_KEY)
      removed = null
    },
  }
}

import { AsyncLocalStorage } from 'node:async_hooks'
import type { DeviceSessionPorts } from '@quorl/app-core/domains/identity/device'
import type { Kv } from '@quorl/app-core/storage'
import type { SecureStore } from '@quorl/platform-desktop/storage'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { rememberRemovedDevice } from './cleanup.ts'

type BeforeWrite = (key: string, text: string) => Promise<void>

/** Shared by everything that one operation calls, however deep. */
interface Scope {
  failure?: { readonly cause: unknown }
  readonly beforeWrite?: BeforeWrite
}

type StoragePorts = Pick<
  DeviceSessionPorts,
  'kvGet' | 'kvSet' | 'kvRemove' | 'secureGet' | 'secureSet' | 'secureRemove' | 'noteReplacedDevice'
>

export type DeviceStorage = ReturnType<typeof createDeviceStorage>

/** Where the keys of this installation's devices are, and a way back to what was there before. */
export function createDeviceStorage(kv: Kv, secure: Pick<SecureStore, 'get' | 'set' | 'remove'>) {
  const scopes = new AsyncLocalStorage<Scope>()

  const reporting =
    <Args extends unknown[], T>(access: (...args: Args) => Promise<T>) =>
    async (...args: Args): Promise<T> => {
      try {
        return await access(...args)
      } catch (cause) {
        const scope = scopes.getStore()
        if (scope) scope.failure ??= { cause }
        throw cause
      }
    }

  const ports: StoragePorts = {
    kvGet: kv.get,
    kvSet: reporting(kv.set),
    kvRemove: reporting(kv.remove),
    secureGet: reporting(secure.get),
    secureSet: reporting(async (key, text) => {
      await scopes.getStore()?.beforeWrite?.(key, text)
      await secure.set(key, text)
    }),
    secureRemove: secure.remove,
    noteReplacedDevice: (...device) => rememberRemovedDevice(kv, ...device),
  }

  /**
   * Fails when the storage has failed anywhere in the work. A device session that can't be read
   * answers that there is none, and a broken store must not pass for an account that is missing.
   */
  async function strictly<T>(work: () => Promise<T>, beforeWrite?: BeforeWrite): Promise<T> {
    const scope: Scope = scopes.getStore() ?? { beforeWrite }
    const [outcome] = await Promise.allSettled([scopes.run(scope, work)])
    if (scope.failure) throw new DesktopSessionError('ERR_DESKTOP_DEVICE_STORAGE', scope.failure)
    if (outcome.status === 'rejected') throw outcome.reason
    return outcome.value
  }

  return {
    ports,
    strictly,

    /** Remembers the secrets that its work overwrites. */
    checkpoint() {
      const writes = new Map<string, { readonly before: string | null; readonly written: string }>()

      return {
        run: <T>(work: () => Promise<T>): Promise<T> =>
          strictly(work, async (key, written) => {
            const { before } = writes.get(key) ?? { before: await secure.get(key) }
            writes.set(key, { before, written })
          }),

        /** Leaves alone what somebody else has written since. */
        async restore(): Promise<void> {
          for (const [key, { before, written }] of writes) {
            if ((await secure.get(key)) !== written) continue
            await (before === null ? secure.remove(key) : secure.set(key, before))
          }
        },
      }
    },
  }
}

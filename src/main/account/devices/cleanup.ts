import {
  type AccountLifecyclePorts,
  createTwoFactor,
} from '@quorl/app-core/domains/identity/accounts'
import type { DeviceSessionManager, RemarkKeyStore } from '@quorl/app-core/domains/identity/device'
import { createPullCursors } from '@quorl/app-core/domains/message/chat/runtime'
import {
  localSessionTag,
  sessionStoragePrefixes,
} from '@quorl/app-core/domains/message/chat/session'
import { didKey, isValidDid } from '@quorl/app-core/lib'
import type { Kv } from '@quorl/app-core/storage'
import { createAccountDb, type DesktopSqlDriver } from '@quorl/persistence/database'
import type { SecureStore } from '@quorl/platform-desktop/storage'
import { tellCause } from '../../desktop/log/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import {
  conversationKeys,
  GROUP_SECRETS,
  groupIdsOf,
  keysIn,
  ownedBy,
  PREFERENCES,
  PRIVACY_LEAVES,
  pullKeys,
  ROUTES,
} from './account-keys.ts'

export interface AccountCleanupPorts extends Pick<RemarkKeyStore, 'clearRemarkPdk'> {
  readonly kv: Kv
  readonly secureStorage: SecureStore
  readonly device: Pick<
    DeviceSessionManager,
    'clearDeviceSessionForDid' | 'suspendDeviceSessionForDid'
  >
  createSqlDriver(): DesktopSqlDriver
  clearWalletIdentity(did: string): Promise<void>
  /** Pictures, whatever was sent and received, and the log. */
  removeFiles(did: string): Promise<void>
}

const retiredPrefix = (did: string) => `desktop.retired-dr-tag.${didKey(did)}.`

/** A device whose keys are gone has still left its ratchet sessions here, under this key's tag. */
export async function rememberRemovedDevice(kv: Kv, did: string, ikPub: string): Promise<void> {
  const tag = localSessionTag(ikPub)
  if (tag !== 'none') await kv.set(retiredPrefix(did) + tag, true)
}

export type AccountCleanup = ReturnType<typeof createDesktopAccountCleanup>

const incomplete = (cause?: unknown) => new DesktopSessionError('ERR_ACCOUNT_CLEANUP', { cause })

/** Removes what this installation has of an account, in the steps of the core's removal. */
export function createDesktopAccountCleanup(ports: AccountCleanupPorts) {
  const { kv, secureStorage, device } = ports
  const { clearTwoFactor } = createTwoFactor(kv)
  const { clearCursorsForDid } = createPullCursors({ chatKv: () => kv })
  let state: 'idle' | 'running' | 'failed' = 'idle'
  let failure: unknown
  let groupsCleared: Promise<void> | undefined

  function assertComplete(): void {
    if (state !== 'running') throw incomplete(failure)
  }

  /** The core goes on past a step that fails. Here those after it then touch nothing any more. */
  const step =
    <T>(work: (did: string) => Promise<T>) =>
    async (did: string): Promise<T> => {
      assertComplete()
      try {
        return await work(did)
      } catch (error) {
        state = 'failed'
        failure = error
        tellCause(error)
        throw error
      }
    }

  /** The first group takes all others along: each change of the secrets writes all of them anew. */
  const clearGroups = step((did) => {
    groupsCleared ??= secureStorage.removeByPrefixes(ownedBy(did, GROUP_SECRETS))
    return groupsCleared
  })

  /** What the account shared with its peers under each key that it had here, and all the rest. */
  async function removeStored(did: string, ikPub: string | null): Promise<void> {
    const markers = await kv.keysWithPrefix(retiredPrefix(did))
    const tags = new Set(markers.map((key) => key.slice(retiredPrefix(did).length)))
    if (ikPub !== null) tags.add(localSessionTag(ikPub))
    tags.delete('none')
    const sessions = [...tags].map(sessionStoragePrefixes)
    await secureStorage.removeByPrefixes(sessions.flatMap(({ secure }) => secure))
    const keys = await keysIn(kv, [
      ...ownedBy(did, PREFERENCES),
      ROUTES,
      ...sessions.flatMap((session) => session.kv),
    ])
    await kv.removeMany([...keys, ...markers])
  }

  async function clearCursors(did: string): Promise<void> {
    // First: the cursors alone tell which conversations the account had.
    await kv.removeMany(await conversationKeys(kv, did))
    await clearCursorsForDid(did) // it only logs what fails
    if ((await pullKeys(kv, did)).length > 0) throw incomplete()
  }

  /** Fails where `deleteAccountDb` only logs it: a file that is still there then keeps its key. */
  async function deleteDatabase(did: string): Promise<void> {
    const failures: unknown[] = []
    const noting = (remove: (name: string) => Promise<void>) => async (name: string) => {
      if (failures.length === 0) await remove(name).catch((error) => void failures.push(error))
    }
    const driver = ports.createSqlDriver()
    const { deleteAccountDb } = createAccountDb({
      driver: { ...driver, remove: noting(driver.remove) },
      keyStore: { ...secureStorage, remove: noting(secureStorage.remove) },
      accountId: didKey,
      migrate: async () => {}, // it is never opened
    })
    await deleteAccountDb(did)
    if (failures.length > 0) throw failures[0]
  }

  return {
    /** What the core's removal does here, within `run` alone. */
    hooks: {
      listGroupIds: step((did) => groupIdsOf(secureStorage, did)),
      secrets: {
        clearGroupKeyRing: clearGroups,
        clearGk: clearGroups,
        clearPrivacyInviteVer: clearGroups,
        clearRemarkPdk: step(ports.clearRemarkPdk),
        clearPrivacyLeaves: step((did) =>
          secureStorage.removeByPrefixes(ownedBy(did, PRIVACY_LEAVES)),
        ),
        clearWalletIdentity: step(ports.clearWalletIdentity),
        clearTwoFactor: step(clearTwoFactor),
      },
      /** That went when its core stopped. But a removal that has failed by now ends here. */
      clearAccountScopedMemory: assertComplete,
      clearCursors: step(clearCursors),
      deleteAccountDb: step(deleteDatabase),
      removeAvatarFiles: step(ports.removeFiles),
    } satisfies Partial<AccountLifecyclePorts>,

    clearDevice: step((did) =>
      device.clearDeviceSessionForDid(did, {
        strict: true,
        beforeRemove: (ikPub) => removeStored(did, ikPub),
      }),
    ),

    /**
     * Completes when the removal has left nothing. After a failure it can be asked again, and
     * finishes what the first time has begun: until then only a new sign-in leads into the account.
     */
    async run<T>(did: string, removal: () => Promise<T>): Promise<T> {
      if (state !== 'idle' || !isValidDid(did)) throw incomplete()
      state = 'running'
      groupsCleared = undefined
      try {
        await device.suspendDeviceSessionForDid(did)
        const result = await removal()
        assertComplete()
        return result
      } catch (error) {
        tellCause(error)
        throw incomplete(error)
      } finally {
        state = 'idle'
      }
    },

    /** What it shared with its peers stays until the account is removed, and is found again then. */
    forgetRemovedDevice: (did: string): Promise<void> =>
      device.clearDeviceSessionForDid(did, {
        strict: true,
        beforeRemove: async (ikPub) => {
          if (ikPub !== null) await rememberRemovedDevice(kv, did, ikPub)
        },
      }),
  }
}

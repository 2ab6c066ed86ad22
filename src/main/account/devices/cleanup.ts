import type { DeviceSessionManager } from '@quorl/app-core/domains/identity/device'
import {
  localSessionTag,
  sessionStoragePrefixes,
} from '@quorl/app-core/domains/message/chat/session'
import { canonicalDid, didKey, isValidDid } from '@quorl/app-core/lib'
import type { Kv } from '@quorl/app-core/storage'
import { createAccountDb, type DesktopSqlDriver } from '@quorl/persistence/database'
import type { SecureStore } from '@quorl/platform-desktop/storage'
import { tellCause } from '../../desktop/log/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'

export interface AccountCleanupPorts {
  readonly kv: Kv
  readonly secureStorage: SecureStore
  readonly device: Pick<
    DeviceSessionManager,
    'clearDeviceSessionForDid' | 'suspendDeviceSessionForDid'
  >
  createSqlDriver(): DesktopSqlDriver
  clearWalletIdentity(did: string): Promise<void>
  /** Pictures, and whatever was sent and received. */
  removeFiles(did: string): Promise<void>
}

/**
 * What begins with one of these and the account's name is the account's. Other accounts have keys
 * that name it too, as somebody whom they know: those stay.
 */
const SECRETS = [
  'ann-key.',
  'ann-seen.',
  'group-note.',
  'groupkeys.',
  'priv-invite-link.',
  'priv-invitever.',
  'privgk-admissions.',
  'privgk-leaves.',
  'privgk-owner.',
  'privgk.',
  'remark.pdk.',
]
/** Followed by the address of each conversation of the account. */
const CURSORS = 'chat.cursor.v1.'
const PREFERENCES = [
  CURSORS,
  'call.terminals.v1:',
  'chat.held.v1.',
  'chat.invite_card_status.v1.',
  'chat.invite_card_used.v1.',
  'chat.poisonrun.v1.',
  'conference-answers:v1:',
  'gkrecover.requests.v1.',
  'gkrecover.since.',
  'group-avatars.',
  'group-key-times.v1.',
  'group-mute-times.v1.',
  'group-visible-from.v1.',
  'group.announcedJoin.v1.',
  'group.keyDebts.v1.',
  'my-profile.',
  'privacy-key-step.',
  'security.two_factor.v1.',
  'stranger-banner.',
]
/** Where all accounts' peers have their stores, which is found again. It tells whom somebody knew. */
const ROUTES = 'swarm.route.v1.'

/** Belongs to a conversation, and so to every account that has it. */
const BY_ADDRESS = ['chat.hlc.v1.', 'push.devtag.v1.']

/** Some write the name in full. */
const namesOf = (did: string): string[] => [didKey(did), canonicalDid(did)]

const ownedBy = (did: string, prefixes: readonly string[]): string[] =>
  prefixes.flatMap((prefix) => namesOf(did).map((name) => prefix + name))

const retiredPrefix = (did: string) => `desktop.retired-dr-tag.${didKey(did)}.`

/** What no other account needs of the conversations that this one has. */
function conversationKeys(did: string, cursors: readonly string[]): string[] {
  const isOwn = (key: string) => key.startsWith(`${CURSORS}${didKey(did)}.`)
  const addressOf = (key: string) => key.slice(key.lastIndexOf('.') + 1)
  const ofOthers = new Set(cursors.filter((key) => !isOwn(key)).map(addressOf))
  return cursors
    .filter(isOwn)
    .map(addressOf)
    .filter((address) => !ofOthers.has(address))
    .flatMap((address) => BY_ADDRESS.map((prefix) => prefix + address))
}

/** A device whose keys are gone has still left its ratchet sessions here, under this key's tag. */
export async function rememberRemovedDevice(kv: Kv, did: string, ikPub: string): Promise<void> {
  const tag = localSessionTag(ikPub)
  if (tag !== 'none') await kv.set(retiredPrefix(did) + tag, true)
}

export type AccountCleanup = ReturnType<typeof createDesktopAccountCleanup>

/** Removes what this installation has of an account. */
export function createDesktopAccountCleanup(ports: AccountCleanupPorts) {
  const { kv, secureStorage, device } = ports

  /** All at once: each change of the secrets writes all of them anew. */
  async function removeStored(did: string, ikPub: string | null): Promise<void> {
    const markers = await kv.keysWithPrefix(retiredPrefix(did))
    const tags = new Set(markers.map((key) => key.slice(retiredPrefix(did).length)))
    if (ikPub !== null) tags.add(localSessionTag(ikPub))
    tags.delete('none')
    const sessions = [...tags].map(sessionStoragePrefixes)
    await secureStorage.removeByPrefixes([
      ...ownedBy(did, SECRETS),
      ...sessions.flatMap(({ secure }) => secure),
    ])
    const prefixes = [
      ...ownedBy(did, PREFERENCES),
      ROUTES,
      ...sessions.flatMap((session) => session.kv),
    ]
    const keys = await Promise.all(prefixes.map(kv.keysWithPrefix))
    const shared = conversationKeys(did, await kv.keysWithPrefix(CURSORS))
    await kv.removeMany([...keys.flat(), ...shared, ...markers])
  }

  /** It only logs what fails. Then this fails, and a file that is still there keeps its key. */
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
    /**
     * Completes when nothing is left. After a failure it can be asked again, and finishes what the
     * first time has begun: until then only a new sign-in leads into the account.
     */
    async run(did: string): Promise<void> {
      try {
        if (!isValidDid(did)) throw new DesktopSessionError('ERR_IDENTITY_MISMATCH')
        await device.suspendDeviceSessionForDid(did)
        await device.clearDeviceSessionForDid(did, {
          strict: true,
          beforeRemove: (ikPub) => removeStored(did, ikPub),
        })
        await ports.clearWalletIdentity(did)
        await deleteDatabase(did)
        await ports.removeFiles(did)
      } catch (error) {
        tellCause(error)
        throw new DesktopSessionError('ERR_ACCOUNT_CLEANUP')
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

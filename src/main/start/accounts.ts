import type { AppCore } from '@quorl/app-core/api'
import type { IdentityContext } from '@quorl/app-core/domains/identity/accounts'
import type { DesktopSqlDriver } from '@quorl/persistence/database'
import type { SystemName } from '../../shell/index.ts'
import { removeAttachments } from '../account/attachments/index.ts'
import { createStoredAvatars, type StoredAvatarsPorts } from '../account/avatars/index.ts'
import {
  type AccountData,
  createConversationData,
  type FindData,
  listedConversationPref,
  requireParts,
  type SystemEvents,
} from '../account/data/index.ts'
import {
  type AttachConversations,
  createLoginServices,
  type LoginServices,
  type NetworkPorts,
} from '../account/devices/index.ts'
import type { DesktopIdentity } from '../account/identity/index.ts'
import { INTERNET, type WebPorts } from '../account/link-preview/index.ts'
import { createMessagePipeline } from '../account/pipeline/index.ts'
import { clearDesktopLog } from '../desktop/log/index.ts'
import { bindUnreadBadge } from '../desktop/platform/index.ts'
import type { DesktopServices } from '../desktop/services/index.ts'
import type { DesktopStorage } from '../desktop/storage/index.ts'
import { createAccountParts } from './account-parts.ts'

export interface AccountsPorts {
  readonly config: DesktopServices
  readonly network: NetworkPorts
  /** Of tests, whose pages are all on this machine. */
  readonly web?: WebPorts
  readonly storage: DesktopStorage
  /** Opens the accounts' databases, and makes their directory: not before there is an account. */
  createSqlDriver(): DesktopSqlDriver
  readonly avatars: StoredAvatarsPorts
  /** Where the accounts keep what they send and receive. */
  readonly mediaDirectory: string
  readonly systemLifecycle: SystemEvents
  /** Messages begin to pass once this has settled. Without it, they do at once. */
  readonly firstScreen?: Promise<void>
  /** Of a program that shares its process with another one, as tests do. */
  readonly context?: IdentityContext
  readonly platform: SystemName
  /** Answers whether the desktop shows it. */
  setBadge(count: number): boolean
}

/**
 * Signing in, and the data and messages of whichever account has. The identity builds on them, and is
 * there when the first account comes.
 */
export function createAccounts(ports: AccountsPorts, identity: () => DesktopIdentity) {
  const { storage, createSqlDriver, systemLifecycle, firstScreen, setBadge } = ports
  const { mediaDirectory, web = INTERNET } = ports
  const { secureStorage } = storage
  const datas = new WeakMap<AppCore, AccountData>()
  const findData: FindData = (core) => datas.get(core)
  const login: LoginServices = createLoginServices({
    ...ports,
    attachConversations,
    isLockedOut: (core) => findData(core)?.loadError === 'ERR_STORAGE_CORRUPT',
    async removeFiles(did) {
      await avatars.removeAccount(did)
      await removeAttachments(mediaDirectory, did)
      await clearDesktopLog()
    },
  })
  const { fetch } = ports.network
  const avatars = createStoredAvatars({ ...ports.avatars, fetch }, login)

  function showUnread({ messages }: AppCore, data: AccountData): () => void {
    return bindUnreadBadge({
      platform: ports.platform,
      messages,
      prefs: data.prefs,
      counts(conversation) {
        const pref = listedConversationPref(conversation, messages.ownerDid(), data)
        return pref !== undefined && !data.prefs.isPrefMuted(pref)
      },
      setBadgeCount: setBadge,
    })
  }

  async function attachConversations(
    ...[core, did, deviceId, transport]: Parameters<AttachConversations>
  ): Promise<() => Promise<void>> {
    const driver = createSqlDriver()
    const data = createConversationData(core, {
      driver,
      secureStorage,
      did,
      deviceId,
      systemLifecycle,
      onReadable: () =>
        void identity()
          .reload(did)
          .catch(() => console.warn('[desktop] reload_failed', { code: 'ERR_IDENTITY_SWITCH' })),
    })
    const services = login
    const session = identity().owner.session()
    const pipeline = createMessagePipeline({
      core,
      data,
      services,
      transport,
      systemLifecycle,
      firstScreen,
      createParts: (ports) =>
        createAccountParts(ports, avatars, { parent: mediaDirectory, fetch }, web, (cause) =>
          login.handleRevocation(identity(), session, cause),
        ),
    })
    const account = requireParts(data)
    const releaseBadge = showUnread(core, account)
    datas.set(core, account)

    return async () => {
      datas.delete(core)
      releaseBadge()
      await pipeline.close()
      await data.close()
    }
  }

  return { login, findData, avatars }
}

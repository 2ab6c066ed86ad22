import { messageStateOf } from '@quorl/app-core/api'
import {
  createContactService,
  createContactsStore,
  createContactsSync,
  createPeerPresence,
  createPrefSync,
} from '@quorl/app-core/domains/conversation'
import { createPrivacyPreferences } from '@quorl/app-core/domains/identity/settings'
import { conversationWith } from '@quorl/app-core/domains/message'
import {
  createBlockGateway,
  createConvPrefGateway,
  createNameGateway,
  createPresenceGateway,
  createPrivacyGateway,
  createProfileGateway,
  createRelationGateway,
} from '@quorl/app-core/gateways'
import { createLaterTries, createSerialQueue, didKey, joined, without } from '@quorl/app-core/lib'
import { createContactDao, createConvPrefDao } from '@quorl/persistence/dao'
import { AccountSyncScope } from '@quorl/protocol-ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { ContactDirectory } from '../data/index.ts'
import type { AccountPart, PartPorts } from '../pipeline/index.ts'
import { createAdmission } from './admission.ts'
import { createStrangerCheck } from './stranger-check.ts'

export type AccountContacts = ReturnType<typeof createAccountContacts>

/** The first part of every account: the others ask it whom to trust. */
export function createAccountContacts({
  core,
  data,
  services,
  texts,
  runtime,
}: Pick<PartPorts, 'core' | 'data' | 'services' | 'texts' | 'runtime'>) {
  const { store, json, clock } = services.services
  const { accountDid, database } = data
  const { serverTimeNow } = store
  const { loadRemarkPdk } = services
  let isStopped = false
  /** The session that would sign may be another account's by then. */
  const whileOpen =
    <Args extends unknown[], T>(read: (...args: Args) => Promise<T>) =>
    async (...args: Args): Promise<T> => {
      if (isStopped) throw new DesktopSessionError('ERR_STALE_SESSION')
      return read(...args)
    }
  const resolveStoreForDid = whileOpen(store.resolveStoreForDid)

  const privacy = createPrivacyPreferences(createPrivacyGateway(store))
  const privacyTries = createLaterTries(refreshPrivacy)
  let privacyReads = 0
  /** They may have been changed on another device, which need not say so. */
  async function refreshPrivacy(): Promise<void> {
    if (isStopped) return
    privacyReads++
    const isRead = await privacy.refreshPrivacyPrefs()
    privacyReads--
    if (isStopped) return
    privacyTries.note(accountDid, !isRead)
    texts().sendHeldReadReceipts()
  }

  const names = createNameGateway({
    ...clock,
    ...json,
    baseUrl: services.config.nameBaseUrl,
    loadDeviceSession: services.device.loadDeviceSession,
  })
  const profiles = createProfileGateway(store)
  const service = createContactService({
    ...joined(
      createRelationGateway(store),
      createBlockGateway(store),
      without(names, 'resolveIdentity'),
    ),
    // A thousand people take a while. Whoever of them is left when the account goes isn't asked for.
    resolveIdentity: whileOpen(names.resolveIdentity),
    getProfile: whileOpen(profiles.getProfile),
    batchGetProfiles: whileOpen(profiles.batchGetProfiles),
    resolveStoreForDid,
    loadRemarkPdk,
  })

  let hasFailed = false
  const rows = createContactDao({ dbWrite: database.dbWrite, serverTimeNow })
  /** The store of contacts only logs a failed read and goes on empty. */
  const noted =
    <Args extends unknown[], T>(read: (...args: Args) => Promise<T>) =>
    async (...args: Args): Promise<T> => {
      try {
        return await read(...args)
      } catch (error) {
        hasFailed = true
        throw error
      }
    }
  const contacts = createContactsStore({
    repository: {
      ...joined(without(database, 'openAccountDb'), without(rows, 'listContacts')),
      openAccountDb: noted(database.openAccountDb),
      listContacts: noted(rows.listContacts),
    },
    service,
    serverTimeNow,
  })

  let loading: Promise<void> | undefined
  /** Names and pictures need them before there is a network. */
  function loadContacts(): Promise<void> {
    if (!loading || hasFailed) {
      hasFailed = false
      loading = contacts.loadContactsForDid(accountDid)
    }
    return loading
  }
  void loadContacts()

  const sync = createContactsSync({
    ...joined(without(service, 'pullBlocks'), contacts),
    loadRemarkPdk,
  })
  const { contactDids, restore, knowsBlocks, refreshAfterContactChange, ...steps } =
    createAdmission({
      data,
      contacts,
      sync,
      privacy,
      loadContacts,
      refreshPrivacy,
      runtime,
      refreshAccountConvPrefs: (did) => texts().refreshAccountConvPrefs(did),
    })

  const prefSync = createPrefSync({
    ...createConvPrefGateway(store),
    repository: joined(database, createConvPrefDao(database.dbWrite)),
    notifyMuteCommitted: (did) =>
      runtime().sendAccountSyncNotice(did, AccountSyncScope.ACCOUNT_SYNC_SCOPE_CONV_PREFS),
    serverTimeNow,
  })

  const { getPresence, batchGetPresence } = createPresenceGateway(store)
  const presence = createPeerPresence({
    ...without(store, 'resolveStoreForDid'),
    resolveStoreForDid,
    getPresence: whileOpen(getPresence),
    batchGetPresence: whileOpen(batchGetPresence),
  })
  presence.setPresenceViewer(didKey(accountDid))

  const dismissalKey = (conversationId: string) =>
    `stranger-banner.${didKey(accountDid)}.${conversationId}`
  const directory: ContactDirectory = {
    contacts: {
      ...without(contacts, 'addContact'),
      async addContact(...added) {
        const did = await contacts.addContact(...added)
        void contacts.hydrateContactIdentities()
        return did
      },
    },
    restore,
    localFailed: () => hasFailed || data.loadError !== undefined,
    async localReady() {
      await data.ready
      await loadContacts()
      if (directory.localFailed() || !contacts.contactsLoadedFor(accountDid)) {
        throw new DesktopSessionError('ERR_CONTACTS_LOAD')
      }
    },
    blockReady: () => contacts.contactsLoadedFor(accountDid) && knowsBlocks(),
    isBannerDismissed: async (conversationId) =>
      (await services.kv.get(dismissalKey(conversationId))) === true,
    async dismissBanner(conversationId) {
      await services.kv.set(dismissalKey(conversationId), true)
      data.noteChange()
    },
  }
  data.install({ contacts: directory, presence, loadPrefSync: async () => prefSync })

  const inTurn = createSerialQueue()

  return {
    ...steps,
    resume: refreshPrivacy,
    allowsReadReceipts: () => privacyReads === 0,
    stop(): void {
      isStopped = true
      privacyTries.forget()
    },
    async close(): Promise<void> {
      contacts.clearContactsInMemory()
      await loading // it may open the database
    },
    contacts,
    service,
    privacy,
    timeline: { contacts, privacy },
    engine: {
      contactDids,
      async isStranger(did: string) {
        if (!contacts.contactsLoadedFor(accountDid) || contacts.isContact(did)) return false
        if (didKey(did) === didKey(accountDid)) return false // another device of the user
        const chat = conversationWith(messageStateOf(core), did)
        return !chat || (await data.messages.sendingDevicesOf(chat.id)).length === 0
      },
      /** One that is under way may have read before the change. */
      async refreshBlocksFromStore(did: string) {
        const read = inTurn(() => contacts.refreshBlocksFromStore(did))
        await read.catch(refreshAfterContactChange) // which has the blocks too, and goes on trying
      },
      refreshAfterContactChange,
      refreshAfterPrivacyChange: refreshPrivacy,
      confirmStranger: createStrangerCheck({
        isStranger: (did) => !contacts.isBlocked(did) && !texts().allowsIncomingMsg(did),
        async restore() {
          await Promise.all([restore(), refreshPrivacy()])
        },
      }),
      setBlockChangedNotifier: service.setBlockChangedNotifier,
      setContactsChangedNotifier: service.setContactsChangedNotifier,
    },
  } satisfies AccountPart & Record<string, unknown>
}

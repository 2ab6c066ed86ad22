import type { ContactsStore, ContactsSync } from '@quorl/app-core/domains/conversation'
import type { PrivacyPreferences } from '@quorl/app-core/domains/identity/settings'
import type { RelayService } from '@quorl/app-core/domains/message/chat/runtime'
import { didKey, mapConcurrent, messageOf, sleep } from '@quorl/app-core/lib'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { ConversationData } from '../data/index.ts'

const RETRY_MS = 3000
/** A new device may learn of thousands at once. */
const PULLS = 5

export interface AdmissionPorts {
  readonly data: Pick<ConversationData, 'accountDid' | 'noteNetStep'>
  readonly contacts: Pick<
    ContactsStore,
    'contactsLoadedFor' | 'getContacts' | 'hydrateContactIdentities' | 'waitForFreshBlocks'
  >
  readonly sync: Pick<ContactsSync, 'refreshAfterContactChange'>
  readonly privacy: Pick<
    PrivacyPreferences,
    'getPrivacyPrefsSnapshot' | 'hydratePrivacyPrefs' | 'privacyPrefsLoadedFor'
  >
  loadContacts(): Promise<void>
  /** Never fails: what cannot be read is tried again by itself. */
  refreshPrivacy(): Promise<void>
  refreshAccountConvPrefs(did: string): Promise<void>
  runtime(): Pick<RelayService, 'pullPeerNow' | 'setBlockListGate'>
}

/** Lets the account's messages wait until it is known whose it takes. */
export function createAdmission(ports: AdmissionPorts) {
  const { data, contacts, sync, privacy, loadContacts, refreshPrivacy, runtime } = ports
  const { accountDid, noteNetStep } = data
  let lastGate = 0
  let knowsBlocks = false

  const contactDids = (): string[] =>
    contacts
      .getContacts()
      .filter(({ state }) => state !== 'blocked')
      .map(({ did }) => did)

  const takesContactsOnly = (): boolean =>
    privacy.getPrivacyPrefsSnapshot().whoCanMsg === 'contacts'

  /** Brings the contacts in line with the store, and tells who is new. */
  async function refresh(): Promise<string[]> {
    const before = new Set(contactDids().map(didKey))
    await sync.refreshAfterContactChange(accountDid)
    void contacts.hydrateContactIdentities() // the store knows them by DID alone
    return contactDids().filter((did) => !before.has(didKey(did)))
  }

  /** What they have written: whoever is a contact is missing among those whom the store names. */
  const pull = (added: readonly string[]) =>
    mapConcurrent(added, PULLS, (did) => runtime().pullPeerNow(did))

  async function restore(): Promise<void> {
    void pull(await refresh())
  }

  /** What comes from a contact whom this device does not know yet would be refused for good. */
  async function refreshInTheEnd(): Promise<string[]> {
    const gate = ++lastGate
    for (;;) {
      try {
        return await refresh()
      } catch (error) {
        if (!contacts.contactsLoadedFor(accountDid)) throw error
        console.warn('[contacts] restore failed, messages wait:', messageOf(error))
      }
      await sleep(RETRY_MS)
      if (gate !== lastGate) return [] // whoever waits does so for the later one now
    }
  }

  /** For what is told of only once. */
  function restoreInTheEnd(): Promise<string[]> {
    const refreshed = refreshInTheEnd()
    refreshed.then(pull, () => {}) // it fails only for an account that was left
    return refreshed
  }

  return {
    contactDids,
    restore,

    /** Whether somebody who is not blocked here isn't blocked elsewhere either. */
    knowsBlocks: () => knowsBlocks,

    async load(): Promise<void> {
      noteNetStep('blocks', 'pending')
      await Promise.all([loadContacts(), privacy.hydratePrivacyPrefs(accountDid)])
      if (privacy.privacyPrefsLoadedFor(accountDid)) return
      noteNetStep('blocks', 'fail')
      throw new DesktopSessionError('ERR_MESSAGE_PRIVACY_NOT_READY')
    },

    async admit(): Promise<void> {
      await contacts.waitForFreshBlocks(accountDid)
      knowsBlocks = true
      // The engine then pulls from all of them.
      if (takesContactsOnly()) await refreshInTheEnd()
      noteNetStep('blocks', 'ok')
    },

    async readmit(): Promise<void> {
      const refreshed = refreshPrivacy()
      // Whoever is refused as things are known here is refused for good.
      if (privacy.getPrivacyPrefsSnapshot().whoCanMsg !== 'anyone') await refreshed
      if (takesContactsOnly()) await refreshInTheEnd()
    },

    /** What changed while this device was away, or before it heard of changes. */
    async catchUp(): Promise<void> {
      await Promise.all([restore(), ports.refreshAccountConvPrefs(accountDid)])
    },

    /** Another device of the account has changed them. */
    async refreshAfterContactChange(): Promise<void> {
      // The next message may be the new contact's.
      if (takesContactsOnly()) runtime().setBlockListGate(accountDid, restoreInTheEnd())
      else await restore().catch(() => void restoreInTheEnd())
    },
  }
}

/*
 * Keeps the contacts of the open account in memory and copies changes to its database. User
 * actions, fetched identities and lists from the store all become a Merged value that goes through
 * `apply`, which shows it, tells the listeners and then writes the rows. Adding, removing and
 * remarks wait for the store's consent, while blocks hold here first and are pushed afterwards.
 * Switching accounts replaces `ready`, by which unfinished work finds out that it is out of date.
 */
import { createListeners, didHex, didKey, messageOf, normalizeDid } from '../../../lib/index.ts'
import { createBlockList } from './block-list.ts'
import {
  type Contact,
  contactIndex,
  displayContactName,
  type RemoteContact,
  sorted,
} from './contact.ts'
import { createContactWrites } from './contact-writes.ts'
import { createIdentities } from './identities.ts'
import {
  blockedFrom,
  blockedStranger,
  importRemote,
  type Merged,
  reconcileBlocks,
  reconcileSocial,
  unblocked,
} from './merge.ts'
import type { ContactService } from './service.ts'

/**
 * Db is opaque here: the store gets it from the repository and only hands it back.
 */
export interface ContactsPorts<Db> {
  repository: {
    accountDbDidHex(): string | null
    getAccountDb(): Db | null
    openAccountDb(did: string): Promise<Db>
    listContacts(db: Db): Promise<readonly Contact[]>
    getContactByDid(db: Db, did: string): Promise<Contact | null>
    upsertContact(db: Db, contact: Contact): Promise<void>
    deleteContact(db: Db, did: string): Promise<void>
  }
  service: Pick<
    ContactService,
    | 'fetchPeerCard'
    | 'fetchPeerCardsMany'
    | 'pullBlocks'
    | 'pushAddContact'
    | 'pushBlock'
    | 'pushDelete'
    | 'pushRemark'
    | 'searchIdentity'
  >
  serverTimeNow(): number
}

const logFailure = (what: string) => (error: unknown) =>
  console.warn(`[contacts] ${what}:`, messageOf(error))

export type ContactsStore = ReturnType<typeof createContactsStore>

/** Whom the signed-in account knows and whom it blocks. Each change makes a new list. */
export function createContactsStore<Db>(ports: ContactsPorts<Db>) {
  const { repository, service, serverTimeNow } = ports
  const listeners = createListeners<[]>(logFailure('listener failed'))
  // Replaced and never changed in place, since `apply` and the index rely on the identity of the
  // list and its entries.
  let contacts: readonly Contact[] = []
  /** Of this very list: chats ask for contacts at each of their changes. */
  let byHex: ReadonlyMap<string, Contact> | undefined
  let ownerDid: string | null = null
  let loading = false
  // Stays false after a failed read although loading ends, so changes then live in memory only.
  let isRead = false
  /** Another one for each load and after each account: work that outlives them compares it. */
  let ready: Promise<void> = Promise.resolve()

  // The index must go with its list, or lookups would find old records. The next getContact builds
  // it again.
  function show(next: readonly Contact[]): void {
    contacts = next
    byHex = undefined
  }

  function getContact(did: string): Contact | undefined {
    byHex ??= contactIndex(contacts)
    return byHex.get(didKey(did))
  }

  const contactsReady = () => ready
  // False during a load, so callers await contactsReady first and then check, as the account may
  // have changed meanwhile.
  const contactsLoadedFor = (did: string): boolean =>
    !loading && ownerDid !== null && didKey(ownerDid) === didKey(did)

  /** Rows that could not be read are not written over. */
  const database = (): Db | null => (isRead ? repository.getAccountDb() : null)

  // Does nothing when the new list holds the same objects in the same order, whatever `written`
  // and `dropped` say. A merge must therefore make a new object for each changed contact. Row
  // writes are not awaited: a failure is only logged, and memory stays ahead of the database.
  function apply({ contacts: next, written, dropped }: Merged): void {
    const isSame = next.length === contacts.length && next.every((each, i) => each === contacts[i])
    if (isSame) return
    show(next)
    listeners.emit()
    const db = database()
    if (db === null) return
    for (const contact of written) {
      repository.upsertContact(db, contact).catch(logFailure('写库失败'))
    }
    for (const { did } of dropped) repository.deleteContact(db, did).catch(logFailure('删库失败'))
  }

  // A known contact keeps its place, and a new one goes to the front: BOB and then EVE gives [EVE,
  // BOB].
  function put(contact: Contact): void {
    const known = getContact(contact.did)
    const next = known
      ? contacts.map((other) => (other === known ? contact : other))
      : [contact, ...contacts]
    apply({ contacts: next, written: [contact], dropped: [] })
  }

  // Compares objects, so the contact must come from the current list. A copy would remove nothing.
  const drop = (contact: Contact): void =>
    apply({
      contacts: contacts.filter((other) => other !== contact),
      written: [],
      dropped: [contact],
    })

  // The helpers get functions instead of values, so they see the account of the moment and not the
  // one at creation.
  const shared = { ...service, ownerDid: () => ownerDid, contactsReady, contactsLoadedFor }
  const writes = createContactWrites({ ...shared, getContact, put, drop, serverTimeNow })
  const identities = createIdentities({
    ...shared,
    getContacts: () => contacts,
    apply,
    serverTimeNow,
  })

  /** Rises with each change that another device has made to who is blocked. */
  let blockRevision = 0

  // Also the block list's reconcile port, so each pulled list that changes something raises the
  // revision. Gives the number of rows written or dropped.
  function reconcileRemoteBlocks(blocked: readonly string[]): number {
    const merged = reconcileBlocks(contacts, blocked, serverTimeNow())
    apply(merged)
    const changes = merged.written.length + merged.dropped.length
    blockRevision += changes
    return changes
  }

  // Push and forget stay inside: blockPeer and unblockPeer push only after the local change, and
  // `enter` forgets.
  const {
    push: pushBlock,
    forget: forgetBlocks,
    ...blockList
  } = createBlockList({
    ...shared,
    reconcile: reconcileRemoteBlocks,
  })

  // Must start right after `enter`, whose promise it takes as its own mark.
  async function read(did: string): Promise<void> {
    const load = ready
    const isCurrent = () => ready === load
    try {
      const stored = await repository.listContacts(await repository.openAccountDb(did))
      // Another load or a sign-out has replaced `ready`, and these rows must not appear under the
      // next account.
      if (!isCurrent()) return
      show(stored)
      isRead = true
    } catch (error) {
      logFailure('加载失败')(error)
    }
    // An outdated read must not end the loading of the one that followed it.
    if (!isCurrent()) return
    loading = false
    listeners.emit()
  }

  // Resets everything that belongs to one account before listeners hear of it, so they never see
  // old contacts under a new owner. Owed blocks are dropped too, or they would be pushed for the
  // next account.
  function enter(did: string | null, load: Promise<void>): void {
    ready = load
    show([])
    ownerDid = did
    loading = did !== null
    isRead = false
    forgetBlocks()
    identities.resetIdRefreshMarks()
    listeners.emit()
  }

  // The promise is already complete, so nobody waits for a load that will not come.
  const leave = (): void => enter(null, Promise.resolve())

  return {
    ...writes,
    ...identities,
    ...blockList,
    /** What was read from the store while it rose is out of date. */
    getContactWriteRevision: () => writes.getContactWriteRevision() + blockRevision,
    contactsReady,
    contactsLoadedFor,
    getContact,
    displayContactName,
    sorted,
    contactIndex,
    reconcileRemoteBlocks,
    subscribe: listeners.add,
    getContacts: () => contacts,
    isContact: (did: string): boolean => getContact(did) !== undefined,
    isBlocked: (did: string): boolean => getContact(did)?.state === 'blocked',
    searchGlobal: (keyword: string) => service.searchIdentity(keyword),

    /** Never fails: what cannot be read counts as no contacts. */
    loadContactsForDid(did: string): Promise<void> {
      const { promise, resolve } = Promise.withResolvers<void>()
      // The promise has to be in place before `read` begins. It also completes for a load that was
      // overtaken, so check contactsLoadedFor after awaiting it.
      enter(did, promise)
      void read(did).then(resolve)
      return promise
    },

    clearContactsInMemory: leave,

    clearContactsForDid(did: string): void {
      if (ownerDid !== null && didKey(ownerDid) === didKey(did)) leave()
    },

    /** Undefined while nobody can tell. */
    findLoadedContact: (accountDid: string, did: string): Contact | null | undefined =>
      contactsLoadedFor(accountDid) ? (getContact(did) ?? null) : undefined,

    async findContactByDid(accountDid: string, did: string): Promise<Contact | null> {
      if (contactsLoadedFor(accountDid)) return getContact(did) ?? null
      const isOpen = repository.accountDbDidHex() === didKey(accountDid)
      // Without an open database of this account the answer is null, the same as for a peer who is
      // no contact.
      const db = isOpen ? repository.getAccountDb() : null
      return db && repository.getContactByDid(db, `did:vq:${didHex(did)}`)
    },

    blockPeer(written: string): void {
      const did = normalizeDid(written)
      const known = getContact(did)
      if (known?.state === 'blocked') return
      // A contact's record remembers that it was 'single', so unblocking can restore it. A
      // stranger gets a record just for the block.
      put(known ? blockedFrom(known, 'single') : blockedStranger(did, serverTimeNow()))
      pushBlock(did, true)
    },

    unblockPeer(written: string): void {
      const known = getContact(written)
      if (known?.state !== 'blocked') return
      // Only a former contact is kept, and a blocked stranger's record goes altogether.
      if (known.prevState === 'single') put(unblocked(known))
      else drop(known)
      pushBlock(known.did, false)
    },

    importContacts(rows: readonly RemoteContact[]): void {
      if (rows.length > 0) apply(importRemote(contacts, rows, serverTimeNow()))
    },

    /** Tells how many are gone. */
    reconcileRemoteSocial(rows: readonly RemoteContact[], blocked: readonly string[]): number {
      // Unlike reconcileRemoteBlocks, this does not raise the revision.
      const merged = reconcileSocial(contacts, rows, blocked, serverTimeNow())
      apply(merged)
      return merged.dropped.length
    },

    // Keeps only the contacts named in `related`, blocked ones included: with BOB and EVE here,
    // [BOB] drops EVE and gives 1. An empty list drops everyone.
    reconcileRemovedContacts(related: readonly string[]): number {
      const hexes = new Set(related.map(didKey))
      const [kept, dropped] = [true, false].map((isKept) =>
        contacts.filter(({ did }) => hexes.has(didKey(did)) === isKept),
      )
      apply({ contacts: kept, written: [], dropped })
      return dropped.length
    },
  }
}

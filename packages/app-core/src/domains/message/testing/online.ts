/*
 * Brings one person online in a test network, with the real engine and relay runtime. `goOnline`
 * enrolls a device, enters the account on a temporary database and hands the runtime a host made
 * of the device, the messenger and the receipt ledger. `journalOf` supplies that ledger and the
 * opener of the journal, both over the same account database as the timeline. The runtime starts
 * last, and its start is awaited before the person is returned.
 */
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { createPendingInboundDao, createReceiptExclusionDao } from '@quorl/persistence/dao'
import { onTestFinished } from 'vitest'
import { install } from '../../../../../../test/headless/index.ts'
import { createReceiptLedger } from '../chat/receipts/index.ts'
import { isCountable, type JournalStore } from '../chat/receive/index.ts'
import {
  createMessageDeps,
  createMessageEngine,
  createRelayRuntime,
  type HostPorts,
} from '../chat/runtime/index.ts'
import type { Account } from './account.ts'
import { createMessenger, type FarSide } from './messenger.ts'
import { temporaryInstallation } from './temporary.ts'

const nothing = () => {}
const done = async () => {}

/** What the engine keeps in the account's database beside the timeline. */
function journalOf({ accounts, clock }: Account) {
  const ports = { dbWrite: accounts.dbWrite, serverTimeNow: () => clock.now }
  const journal = createPendingInboundDao({ ...ports, isCountable })
  const receipts = createReceiptExclusionDao(ports)

  // Asks for the database at each call and gives null when there is none. The store that it
  // returns stays bound to the database found then, so it should be opened anew after the
  // account's database has changed.
  function open(did?: string): JournalStore | null {
    const db = accounts.getAccountDb(did)
    return (
      db && {
        existingMessageIds: (ids, peerDid) => journal.existingMessageIds(db, ids, peerDid),
        journalBatch: (entries) => journal.journalBatch(db, entries),
        listByPeer: (peerDid) => journal.listPendingByPeer(db, peerDid),
        listByDevice: (sender, device) => journal.listPendingByDevice(db, sender, device),
        deleteMany: (ids) => journal.deletePendingMany(db, ids),
        notePendingFailure: (...failure) => journal.notePendingFailure(db, ...failure),
        noteMergeFailure: (...failure) => journal.notePendingMergeFailure(db, ...failure),
      }
    )
  }

  const ledger = createReceiptLedger({
    accountDidHex: accounts.accountDbDidHex,
    open() {
      const db = accounts.getAccountDb()
      // This is the outer `open`, not a recursion: the name of a shorthand method is not in scope
      // inside its own body. Called without a did, it asks for the same database as the line
      // above.
      const store = open()
      return (
        db &&
        store && {
          ...store,
          listPendingByPeer: store.listByPeer,
          loadExclusionStates: (peer) => receipts.loadExclusionStates(db, peer),
          saveExclusionState: (...state) => receipts.saveExclusionState(db, ...state),
          loadReceiptCache: (...key) => receipts.loadReceiptCache(db, ...key),
          saveReceiptCache: (...cache) => receipts.saveReceiptCache(db, ...cache),
        }
      )
    },
  })
  return { ledger, openJournal: open }
}

/** A person at their program, with the real engine between them and the others. */
export async function goOnline(
  net: ServiceNetwork,
  phone: PhoneAccount = net.phone.createAccount(),
) {
  const desk = install(net)
  const { session } = await desk.enroll(phone)
  const { did, deviceId } = session
  const { serverTimeNow } = desk.services.clock
  const clock = {
    // A getter, because the account reads `clock.now` whenever it needs the time. A plain number
    // would stop its clock at the moment of going online.
    get now() {
      return serverTimeNow()
    },
  }
  const account = temporaryInstallation().start(clock)
  const far: FarSide = {}
  const person = createMessenger(account, far, deviceId)
  await person.enter(did)
  const { ledger, openJournal } = journalOf(account)

  // Where names coincide, the later entry wins: the person's members replace those of the device
  // and the ledger, and the ports written out below replace all three.
  const host: HostPorts = {
    ...ledger,
    ...desk.device,
    ...person,
    openJournal,
    isPersistReady: account.storage.isPersistReady,
    // Wrapped, because `beginMergeBatch` works on a private field of the state and would throw if
    // it were called without its object.
    beginMergeBatch: () => account.state.beginMergeBatch(),
    endMergeBatch: () => account.state.endMergeBatch(),
    conversationDids: () => account.state.conversations.map((conversation) => conversation.did),
    contactDids: () => [],
    hasPrivacyHistory: () => false,
    setSyncing: nothing,
    getSyncedOnce: () => true,
    markSyncedOnce: nothing,
    refreshBlocksFromStore: done,
    refreshAfterContactChange: done,
    requestDeviceCheck: nothing,
    prewarmRelaySeed: nothing,
    prewarmRelays: nothing,
    noteNetStep: nothing,
    markColdStart: nothing,
    pushLog: nothing,
    pushCallNoise: nothing,
    traceReceive: nothing,
    callTag: () => '',
    setMessageSender: (sender) => Object.assign(far, { sender }),
    setReactionSender: (reactionSender) => Object.assign(far, { reactionSender }),
    setEditSender: (editSender) => Object.assign(far, { editSender }),
    setReadReceiptSender: (readSender) => Object.assign(far, { readSender }),
    setRetryHandler: nothing,
    setPeerPullHandler: nothing,
    setBlockChangedNotifier: nothing,
    setContactsChangedNotifier: nothing,
  }
  const deps = createMessageDeps()
  deps.configureMessageDeps({ kv: desk.kv, secure: desk.secure, deviceSession: desk.device })
  const engine = createMessageEngine({ deps, services: desk.services, accounts: desk.gateway })
  const runtime = createRelayRuntime(engine, host)
  // Registered before the runtime starts, so that a failed start is cleaned up too. The runtime
  // stops first because its ports use the database that `leave` closes. Vitest runs these hooks in
  // reverse order, so the temporary directory, registered earlier, is removed after both.
  onTestFinished(async () => {
    await runtime.stop()
    await person.leave()
  })
  // An already fulfilled promise, so whatever waits for this gate goes on at once. It is set
  // before the account starts.
  runtime.setBlockListGate(did, Promise.resolve())
  await runtime.onAccountChanged(desk.waku)

  return { ...person, did, deviceId, runtime, waku: desk.waku }
}

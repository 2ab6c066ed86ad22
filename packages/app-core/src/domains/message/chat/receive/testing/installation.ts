import { createChatDao, createPendingInboundDao } from '@quorl/persistence/dao'
import type { DbWrite, DesktopDatabase } from '@quorl/persistence/database'
import { utf8 } from '../../../../../lib/index.ts'
import { decodeMessage, MSG_TYPE } from '../../../../../lib/proto/index.ts'
import { immortal, type Life } from '../../../../../storage/testing/life.ts'
import type { DeviceSession } from '../../../../identity/device/index.ts'
import type { ChatMessage } from '../../../timeline/index.ts'
import { createMessageDeps, type JournalStore, type MessagePorts } from '../../dependencies.ts'
import { createInboundRecovery } from '../../recovery/index.ts'
import { createSyncTiming } from '../../runtime/sync-timing.ts'
import {
  createConversationClocks,
  createPlaintextSender,
  createSequences,
  type SendOptions,
} from '../../send/index.ts'
import { UNWATCHED } from '../../send/testing/unwatched.ts'
import { createSessionLock } from '../../session/index.ts'
import { bytesToDid } from '../../wire/index.ts'
import { defaultDecryptorDeps } from '../decryptor-deps.ts'
import { createInboundJournal } from '../inbound-journal.ts'
import { isCountable } from '../journal-policy.ts'
import { createOrderGate } from '../order-gate.ts'
import {
  conversationPeer,
  envelopeFromMessage,
  orderOf,
  type ReceivedMessage,
} from '../parsed-message.ts'
import { createRealtimeIngress, type IngressPorts } from '../realtime-ingress.ts'
import { createBatchReceiver } from '../receive-batch.ts'
import type { Accounts } from './accounts.ts'

/** What everybody can learn of an account. */
type Directory = Pick<Accounts, 'getPrekeyBundle' | 'storeGetAccountIK' | 'storeListDevices'>

export interface World {
  readonly accounts: Accounts
  /** All that was published, which the store keeps. */
  readonly stored: Uint8Array[]
}

/** What one device keeps from one run of the program to the next. */
export interface Disk {
  readonly session: DeviceSession
  readonly db: DesktopDatabase
  readonly dbWrite: DbWrite
  /**
   * Made anew for each run, so that storage is bound to the life of that run.
   */
  storage(life: Life): Pick<MessagePorts, 'kv' | 'secure'>
}

const { HELLO, MESSAGE } = MSG_TYPE

/** Runs the program on a disk, until its life ends. */
export async function start(
  { accounts, stored }: Pick<World, 'stored'> & { readonly accounts: Directory },
  disk: Disk,
  life: Life = immortal,
  gate = createOrderGate(),
) {
  const { session, db, dbWrite } = disk
  const { did } = session
  const serverTimeNow = () => Date.now()
  const storage = disk.storage(life)
  const ports = createMessageDeps()
  ports.configureMessageDeps({
    ...storage,
    deviceSession: {
      loadDeviceSession: async () => session,
      subscribeDeviceSessionSaved: () => () => {},
    },
  })
  const withSessionLock = createSessionLock()
  const timing = createSyncTiming(ports)
  const deps = await defaultDecryptorDeps({
    ...ports,
    // Looked up on the directory at each call, so a method that a test replaces there later takes
    // effect.
    storeGetAccountIK: (account) => accounts.storeGetAccountIK(account),
    storeListDevices: (account) => accounts.storeListDevices(account),
    getPrekeyBundle: (account) => accounts.getPrekeyBundle(account),
    serverTimeNow,
    isStranger: async () => true,
  })
  if (!deps) throw new Error('no device')

  const rows = createPendingInboundDao({ dbWrite, serverTimeNow, isCountable })
  // Each write carries the name of its step, `journal`, `settle` or `failure`, by which `life` can
  // tell them apart.
  const journal: JournalStore = {
    existingMessageIds: (ids, peer) => life.read(() => rows.existingMessageIds(db, ids, peer)),
    journalBatch: (entries) => life.write('journal', () => rows.journalBatch(db, entries)),
    listByPeer: (peer) => life.read(() => rows.listPendingByPeer(db, peer)),
    listByDevice: (...place) => life.read(() => rows.listPendingByDevice(db, ...place)),
    deleteMany: (ids) => life.write('settle', () => rows.deletePendingMany(db, ids)),
    notePendingFailure: (...failure) =>
      life.write('failure', () => rows.notePendingFailure(db, ...failure)),
    noteMergeFailure: (...failure) =>
      life.write('failure', () => rows.notePendingMergeFailure(db, ...failure)),
    noteShown: (ids) => life.write('failure', () => rows.notePendingShown(db, ids)),
  }
  const chats = createChatDao({
    // `storeRows` already holds a job when it calls these, and a second one queued from inside
    // would wait for the first to end.
    dbWrite: (task) => task(), // each call is part of a job
    searchableText: (text) => text,
    parseMedia: () => null,
    mediaFrameReady: () => false,
    mediaItemSize: () => 0,
  })

  const log = {
    /** Texts as they were shown, one after the other. */
    merged: [] as string[],
    /** The ids of those that are shown as missing. */
    missing: [] as string[],
    /** Those that no receipt may confirm any more. */
    lost: [] as string[],
    /** What was confirmed, as ids. */
    receipts: [] as string[],
    /** From whom is to be pulled again in some seconds. */
    later: [] as string[],
  }
  // Switches for tests. They are read at each call, so a change takes effect in the middle of a
  // run.
  const state = { isCurrent: true, isPersistReady: true, isWritten: true, mayReceive: true }
  const shownRows: [peerDid: string, row: ChatMessage][] = []
  let batches = 0

  // Writes the collected rows in one transaction, but not while a merge batch is open: three texts
  // merged within a batch cost one commit at its end. Nobody awaits the write, so a reader has to
  // queue behind it.
  function storeRows(): void {
    if (batches > 0 || shownRows.length === 0) return
    // Empties the list at once, so rows that arrive during the write go into the next one and none
    // is stored twice.
    const batch = shownRows.splice(0)
    void life.write('rows', () =>
      dbWrite(() =>
        db.withTransactionAsync(async () => {
          for (const [did, row] of batch) {
            // Before each message, so that its conversation exists even for the first text of a
            // new peer.
            await chats.upsertConversation(db, { id: did, did, unread: 0, messages: [] }, 0)
            await chats.upsertMessage(db, did, row)
          }
        }),
      ),
    )
  }

  // Shared by journal, batch receiver, recovery and ingress, so they all work with the same gate,
  // lock and account.
  const host = {
    withSessionLock,
    gate,
    timing,
    chatDiag: ports.chatDiag,
    chatBoostPeer() {},
    deps: () => deps,
    sameAccount: () => state.isCurrent,
    openJournal: () => journal,
    isPersistReady: () => state.isPersistReady,
    flushWrites: async () => state.isWritten,
    beginMergeBatch: () => void batches++,
    endMergeBatch() {
      // Batches may overlap: when one of two ends, the count falls from 2 to 1 and the rows still
      // wait.
      batches--
      storeRows()
    },
    wasRejected: async () => false,
    recordLost: async (_: string, deviceHex: string, seq: number) =>
      void log.lost.push(`${deviceHex}:${seq}`),
    appendUndecryptable: (_: string, { id }: { id: string }) => void log.missing.push(id),

    async mergeDecrypted({ id, plaintext, ...message }: ReceivedMessage, self16: Uint8Array) {
      // Undecrypted messages and types other than hello and message leave no trace in log or rows.
      if (!plaintext || ![HELLO, MESSAGE].some((type) => type === message.messageType)) return
      const peerDid = conversationPeer(message, self16)
      const text = new TextDecoder().decode(plaintext)
      log.merged.push(text)
      // The peer is the other side of the conversation. It differs from the sender only when the
      // own account wrote the text, for example on another device.
      const isMine = peerDid !== bytesToDid(message.sender)
      const row = { id, fromMe: isMine, text, ts: message.timestamp, order: orderOf(message) }
      shownRows.push([peerDid, row])
      storeRows()
    },
  }

  const inbox = createInboundJournal(host)
  const sequences = createSequences(ports)
  // Lock, gate and timing come from `host`, `journalFor` and `handOver` from the inbox, `noteSent`
  // from the sequences.
  const receiveBatch = createBatchReceiver({ ...host, ...inbox, ...sequences })

  /** Everything that the store has of a conversation, whatever was pulled before. */
  const pullPeer = async (peerDid: string): Promise<void> => {
    await inbox.replayDecrypted(peerDid, deps)
    await recovery.sweepTerminal(peerDid, deps)
    await recovery.retryPending(peerDid, deps)
    const page = stored
      .map((payload) => envelopeFromMessage(decodeMessage(payload)))
      .filter(({ sender, receiver }) => {
        // Both directions belong to the conversation, so the page also holds what this account
        // sent. `receiveBatch` takes out the echoes of this very device.
        const sides = [bytesToDid(sender), bytesToDid(receiver)]
        return sides.includes(did) && sides.includes(peerDid)
      })
    // The page is the whole conversation, so messages that still wait in the gate for this peer
    // join the batch and are settled with it.
    const options = { page: { peerDid, reachedEnd: true } }
    const { messages } = await receiveBatch(deps, page, options)
    // Merged first and reported as delivered afterwards, so a text is shown before it is
    // confirmed.
    await inbox.mergeGuarded(deps, messages)
    ingress.fireDelivered(deps, messages)
  }

  const sender = createPlaintextSender({
    ...ports,
    ...accounts,
    // Looked up at each call, unlike the methods spread from `accounts`, which stay those of the
    // start.
    storeListDevices: (account) => accounts.storeListDevices(account),
    ...sequences,
    ...createConversationClocks(ports),
    withSessionLock,
    serverTimeNow,
    session: () => session,
    transport: () => transport,
    ...UNWATCHED,
  })
  const published: Uint8Array[] = []
  const transport = {
    state: 'connected',
    // Only collects. No other device gets the payload until a test hands it over.
    publish: async (_: string, payload: Uint8Array) => void published.push(payload),
  }

  const recovery = createInboundRecovery({
    ...host,
    mergeGuarded: inbox.mergeGuarded,
    // A function of its own, since `ingress` does not exist yet at this point.
    fireDelivered: (...batch) => ingress.fireDelivered(...batch),
    pullPeer,
    // Noted but never scheduled, so a test need not wait for timers.
    pullLater: (peerDid) => void log.later.push(peerDid),
    sendPlaintext: sender.send,
    replenishOpks: async () => 0,
  })
  const ingressPorts: IngressPorts = {
    ...host,
    receiveBatch,
    mergeGuarded: inbox.mergeGuarded,
    noteRealtimeUndecryptable: recovery.noteRealtimeUndecryptable,
    pullPeer,
    waitForBlockList: async () => state.mayReceive,
    confirmStranger: async () => {},
    callRefLinked: () => true,
    allowsIncomingMsg: () => true,
    pullSelfSyncGap: async () => {},
    noteReceiptArrival() {},
    receiptTrace: () => () => {},
    traceReceive() {},
    async sendReceipt(_, marks) {
      // Written as `device:seq`, like the entries in `lost`, so tests can compare the two.
      log.receipts.push(...marks.map(({ deviceHex, seq }) => `${deviceHex}:${seq}`))
    },
  }
  const ingress = createRealtimeIngress(ingressPorts)

  return {
    deps,
    storage,
    gate,
    host,
    inbox,
    ingressPorts,
    journal,
    recovery,
    receiveBatch,
    log,
    state,
    published,
    pullPeer,
    hear: ingress.onIncoming,
    sendPlaintext: sender.send,
    ingestPushedCall: ingress.ingestPushedCall,

    /** Answers what was published, and leaves it to the test who gets it. */
    async send(to: string, text: string, options?: SendOptions): Promise<Uint8Array> {
      await sender.send(to, utf8(text), options)
      // The last payload is taken for the one just sent, so each send must be awaited before the
      // next begins.
      const payload = published.at(-1)
      if (!payload) throw new Error('nothing was sent')
      // Only what goes through this method reaches the store; payloads from `sendPlaintext` or
      // from recovery stay in `published`.
      stored.push(payload)
      return payload
    },

    /** The texts of a conversation, as a restart would show them. */
    async shown(peerDid: string): Promise<string[]> {
      // Goes through `dbWrite` to come after rows that are still queued, and reads the database
      // instead of `log`. An unknown conversation gives an empty list.
      const conversations = await dbWrite(() => chats.loadChats(db))
      const conversation = conversations.find(({ id }) => id === peerDid)
      return (conversation?.messages ?? []).map(({ text }) => text)
    },
  }
}

import { mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createOutbox, decodeOutboxPayload } from '@quorl/app-core/domains/message/chat/outbox'
import {
  createMessageDeps,
  createMessageEngine,
  createRelayRuntime,
  type HostPorts,
  type RealtimeTransport,
  type SenderSlots,
} from '@quorl/app-core/domains/message/chat/runtime'
import { didKey, LOCAL_DEV, messageOf, singleFlight } from '@quorl/app-core/lib'
import { createOutboxDao } from '@quorl/persistence/dao'
import { createAccountDb, type DbWrite } from '@quorl/persistence/database'
import { runMigrations } from '@quorl/persistence/migrations'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { createEngineStorage } from '../../src/main/account/pipeline/index.ts'
import type { Installation } from './installation.ts'
import { createTimeline } from './timeline.ts'

type Slots = { [Name in keyof SenderSlots]?: Parameters<SenderSlots[Name]>[0] }

const nothing = () => {}
const done = async () => {}

/** What of an installation carries messages. */
export type MessengerHome = Pick<
  Installation,
  'disk' | 'life' | 'kv' | 'secure' | 'device' | 'services' | 'gateway' | 'waku'
>

async function openDatabase({ disk, secure, life }: MessengerHome, did: string) {
  const directory = join(tmpdir(), `quorl-headless-${disk.installId}`)
  mkdirSync(directory, { recursive: true })
  const accountDb = createAccountDb({
    driver: createDesktopSqlDriver({ directory }),
    keyStore: secure,
    migrate: (db) => runMigrations(db, { searchableText: (text) => text }),
    accountId: didKey,
  })
  const db = await accountDb.openAccountDb(did)
  const dbWrite: DbWrite = (task, key) => life.write('rows', () => accountDb.dbWrite(task, key))
  return { directory, db, dbWrite, accountDb }
}

export type Messenger = Awaited<ReturnType<typeof openMessenger>>

/**
 * The signed-in account's messaging, from the network to the rows of its database. Its clock may be
 * off by some time that nothing corrects.
 */
export async function openMessenger(desk: MessengerHome, clockOffMs = 0) {
  const session = await desk.device.loadDeviceSession()
  if (!session) throw new Error('nobody is signed in')
  const { did, deviceId } = session
  const { services, gateway, kv, secure, life, waku } = desk
  const serverTimeNow = () => services.clock.serverTimeNow() + clockOffMs
  const { directory, db, dbWrite, accountDb } = await openDatabase(desk, did)
  const timeline = createTimeline(db, dbWrite, accountDb.dbWrite)
  const queue = createOutboxDao({ dbWrite, serverTimeNow, decodeOutboxPayload })
  const current = () => accountDb.getAccountDb(did)

  /** The own texts that are not known to have left. */
  const sending = new Map<string, { peerDid: string; text: string; ts: number }>()
  let texts = 0
  for (const { id, conv_id, body } of await timeline.load()) {
    sending.set(id, { peerDid: `did:vq:${conv_id}`, text: body, ts: serverTimeNow() })
  }
  const conversations = () =>
    timeline.conversationDids().map((peerDid) => ({
      id: peerDid,
      messages: [...sending]
        .filter(([, message]) => message.peerDid === peerDid)
        .map(([id, { text }]) => ({ id, text, status: 'sending' })),
    }))

  async function attempt(id: string, reuseSeq?: number): Promise<void> {
    const message = sending.get(id)
    if (!message) return outbox.done(id)
    const { peerDid, text } = message
    outbox.enqueue(peerDid, id, text)
    try {
      if (!slots.setMessageSender) throw new Error('ERR_SEND_HANDLER_MISSING')
      await outbox.turnOf(peerDid, id)
      const rememberSeq = (seq: number) => outbox.rememberSeq(id, seq)
      const sent = await slots.setMessageSender(peerDid, text, { reuseSeq, rememberSeq })
      if (sent.seq < 0) throw new Error('ERR_SEND_ACK_INVALID')
      timeline.confirm(peerDid, id, sent)
      sending.delete(id)
      outbox.done(id)
    } catch (error) {
      await outbox.fail(peerDid, id, messageOf(error))
    }
  }

  const outbox = createOutbox({
    serverTimeNow,
    store: {
      current,
      enqueue: queue.enqueueOutbox,
      remove: queue.removeOutbox,
      rememberSeq: queue.rememberOutboxSeq,
      holdInfo: queue.outboxHoldInfoOf,
      hold: queue.holdOutbox,
      bump: queue.bumpOutbox,
      due: queue.dueOutbox,
      before: queue.outboxRowBefore,
      markConversationDue: queue.markConvOutboxDue,
      ids: queue.outboxIds,
    },
    messages: {
      conversations,
      conversationIdForGroup: () => undefined,
      markFailed(peerDid, id) {
        const message = sending.get(id)
        if (message) timeline.put(peerDid, { id, ...message, fromMe: true, status: 'failed' })
        sending.delete(id)
      },
      resend: (_, id, reuseSeq) => attempt(id, reuseSeq),
    },
    media: {
      isMediaPayload: () => false,
      message: () => undefined,
      persistSequence: done,
      applySequence: nothing,
      inFlight: () => false,
      stopAll: nothing,
    },
  })

  const slots: Slots = {}
  const slot =
    <Name extends keyof SenderSlots>(name: Name) =>
    (call: Slots[Name]) => {
      slots[name] = call
    }
  const host: HostPorts = {
    ...timeline.shown,
    ...createEngineStorage({ ...accountDb, dbWrite }, serverTimeNow),
    ...desk.device,
    isPersistReady: () => current() !== null,
    flushWrites: async () => true,
    conversationDids: timeline.conversationDids,
    contactDids: () => [],
    hasPrivacyHistory: () => false,
    setSyncing: nothing,
    getSyncedOnce: () => true,
    markSyncedOnce: nothing,
    allowsIncomingMsg: () => true,
    refreshBlocksFromStore: done,
    refreshAfterContactChange: done,
    refreshAccountConvPrefs: done,
    requestDeviceCheck: nothing,
    prewarmRelaySeed: nothing,
    prewarmRelays: nothing,
    noteNetStep: nothing,
    markColdStart: nothing,
    pushLog: nothing,
    pushCallNoise: nothing,
    traceReceive: nothing,
    callTag: () => '',
    setMessageSender: slot('setMessageSender'),
    setReactionSender: slot('setReactionSender'),
    setEditSender: slot('setEditSender'),
    setReadReceiptSender: slot('setReadReceiptSender'),
    setRetryHandler: slot('setRetryHandler'),
    setPeerPullHandler: slot('setPeerPullHandler'),
    setBlockChangedNotifier: slot('setBlockChangedNotifier'),
    setContactsChangedNotifier: slot('setContactsChangedNotifier'),
    setCatchUpBeforeDelete: slot('setCatchUpBeforeDelete'),
  }

  const deps = createMessageDeps()
  deps.configureMessageDeps({ kv, secure, deviceSession: desk.device })
  const clock = { ...services.clock, serverTimeNow }
  const engine = createMessageEngine({ deps, services: { ...services, clock }, accounts: gateway })
  const runtime = createRelayRuntime(engine, host)
  const transport: RealtimeTransport = {
    ...waku,
    get state() {
      return waku.state
    },
    publish: (...message) => life.write('publish', () => waku.publish(...message)),
  }
  let isOver = false
  let unwatch = nothing

  /** The connection was lost, or the system says that the network is back. */
  const reconnect = singleFlight<void, void>(async () => {
    await runtime.whenSettled()
    await runtime.reconnect(transport)
    await runtime.syncOffline()
  })

  return {
    did,
    deviceId,
    desk,
    directory,
    runtime,
    slots,
    host,

    /** What a person writes and sends. */
    async write(peerDid: string, text: string): Promise<void> {
      const id = `m-${serverTimeNow()}-${texts++}`
      const ts = serverTimeNow()
      sending.set(id, { peerDid, text, ts })
      const order = { l: ts, c: 0, dev: LOCAL_DEV, seq: texts }
      timeline.put(peerDid, { id, text, ts, order, fromMe: true, status: 'sending' })
      await attempt(id)
    },

    async start(blockList: Promise<void> = Promise.resolve()): Promise<void> {
      runtime.setBlockListGate(did, blockList)
      await runtime.onAccountChanged(transport)
      // Spares the texts that wait a failure, and the tests a second.
      await runtime.ensureWakuConnected()
      await outbox.resume()
      unwatch = waku.onFilterHealth(() => {
        if (waku.state === 'reconnecting') void reconnect()
      })
    },
    reconnect: () => reconnect(),

    /** When it hears what comes, and has fetched what came before. */
    async caughtUp(): Promise<void> {
      const { promise: healthy, resolve } = Promise.withResolvers<void>()
      const stop = waku.onFilterHealth((isHealthy) => isHealthy && resolve())
      await healthy
      stop()
      await runtime.syncOffline({ afterCurrent: true })
    },

    count: timeline.count,
    appended: timeline.appended,
    reactionsTo: timeline.reactionsTo,
    /** How many texts are not known to have left, or are not shown yet. */
    waiting: (): Promise<number> => timeline.count('outbox', 'pending_inbound'),

    received: (peerDid: string) => timeline.lines(peerDid, false),
    written: (peerDid: string) => timeline.lines(peerDid, true),

    /** Whoever its life let wait goes on waiting. */
    async kill(): Promise<void> {
      isOver = true
      unwatch()
      outbox.stop()
      void runtime.stop()
      await waku.disconnect()
      await accountDb.closeAccountDb()
    },

    /** As when the program ends in order. */
    async close(): Promise<void> {
      if (isOver) return
      isOver = true
      unwatch()
      outbox.stop()
      await runtime.whenSettled()
      await runtime.settleReceipts(1000)
      await runtime.stop()
      await engine.close()
      await accountDb.closeAccountDb()
    },
  }
}

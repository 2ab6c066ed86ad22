import { generateKeyPairSync, randomBytes, sign, verify } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { xchacha20poly1305 } from '@noble/ciphers/chacha.js'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import {
  createDesktopPreferences,
  createDesktopSecureStorage,
} from '@quorl/platform-desktop/storage'
import Database from 'better-sqlite3-multiple-ciphers'
import { createDisk, immortal } from '../../../../../../../test/headless/index.ts'
import { type MessengerHome, openMessenger } from '../../../../../../../test/headless/messenger.ts'
import { type BenchRow, median } from '../../../../../../../tools/bench/compare.ts'
import { runMigrations } from '../../../../../../persistence/src/migrations/index.ts'
import { selectCipher } from '../../../../../../platform-desktop/src/sql/cipher.ts'
import { testEncryption } from '../../../../../../platform-desktop/src/storage/testing/encryption.ts'
import { createServiceClient, did16 } from '../../../../gateways/index.ts'
import {
  asRecord,
  bytesToB64,
  hexToB64,
  type JsonRecord,
  sessionAddr,
  utf8,
} from '../../../../lib/index.ts'
import { decodeMessage, type Message } from '../../../../lib/proto/index.ts'
import { createKv } from '../../../../storage/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import { type Accounts, addDevice, createAccounts } from '../receive/testing/accounts.ts'
import { start } from '../receive/testing/installation.ts'
import { memoryStorage } from '../session/testing/storage.ts'

const PEERS = 50
const TEXTS = 10_000
const ROUNDS = 3
const FLOOR_BATCH = 100
const SET_KEY = `PRAGMA key = "x'${'5a'.repeat(32)}'"`
const TEXT = 'Shall we meet at the station at seven, or is that too early for you?'

/** As stores answer it. */
function toJson(message: Message): JsonRecord {
  const {
    messageId,
    hlc,
    messageContent,
    sender,
    receiver,
    messageHash = new Uint8Array(),
  } = message
  return {
    messageContent: bytesToB64(messageContent),
    sender: bytesToB64(sender),
    receiver: bytesToB64(receiver),
    timestamp: `${message.timestamp}`,
    serverTimestamp: `${message.timestamp}`,
    messageHash: bytesToB64(messageHash),
    messageType: 'MESSAGE_TYPE_MESSAGE',
    messageId: {
      senderDeviceId: bytesToB64(messageId?.senderDeviceId ?? new Uint8Array()),
      senderSeq: `${messageId?.senderSeq}`,
    },
    hlc: { physicalTime: `${hlc?.physicalTime}`, logicalCounter: hlc?.logicalCounter },
  }
}

/** A store without a way to it: each conversation's messages, by its address. */
function createStore() {
  const logs = new Map<string, JsonRecord[]>()
  const logOf = (address: string) => logs.get(address) ?? []

  return {
    keep(messages: readonly Message[]): void {
      for (const message of messages) {
        const address = bytesToB64(sessionAddr(message.sender, message.receiver))
        const log = logOf(address)
        log.push(toJson(message))
        logs.set(address, log)
      }
    },
    async postProto(_: string, path: string, body: JsonRecord): Promise<JsonRecord> {
      if (path !== '/v1/messages') return {}
      const log = logOf(String(body.sessionId))
      const from = Number(asRecord(body.startToPullIndex).at ?? 0)
      const end = Math.min(log.length, from + Number(body.limit))
      const reachedEnd = end === log.length
      return { messages: log.slice(from, end), maxPullIndex: { at: end }, reachedEnd }
    },
  }
}

/** With the certificates, as stores answer it. */
async function rosterOf({ storeListDevices, getPrekeyBundle }: Accounts, did: string) {
  const [[device], { devices }] = await Promise.all([storeListDevices(did), getPrekeyBundle(did)])
  const [{ cert }] = devices
  const devicecert = {
    deviceIkPub: hexToB64(cert.ikPub),
    did: bytesToB64(did16(did)),
    sigAcctIk: hexToB64(cert.sigAcctIK),
  }
  return [{ ...device, devicecert }]
}

/** A relay that takes everything at once, and brings nothing. */
function createRelay() {
  const published: Uint8Array[] = []
  const waku = {
    state: 'connected',
    connect: async () => {},
    disconnect: async () => {},
    publish: async (_: string, payload: Uint8Array) => void published.push(payload),
    subscribe: () => () => {},
    onFilterHealth(callback: (isHealthy: boolean) => void) {
      callback(true)
      return () => {}
    },
    onRealtimeRecovered: () => () => {},
    setRealtimeNeeded() {},
    refreshSubscriptions: async () => {},
    refreshIfLost: async () => {},
  }
  return { waku, published }
}

/** The least that anybody would have to do: check, open and store each text, a hundred at a time. */
function createFloor(directory: string) {
  const db = new Database(join(directory, 'floor.db'))
  selectCipher(db)
  db.exec(SET_KEY)
  db.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;
    CREATE TABLE message (id INTEGER PRIMARY KEY, text TEXT);
    CREATE VIRTUAL TABLE search USING fts5(text, content = message, tokenize = trigram)`)
  const insert = db.prepare('INSERT INTO message (text) VALUES (?)')
  const index = db.prepare('INSERT INTO search (rowid, text) VALUES (?, ?)')

  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  const [key, nonce] = [randomBytes(32), randomBytes(24)]
  const sealed = xchacha20poly1305(key, nonce).encrypt(utf8(TEXT))
  const wrapped = xchacha20poly1305(key, nonce).encrypt(key)
  const signature = sign(null, sealed, privateKey)

  const receive = db.transaction(() => {
    for (let i = 0; i < FLOOR_BATCH; i++) {
      verify(null, sealed, publicKey, signature)
      xchacha20poly1305(key, nonce).decrypt(wrapped)
      const text = new TextDecoder().decode(xchacha20poly1305(key, nonce).decrypt(sealed))
      index.run(insert.run(text).lastInsertRowid, text)
    }
  })
  return { receive, close: () => db.close() }
}

/** The receiver has the real files and database; only the network is at hand, so that it costs nothing. */
async function createScene(directory: string) {
  const accounts = createAccounts()
  const me = accounts.createAccount('f')
  const session: DeviceSession = await addDevice(me)
  const store = createStore()
  const relay = createRelay()
  const secure = createDesktopSecureStorage({
    directory: join(directory, 'secrets'),
    backend: testEncryption(),
    platform: 'linux',
  })
  const kv = createKv(createDesktopPreferences(join(directory, 'preferences')))
  const device = {
    loadDeviceSession: async () => session,
    subscribeDeviceSessionSaved: () => () => {},
    retryPendingPublish: async () => {},
    replaceOpksOnce: async () => {},
    topUpOpksIfNeeded: async () => {},
    replenishOpks: async () => 0,
  }
  const services = createServiceClient({
    kv,
    restUrls: async () => [],
    bumpSync() {},
    ...device,
  })
  const home = {
    disk: createDisk(),
    life: immortal,
    kv,
    secure,
    device,
    services: {
      ...services,
      store: {
        ...services.store,
        postProto: store.postProto,
        postSignedRead: async () => ({}),
        resolveStoreForSession: async () => '',
        resolveStoreForDid: async () => '',
      },
    },
    gateway: { ...accounts, storeListDevices: (did: string) => rosterOf(accounts, did) },
    waku: relay.waku,
  } as unknown as MessengerHome
  const desk = await openMessenger(home)
  await desk.start()

  const db = await createDesktopSqlDriver({ directory }).open('peers.db')
  await db.execAsync(SET_KEY)
  await runMigrations(db, { searchableText: (text) => text })
  const world = { accounts, stored: [] }
  const peers: Awaited<ReturnType<typeof start>>[] = []
  for (let i = 0; i < PEERS; i++) {
    const account = accounts.createAccount(i.toString(16).padStart(2, '0'))
    const storage = memoryStorage()
    const peer = await start(world, {
      session: await addDevice(account),
      db,
      dbWrite: (task) => task(),
      storage: () => storage,
    })
    const hello = await peer.send(me.did, 'hello')
    store.keep([decodeMessage(hello)])
    await desk.runtime.pullPeerNow(account.did)
    await desk.write(account.did, 'hi')
    await peer.hear(relay.published.at(-1) ?? hello)
    peers.push(peer)
  }
  await db.closeAsync()
  return { me, peers, store, desk }
}

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

export default async function bench(): Promise<BenchRow[]> {
  const { log, warn } = console
  console.log = console.warn = () => {}
  const directory = mkdtempSync(join(tmpdir(), 'quorl-catch-up-'))
  const { me, peers, store, desk } = await createScene(directory)
  const leastWork = createFloor(directory)
  const figures: number[] = []
  const floors: number[] = []
  const stalls: number[] = []

  for (let round = 1; round <= ROUNDS; round++) {
    const missed: Message[] = []
    for (let i = 0; i < TEXTS; i++) {
      missed.push(decodeMessage(await peers[i % PEERS].send(me.did, TEXT)))
    }
    store.keep(missed)

    const delays = monitorEventLoopDelay({ resolution: 1 })
    await new Promise(setImmediate)
    delays.enable()
    figures.push(
      await timeOf(async () => {
        await desk.runtime.syncOffline({ afterCurrent: true })
        const shown = await desk.count('message')
        if (shown !== 2 * PEERS + round * TEXTS) throw new Error(`${shown} texts are shown`)
      }),
    )
    delays.disable()
    stalls.push(delays.max / 1e6)
    await desk.runtime.settleReceipts(10_000)
    floors.push(
      await timeOf(() => {
        for (let i = 0; i < TEXTS; i += FLOOR_BATCH) leastWork.receive()
      }),
    )
  }

  leastWork.close()
  await desk.close()
  for (const used of [directory, desk.directory]) rmSync(used, { recursive: true })
  console.log = log
  console.warn = warn
  return [
    {
      measured: `${TEXTS} missed texts from ${PEERS} people, from the stores to the rows`,
      noticed: 'catching up after months offline',
      target: 5,
      figure: median(figures),
      floor: median(floors),
    },
    {
      measured: `the longest stall meanwhile, beside ${FLOOR_BATCH} texts of the floor`,
      noticed: 'typing while the program catches up',
      target: 5,
      figure: median(stalls),
      floor: (median(floors) * FLOOR_BATCH) / TEXTS,
    },
  ]
}

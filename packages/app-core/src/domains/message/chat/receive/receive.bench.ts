/*
 * Times how long one installation on a real encrypted disk takes to catch up on pages of missed
 * texts, against a floor of bare cryptography and inserts. `createScene` connects one receiving
 * desk with many peers that live in memory, and lets them write their texts before any clock runs.
 * Each measured round then takes one prepared set of pages through `receiveBatch` and `mergeAll`,
 * and ends when the rows are written. The sets must be used in the order in which they were sent,
 * and each only once, since receiving moves the desk's state on.
 */
import { generateKeyPairSync, randomBytes, sign, verify } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { xchacha20poly1305 } from '@noble/ciphers/chacha.js'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import {
  createDesktopPreferences,
  createDesktopSecureStorage,
} from '@quorl/platform-desktop/storage'
import Database from 'better-sqlite3-multiple-ciphers'
import { type BenchRow, compare } from '../../../../../../../tools/bench/compare.ts'
import { createJobQueue } from '../../../../../../persistence/src/database/job-queue.ts'
import { runMigrations } from '../../../../../../persistence/src/migrations/index.ts'
import { selectCipher } from '../../../../../../platform-desktop/src/sql/cipher.ts'
import { testEncryption } from '../../../../../../platform-desktop/src/storage/testing/encryption.ts'
import { mapConcurrent, utf8 } from '../../../../lib/index.ts'
import { decodeMessage } from '../../../../lib/proto/index.ts'
import { createKv } from '../../../../storage/index.ts'
import { bytesToDid } from '../wire/index.ts'
import { envelopeFromMessage, type ParsedMessage } from './parsed-message.ts'
import { addDevice, createAccounts } from './testing/accounts.ts'
import { type Disk, start } from './testing/installation.ts'

const PEERS = 50
const PAGE = 50
/**
 * Five pages of 50 are 250 messages, which is just what `receiveBatch` still takes under one lock,
 * so pages that wait together can share their writes.
 */
const PULLS_AT_ONCE = 5
const ROUNDS = 5
const TEXT = 'Shall we meet at the station at seven, or is that too early for you?'

async function createProfile(directory: string) {
  const db = await createDesktopSqlDriver({ directory }).open('bench.db')
  // 64 hex digits are a raw key of 32 bytes, so no time goes into deriving one from a passphrase.
  // It has to be set before anything reads the database.
  await db.execAsync(`PRAGMA key = "x'${'5a'.repeat(32)}'"`)
  // The floor sets the same two, so both sides pay alike for a commit.
  await db.execAsync('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL')
  await runMigrations(db, { searchableText: (text) => text })
  const secure = createDesktopSecureStorage({
    directory: join(directory, 'secrets'),
    backend: testEncryption(),
    platform: 'linux',
  })
  const kv = createKv(createDesktopPreferences(join(directory, 'preferences')))
  return { db, dbWrite: createJobQueue(), storage: () => ({ kv, secure }) }
}

/** A device that keeps nothing on a disk. */
function inMemory(session: Disk['session'], db: Disk['db']): Disk {
  const texts = new Map<string, string>()
  const store = {
    get: async (key: string) => texts.get(key) ?? null,
    set: async (key: string, text: string) => void texts.set(key, text),
    remove: async (key: string) => void texts.delete(key),
  }
  const preferences = {
    ...store,
    getString: store.get,
    setString: store.set,
    keysWithPrefix: async () => [],
    async removeMany() {},
  }
  const storage = () => ({ kv: createKv(preferences), secure: store })
  // Tasks run at once, without a queue. The database is handed in because journal and rows still
  // need SQL; the rest of what a peer keeps lives in the map.
  return { session, db, dbWrite: (task) => task(), storage }
}

/** The least that anybody would have to do: check, open and store each text, a hundred at a time. */
function createFloor(directory: string) {
  const db = new Database(join(directory, 'floor.db'))
  selectCipher(db)
  db.exec(`PRAGMA key = "x'${'5a'.repeat(32)}'"`)
  // The search table holds no text of its own and does not follow `message` by itself, hence the
  // second insert for each text.
  db.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;
    CREATE TABLE message (id INTEGER PRIMARY KEY, text TEXT);
    CREATE VIRTUAL TABLE search USING fts5(text, content = message, tokenize = trigram)`)
  const insert = db.prepare('INSERT INTO message (text) VALUES (?)')
  const index = db.prepare('INSERT INTO search (rowid, text) VALUES (?, ?)')

  // Keys, sealed text and signature are made once, outside the transaction, so the floor's time
  // holds no sealing or signing.
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  const [key, nonce] = [randomBytes(32), randomBytes(24)]
  const sealed = xchacha20poly1305(key, nonce).encrypt(utf8(TEXT))
  const wrapped = xchacha20poly1305(key, nonce).encrypt(key)
  const signature = sign(null, sealed, privateKey)

  // One commit for a hundred texts. Each costs one signature check and two decryptions, of the
  // wrapped key and of the text; the results of the first two are dropped, as only their time
  // counts.
  const receive = db.transaction(() => {
    for (let i = 0; i < 100; i++) {
      verify(null, sealed, publicKey, signature)
      xchacha20poly1305(key, nonce).decrypt(wrapped)
      const text = new TextDecoder().decode(xchacha20poly1305(key, nonce).decrypt(sealed))
      // The inner insert runs first, and its row id ties the search entry to the message.
      index.run(insert.run(text).lastInsertRowid, text)
    }
  })
  return { receive, close: () => db.close() }
}

async function createScene(directory: string) {
  const profile = await createProfile(directory)
  const accounts = createAccounts()
  const world = { accounts, stored: [] }
  const me = accounts.createAccount('f')
  const desk = await start(world, { ...profile, session: await addDevice(me) })
  const peers: Awaited<ReturnType<typeof start>>[] = []
  for (let i = 0; i < PEERS; i++) {
    // Two hex digits, from `00` to `31` for 50 peers, so none of them gets the id of the desk,
    // which is all `f`.
    const account = accounts.createAccount(i.toString(16).padStart(2, '0'))
    const peer = await start(world, inMemory(await addDevice(account), profile.db))
    // A greeting and its answer settle the session in both directions, so the measured pages hold
    // ordinary texts and no session openings.
    await desk.hear(await peer.send(me.did, 'hello'))
    await peer.hear(await desk.send(account.did, 'hi'))
    peers.push(peer)
  }

  return {
    /** A page from each peer, as the store answers them. */
    async missed(): Promise<ParsedMessage[][]> {
      const pages: ParsedMessage[][] = []
      for (const peer of peers) {
        const page = []
        for (let i = 0; i < PAGE; i++) {
          // Sent one after the other, so the page keeps the order of the chain. Decoding is done
          // here too and stays out of the measured time.
          page.push(envelopeFromMessage(decodeMessage(await peer.send(me.did, TEXT))))
        }
        pages.push(page)
      }
      return pages
    },

    async catchUp(pages: readonly ParsedMessage[][]): Promise<void> {
      await mapConcurrent(pages, PULLS_AT_ONCE, async (page) => {
        // The whole page comes from one peer, so its first message names the sender; an empty page
        // would fail here. With `reachedEnd` false, nothing that waits in the gate is added to the
        // batch.
        const options = { page: { peerDid: bytesToDid(page[0].sender), reachedEnd: false } }
        const { messages } = await desk.receiveBatch(desk.deps, page, options)
        await desk.inbox.mergeAll(desk.deps, messages)
      })
      // Nobody awaits the job that stores the rows, so an empty job queued behind it marks when
      // they are done.
      await profile.dbWrite(async () => {}) // the rows too
    },
    close: () => profile.db.closeAsync(),
  }
}

export default async function bench(): Promise<BenchRow[]> {
  const { log } = console
  console.log = () => {}
  const directory = mkdtempSync(join(tmpdir(), 'quorl-receive-'))
  const scene = await createScene(directory)
  const missed: ParsedMessage[][][] = []
  // Seven sets of 2500 texts, all sent before the first run, because sending would otherwise be
  // measured too.
  for (let i = 0; i < ROUNDS + 2; i++) missed.push(await scene.missed())
  const floor = createFloor(directory)

  const row = await compare({
    measured: `${PEERS * PAGE} missed texts from ${PEERS} people`,
    noticed: 'catching up after a week offline',
    target: 5,
    rounds: ROUNDS,
    // Takes the oldest set, as later ones continue the same chains. Once all seven are used, a run
    // would receive nothing.
    run: () => scene.catchUp(missed.shift() ?? []),
    floor() {
      // 2500 texts make 25 transactions of a hundred, the same number of texts as in a run.
      for (let i = 0; i < PEERS * PAGE; i += 100) floor.receive()
    },
  })
  // Both databases are closed before their directory is removed.
  floor.close()
  await scene.close()
  rmSync(directory, { recursive: true })
  console.log = log
  return [row]
}

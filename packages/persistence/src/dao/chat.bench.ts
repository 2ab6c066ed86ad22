/*
 * Measures what the chat DAO adds to the cost of its SQL when it loads pages, searches, stores
 * messages and opens an account. Each case hands `compare` a `run` that goes through the DAO and a
 * `floor` with bare statements. The order matters: the cases that share one open database come
 * first, and opening comes last, because it closes that database and replaces `db`.
 */
import { copyFileSync } from 'node:fs'
import Database from 'better-sqlite3-multiple-ciphers'
import { type BenchRow, compare } from '../../../../tools/bench/compare.ts'
import { selectCipher } from '../../../platform-desktop/src/sql/cipher.ts'
import { createLargeAccount, LARGE_ACCOUNT, largeAccountMessage } from '../testing/large-account.ts'
import { PLAIN_TEXTS } from '../testing/plain-texts.ts'
import { createChatDao } from './chat.ts'
import { cursorOf } from './message-pages.ts'
import { MSG_COLS } from './message-row.ts'

/**
 * A page has 30 messages, and the 31st row only tells whether there are more. Rows without order
 * fields fall back to their `ts`, and to `~~` as device, which sorts after letters and digits.
 */
const PAGE = (older: string) => `
  SELECT ${MSG_COLS} FROM message WHERE conv_id = ? ${older}
  ORDER BY coalesce(order_l, ts) DESC, coalesce(order_c, 0) DESC,
    coalesce(order_dev, '~~') DESC, coalesce(order_seq, 0) DESC
  LIMIT 31`
const NEWEST = PAGE('')
/**
 * Compares the first sort key alone, so rows that tie with the cursor on it are left out.
 */
const OLDER = PAGE('AND coalesce(order_l, ts) < ?')

const INSERT = `
  INSERT INTO message
    (id, conv_id, body, search_text, ts, created_at, order_l, order_c, order_dev, order_seq)
  VALUES (?, 'c0', ?, ?, ?, ?, ?, 0, ?, ?)`

const SEARCH = `
  SELECT m.id, m.conv_id, m.body, m.search_text, m.ts, c.peer_did, c.title_cache
  FROM message_fts JOIN message m ON m.rowid = message_fts.rowid
  JOIN conversation c ON c.id = m.conv_id
  WHERE message_fts MATCH ? ORDER BY rank LIMIT 50`

/** Beside the same statements on a copy of the file, run by the engine itself. */
export default async function bench(): Promise<BenchRow[]> {
  const { accounts, file, key, remove } = await createLargeAccount()
  copyFileSync(file, `${file}.copy`)
  // The cipher and the key come before any statement that reads the file, since its pages cannot
  // be decrypted without them.
  const openBare = () => {
    const bare = new Database(`${file}.copy`)
    selectCipher(bare)
    bare.exec(`PRAGMA key = "x'${key}'"`)
    bare.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON')
    bare.exec('PRAGMA temp_store = MEMORY')
    return bare
  }
  const bare = openBare()
  const newest = bare.prepare(NEWEST)
  const older = bare.prepare(OLDER)
  const conversations = bare.prepare<[], { id: string }>(
    'SELECT * FROM conversation ORDER BY last_ts DESC',
  )
  const insert = bare.prepare(INSERT)
  const search = bare.prepare(SEARCH)

  const chats = createChatDao({ dbWrite: accounts.dbWrite, ...PLAIN_TEXTS })
  let db = await accounts.openAccountDb(LARGE_ACCOUNT)
  const middle = cursorOf(largeAccountMessage(100_000))
  // Lies after any real time, so the page older than this cursor is the newest one.
  const end = cursorOf({ ts: Number.MAX_SAFE_INTEGER })
  // Continues after the 200,000 messages of the account. Both sides draw from it, so no index is
  // stored twice.
  let next = 200_000
  const store = () => chats.upsertMessage(db, 'c0', largeAccountMessage(next++))
  function storeBare(): void {
    const { id, text, ts, order } = largeAccountMessage(next++)
    // The text fills `body` and `search_text`; the time fills `ts`, `created_at` and `order_l`.
    insert.run(id, text, text, ts, ts, ts, order?.dev, order?.seq)
  }
  const storePageBare = bare.transaction(() => Array.from({ length: 50 }, storeBare))

  const whileOpen = [
    await compare({
      measured: 'the first pages of 200 chats with 200,000 messages',
      noticed: 'accounts',
      target: 1.5,
      run: () => chats.loadChats(db),
      floor: () => {
        for (const { id } of conversations.all()) newest.all(id)
      },
    }),
    await compare({
      measured: 'an older page of a chat',
      noticed: 'going through chats',
      target: 1.5,
      run: () => chats.loadOlderMessages(db, 'c0', middle),
      floor: () => older.all('c0', middle.l),
    }),
    await compare({
      measured: 'a search through 200,000 messages',
      noticed: 'searches and contacts',
      target: 1.5,
      run: () => chats.searchMessages(db, '海边 199'),
      // The inner quotes make it one phrase for the full-text index; without them the space would
      // separate two terms.
      floor: () => search.all('"海边 199"'),
    }),
    await compare({
      measured: 'a search for a word that is in many of them',
      noticed: 'searches and contacts',
      target: 1.5,
      rounds: 5,
      run: () => chats.searchMessages(db, 'meeting'),
      floor: () => search.all('"meeting"'),
    }),
    await compare({
      measured: 'storing an incoming message, searchable',
      noticed: 'lively chats',
      target: 1.5,
      run: store,
      floor: storeBare,
    }),
    await compare({
      measured: 'storing 10 pulled pages of 50, beside a bare transaction each',
      noticed: 'catching up',
      target: 1.5,
      async run() {
        // The 50 messages of a page are handed over together, but the next page waits until they
        // are all stored.
        for (let page = 0; page < 10; page++) await Promise.all(Array.from({ length: 50 }, store))
      },
      floor() {
        for (let page = 0; page < 10; page++) storePageBare()
      },
    }),
  ]
  bare.close()
  const opening = await compare({
    measured: 'opening the account up to the first page of a chat',
    noticed: 'the start',
    target: 1.5,
    run: async () => {
      await accounts.closeAccountDb()
      db = await accounts.openAccountDb(LARGE_ACCOUNT)
      await chats.loadOlderMessages(db, 'c0', end)
    },
    floor: () => {
      const opened = openBare()
      opened.prepare(NEWEST).all('c0')
      opened.close()
    },
  })
  await remove()
  return [...whileOpen, opening]
}

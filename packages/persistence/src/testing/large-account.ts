/*
 * Builds a big, repeatable account for measurements. Message n is computed from its number alone,
 * so a caller can work out any stored row again without reading it. createLargeAccount opens an
 * account through the real manager and driver, with keys held in memory, has fillLargeAccount
 * write the rows, closes the database and hands back its file and key. No test hook cleans up
 * here: the caller has to call remove.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ChatMessage } from '@quorl/app-core/domains/message'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { createAccountDb, type DesktopDatabase } from '../database/index.ts'
import { runMigrations } from '../migrations/index.ts'
import { PLAIN_TEXTS } from './plain-texts.ts'

const CONVERSATIONS = 200
const MESSAGES = 200_000
const WORDS = '今天 下午 我们 去 海边 看 日落 好不好 meeting tomorrow morning coffee'.split(' ')

export const LARGE_ACCOUNT = 'did:vq:1a46e'

function textOf(n: number): string {
  // The start and the stride both depend on n. For n = 3 the start is 21 % 12 = 9 and the stride
  // 3, giving words 9, 0, 3, 6 twice; where n is a multiple of 5, one word is repeated eight
  // times.
  const words = Array.from({ length: 8 }, (_, i) => WORDS[(n * 7 + i * (n % 5)) % WORDS.length])
  return `${words.join(' ')} ${n}`
}

/** The nth message of the account. They go round the conversations, which are named c0, c1, ... */
export function largeAccountMessage(n: number): ChatMessage {
  // Each conversation has a device of its own: message 201 belongs to c1, and its dev is 1 padded
  // to 32 digits.
  const dev = `${n % CONVERSATIONS}`.padStart(32, '0')
  const ts = 1_700_000_000_000 + n * 1000
  return {
    id: `${dev}:${n}`,
    fromMe: false,
    text: textOf(n),
    ts,
    order: { l: ts, c: 0, dev, seq: n },
  }
}

export async function fillLargeAccount(db: DesktopDatabase, messages = MESSAGES): Promise<void> {
  // Row by row, the search index would take three times as long.
  const trigger = await db.getFirstAsync<{ sql: string }>(
    "SELECT sql FROM sqlite_schema WHERE name = 'message_ai'",
  )
  // Its SQL was read beforehand, as the trigger is created again from that text at the end.
  await db.execAsync('DROP TRIGGER message_ai')
  await db.withTransactionAsync(async () => {
    for (let i = 0; i < CONVERSATIONS; i++) {
      await db.runAsync(
        `INSERT INTO conversation (id, kind, peer_did, last_ts, updated_at)
         VALUES (?, 'direct', ?, ?, 0)`,
        [`c${i}`, `did:vq:${i}`, i],
      )
    }
    for (let n = 0; n < messages; n++) {
      const { id, text, ts, order } = largeAccountMessage(n)
      await db.runAsync(
        `INSERT INTO message
           (id, conv_id, body, search_text, ts, created_at, order_l, order_c, order_dev, order_seq)
         VALUES (?, ?, ?, ?, ?, ?, ?, 0, ?, ?)`,
        [id, `c${n % CONVERSATIONS}`, text, text, ts, ts, ts, order?.dev ?? '', n],
      )
    }
  })
  // The rebuild reads search_text from the finished rows, so it must follow the inserts; the
  // trigger returns last.
  await db.execAsync(`
    INSERT INTO message_fts(message_fts) VALUES ('rebuild');
    INSERT INTO message_fts(message_fts) VALUES ('optimize');
    ${trigger?.sql}`)
}

/** For measurements: an account of many years, and the file that it lies in. */
export async function createLargeAccount(messages = MESSAGES) {
  const directory = mkdtempSync(join(tmpdir(), 'quorl-large-account-'))
  const keys = new Map<string, string>()
  const accounts = createAccountDb({
    driver: createDesktopSqlDriver({ directory }),
    keyStore: {
      get: async (name) => keys.get(name) ?? null,
      set: async (name, key) => void keys.set(name, key),
      // Keys stay in the map, so the key can still be read from it below.
      remove: async () => {},
    },
    migrate: (db) => runMigrations(db, PLAIN_TEXTS),
    // The bare id, 1a46e, is also what the file name below contains.
    accountId: (did) => did.slice('did:vq:'.length),
  })
  await fillLargeAccount(await accounts.openAccountDb(LARGE_ACCOUNT), messages)
  await accounts.closeAccountDb() // which leaves all of it in the one file
  return {
    accounts,
    file: join(directory, 'kestro-1a46e.db'),
    key: [...keys.values()][0],
    async remove() {
      await accounts.closeAccountDb()
      rmSync(directory, { recursive: true })
    },
  }
}

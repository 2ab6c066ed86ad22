import { join } from 'node:path'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { createDesktopSecureStorage } from '@quorl/platform-desktop/storage'
import { testEncryption } from '../../../platform-desktop/src/storage/testing/encryption.ts'
import { createChatDao } from '../dao/index.ts'
import { createAccountDb, type DesktopDatabase } from '../database/index.ts'
import { MIGRATIONS, runMigrations } from '../migrations/index.ts'
import { runSteps } from '../migrations/run.ts'

/** How many messages an account has from the time before its texts could be searched. */
export const OLD_MESSAGES = 300

const BEFORE_SEARCH = MIGRATIONS.filter(({ version }) => version <= 7)

const texts = { searchableText: (text: string) => text }

/** Makes each new account an old one first, so that opening it has something to migrate. */
async function migrate(db: DesktopDatabase): Promise<void> {
  await runSteps(db, texts, BEFORE_SEARCH)
  await db.withTransactionAsync(async () => {
    if (await db.getFirstAsync('SELECT 1 FROM conversation')) return
    await db.execAsync(`
      INSERT INTO conversation (id, kind, peer_did, updated_at) VALUES ('c1', 'direct', 'p', 0);
      WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${OLD_MESSAGES})
      INSERT INTO message (id, conv_id, body, ts, created_at)
      SELECT 'old-' || i, 'c1', 'written long ago', i, i FROM n`)
  })
  await runMigrations(db, texts)
}

export function openOldAccounts(directory: string) {
  const accounts = createAccountDb({
    driver: createDesktopSqlDriver({ directory: join(directory, 'databases') }),
    keyStore: createDesktopSecureStorage({
      directory: join(directory, 'secure'),
      backend: testEncryption(),
      platform: 'linux',
    }),
    migrate,
    accountId: (did) => did,
  })
  const chats = createChatDao({
    dbWrite: accounts.dbWrite,
    ...texts,
    parseMedia: () => null,
    mediaFrameReady: () => false,
    mediaItemSize: () => 0,
  })
  return { accounts, chats }
}

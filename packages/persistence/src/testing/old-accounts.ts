import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { createDesktopSecureStorage } from '@quorl/platform-desktop/storage'
import { testEncryption } from '../../../platform-desktop/src/storage/testing/encryption.ts'
import { type AccountDbPorts, createAccountDb, type DesktopDatabase } from '../database/index.ts'
import { MIGRATIONS, runMigrations } from '../migrations/index.ts'
import { runSteps } from '../migrations/run.ts'
import { PLAIN_TEXTS } from './plain-texts.ts'

/** How many messages an account has from the time before its texts could be searched. */
export const OLD_MESSAGES = 300

/** How many rows the writer puts into one transaction. */
export const BATCH = 10

const BEFORE_SEARCH = MIGRATIONS.filter(({ version }) => version <= 7)

/** Makes each new account an old one first, so that opening it has something to migrate. */
async function migrate(db: DesktopDatabase): Promise<void> {
  await runSteps(db, PLAIN_TEXTS, BEFORE_SEARCH)
  await db.withTransactionAsync(async () => {
    if (await db.getFirstAsync('SELECT 1 FROM conversation')) return
    await db.execAsync(`
      INSERT INTO conversation (id, kind, peer_did, updated_at) VALUES ('c1', 'direct', 'p', 0);
      WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${OLD_MESSAGES})
      INSERT INTO message (id, conv_id, body, ts, created_at)
      SELECT 'old-' || i, 'c1', 'written long ago', i, i FROM n`)
  })
  await runMigrations(db, PLAIN_TEXTS)
}

/** The real manager, driver and secret store over one directory. */
export function openOldAccounts(directory: string, timed?: AccountDbPorts['timed']) {
  const databases = join(directory, 'databases')
  const keyStore = createDesktopSecureStorage({
    directory: join(directory, 'secure'),
    backend: testEncryption(),
    platform: 'linux',
  })
  const driver = createDesktopSqlDriver({ directory: databases })
  return {
    keyStore,
    accounts: createAccountDb({ driver, keyStore, migrate, accountId: (did) => did, timed }),
    accountsOnDisk: () =>
      readdirSync(databases).flatMap((name) => /^kestro-(.*)[.]db$/.exec(name)?.[1] ?? []),
  }
}

import type { DesktopDatabase } from '../database/index.ts'
import { newestPage } from './message-pages.ts'

const ALL_BUT_TEXTS = `
  SELECT sum(pageno) FROM sqlite_schema JOIN dbstat USING (name) WHERE name <> 'message'`

/** Its long rows are not read by that. */
const SEARCH_INDEX = 'SELECT max(block) FROM message_fts_data'

const TAKE_FREE_PAGES = `
  CREATE TABLE trial (bytes); INSERT INTO trial VALUES (zeroblob(20000)); DROP TABLE trial`

/**
 * Fails where the account could not go on with its database. Of the messages it reads what a start
 * does: an old one that cannot be read any more is no reason to part with all others.
 */
export async function tryOut(db: DesktopDatabase): Promise<void> {
  await db.getAllAsync(ALL_BUT_TEXTS)
  await db.getAllAsync(SEARCH_INDEX)
  for (const { id } of await db.getAllAsync<{ id: string }>('SELECT id FROM conversation')) {
    await newestPage(db, id)
  }
  await db.withTransactionAsync(() => db.execAsync(TAKE_FREE_PAGES))
}

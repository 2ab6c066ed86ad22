import type { DesktopDatabase } from '../database/index.ts'
import { decodeBody } from './body.ts'
import { searchIndexOver } from './search-index.ts'
import type { Migration, MigrationContext } from './step.ts'

const BATCH = 1000

async function fill(db: DesktopDatabase, { searchableText }: MigrationContext): Promise<number> {
  const next = (after: number) =>
    db.getAllAsync<{ rowid: number; body: string | null }>(
      'SELECT rowid, body FROM message WHERE rowid > ? ORDER BY rowid LIMIT ?',
      after,
      BATCH,
    )
  let count = 0
  let rows = await next(Number.MIN_SAFE_INTEGER)
  while (rows.length > 0) {
    for (const { rowid, body } of rows) {
      const text = searchableText(decodeBody(body))
      await db.runAsync('UPDATE message SET search_text = ? WHERE rowid = ?', text, rowid)
    }
    count += rows.length
    rows = await next(rows[rows.length - 1].rowid)
  }
  return count
}

/**
 * Searching the stored texts also found keys and addresses inside media messages. The rows are
 * filled while no trigger and no index exist, so that the index is built once, at the end.
 */
export const searchableText: Migration = {
  version: 8,
  sql: `
    ALTER TABLE message ADD COLUMN search_text TEXT;
    DROP TRIGGER message_ai;
    DROP TRIGGER message_ad;
    DROP TRIGGER message_au;
    DROP TABLE message_fts;
  `,
  async run(db, context) {
    console.log('[db] v8 回填可搜索正文:', await fill(db, context), '条')
    await db.execAsync(searchIndexOver('search_text'))
  },
}

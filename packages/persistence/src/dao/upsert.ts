import type { DesktopDatabase, SqlValue, StatementResult } from '../database/index.ts'

export interface UpsertTarget {
  table: string
  key: readonly string[]
  /** Columns that an existing row keeps as they are. */
  kept?: readonly string[]
  /** An existing row is changed only where this holds. */
  where?: string
}

/** Inserts the row, or brings the one with the same key up to date. */
export function upsert(
  db: DesktopDatabase,
  { table, key, kept = [], where = 'true' }: UpsertTarget,
  row: Readonly<Record<string, SqlValue>>,
): Promise<StatementResult> {
  const columns = Object.keys(row)
  const changes = columns
    .filter((column) => !key.includes(column) && !kept.includes(column))
    .map((column) => `${column} = excluded.${column}`)
  return db.runAsync(
    `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})
     ON CONFLICT (${key}) DO UPDATE SET ${changes} WHERE ${where}`,
    Object.values(row),
  )
}

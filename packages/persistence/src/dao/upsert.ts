import type { DesktopDatabase, SqlValue, StatementResult } from '../database/index.ts'

export interface UpsertTarget {
  table: string
  key: readonly string[]
  /** Columns that an existing row keeps as they are. */
  kept?: readonly string[]
  /** An existing row is changed only where this holds. */
  where?: string
}

interface Statement {
  readonly columns: readonly string[]
  readonly sql: string
}

/** Of the last row for each target: the next one nearly always has the same columns. */
const statements = new WeakMap<UpsertTarget, Statement>()

function statementFor(target: UpsertTarget, columns: readonly string[]): Statement {
  const { table, key, kept = [], where = 'true' } = target
  const last = statements.get(target)
  if (
    last?.columns.length === columns.length &&
    columns.every((column, index) => column === last.columns[index])
  ) {
    return last
  }
  const changes = columns
    .filter((column) => !key.includes(column) && !kept.includes(column))
    .map((column) => `${column} = excluded.${column}`)
  const sql = `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})
     ON CONFLICT (${key}) DO UPDATE SET ${changes} WHERE ${where}`
  const statement = { columns, sql }
  statements.set(target, statement)
  return statement
}

/** Inserts the row, or brings the one with the same key up to date. */
export const upsert = (
  db: DesktopDatabase,
  target: UpsertTarget,
  row: Readonly<Record<string, SqlValue>>,
): Promise<StatementResult> =>
  db.runAsync(statementFor(target, Object.keys(row)).sql, Object.values(row))

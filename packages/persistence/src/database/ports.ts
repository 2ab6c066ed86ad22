export type SqlValue = string | number | null | Uint8Array

/** Positional: either one list or the values one by one. */
export type SqlParameters = readonly SqlValue[] | readonly [readonly SqlValue[]]

export interface StatementResult {
  changes: number
  lastInsertRowId: number
}

/** One open database file. What a query's rows hold is its own writer's knowledge. */
export interface DesktopDatabase {
  execAsync(script: string): Promise<void>
  runAsync(sql: string, ...parameters: SqlParameters): Promise<StatementResult>
  getAllAsync<Row = Record<string, SqlValue>>(
    sql: string,
    ...parameters: SqlParameters
  ): Promise<Row[]>
  getFirstAsync<Row = Record<string, SqlValue>>(
    sql: string,
    ...parameters: SqlParameters
  ): Promise<Row | null>
  /** Statements that the task awaits belong to the transaction; all others wait for its end. */
  withTransactionAsync(task: () => Promise<unknown>): Promise<void>
  closeAsync(): Promise<void>
}

export interface DesktopSqlDriver {
  /** Until its raw key has been given, the database refuses everything else. */
  open(fileName: string): Promise<DesktopDatabase>
  /**
   * Answers whether there is such a file. Fails where the disk fails to read it, which an open database
   * would take for damage.
   */
  readThrough(fileName: string): Promise<boolean>
  /** Keeps a file that is damaged beside the new one that takes its name. */
  setAside(fileName: string): Promise<void>
  /** With all that was set aside for it. */
  remove(fileName: string): Promise<void>
}

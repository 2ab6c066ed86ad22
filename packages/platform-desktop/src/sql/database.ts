import { AsyncLocalStorage } from 'node:async_hooks'
import { createSerialQueue } from '@quorl/app-core/lib'
import type { DesktopDatabase, SqlParameters } from '@quorl/persistence/database'
import type { Database, Statement } from 'better-sqlite3-multiple-ciphers'
import { DesktopDatabaseError, loggedCode } from './errors.ts'
import { createTurns } from './turns.ts'

const KEYING = /^\s*PRAGMA\s+key\s*=\s*"x'([0-9a-f]{64})'"\s*;?\s*$/i

/** Whatever would change the key or the cipher, or write the rows to another file. */
const REFUSED = [
  /\bPRAGMA\s+(?:\w+\s*\.\s*)?(?:(?:hex|text)?(?:re)?key|cipher|legacy|plaintext_header_size)\s*[=(]/i,
  /\bATTACH\b/i,
  /\bVACUUM\b[^;]*\bINTO\b/i,
]

/** Lists of ids make statements of many lengths. Past this number all are prepared anew. */
const MAX_STATEMENTS = 200

/** So many pages of the log are worth a checkpoint. */
const LOG_PAGES = 1000

/** In pages. */
interface LogState {
  log: number
  checkpointed: number
}

/** Runs what it is asked one after another; a transaction with all its statements is one step. */
export function createDesktopDatabase(connection: Database, release: () => void): DesktopDatabase {
  const inTurn = createSerialQueue()
  const transactions = new AsyncLocalStorage<{ active: boolean }>()
  const statements = new Map<string, Statement>()
  const letOthersIn = createTurns()
  let state: 'locked' | 'unlocked' | 'closed' = 'locked'
  let closing: Promise<void> | undefined

  function shut(): void {
    if (state === 'closed') return // the name may be another connection's by now
    connection.close()
    state = 'closed'
    release()
  }

  async function schedule<T>(work: () => T | Promise<T>): Promise<T> {
    const transaction = transactions.getStore()
    if (transaction) {
      // The engine rolls back by itself where the disk is full. A task that went on after that
      // failure would commit its other statements one by one.
      if (transaction.active && connection.inTransaction) return work()
      throw new DesktopDatabaseError('ERR_DB_TRANSACTION_ENDED')
    }
    if (state === 'closed' || closing !== undefined) throw new DesktopDatabaseError('ERR_DB_CLOSED')
    return inTurn(async () => {
      try {
        await letOthersIn()
        return await work()
      } catch (error) {
        console.warn('[desktop-db] operation_failed', { code: loggedCode(error, 'ERR_DB_SQL') })
        throw error
      }
    })
  }

  function unlock(script: string): void {
    const key = KEYING.exec(script)?.[1]
    if (key === undefined) throw new DesktopDatabaseError('ERR_DB_LOCKED')
    try {
      connection.exec(`PRAGMA key = "x'${key.toLowerCase()}'"`)
      connection.prepare('SELECT count(*) FROM sqlite_master').get()
      state = 'unlocked'
    } catch (error) {
      console.warn('[desktop-db] unlock_failed', { code: 'ERR_DB_UNLOCK' })
      shut()
      // Of the reason the code alone: the engine's text could quote the statement with the key.
      const { code } = error as { code?: string }
      const cause = Object.assign(new Error(code), { code })
      throw new DesktopDatabaseError('ERR_DB_UNLOCK', { cause })
    }
  }

  function assertReady(): void {
    if (state === 'closed') throw new DesktopDatabaseError('ERR_DB_CLOSED')
    if (state === 'locked') throw new DesktopDatabaseError('ERR_DB_LOCKED')
  }

  function assertAllowed(sql: string): void {
    if (REFUSED.some((pattern) => pattern.test(sql))) {
      throw new DesktopDatabaseError('ERR_DB_UNSUPPORTED_OPERATION')
    }
  }

  function prepare(sql: string): Statement {
    assertReady()
    const known = statements.get(sql)
    if (known) return known
    assertAllowed(sql)
    const statement = connection.prepare(sql)
    if (statements.size >= MAX_STATEMENTS) statements.clear()
    statements.set(sql, statement)
    return statement
  }

  async function transact(task: () => Promise<unknown>): Promise<void> {
    assertReady()
    const transaction = { active: true }
    connection.exec('BEGIN')
    try {
      await transactions.run(transaction, task)
      transaction.active = false
      await letOthersIn()
      connection.exec('COMMIT')
    } catch (error) {
      transaction.active = false
      rollBack()
      throw error
    }
    // Left to the engine, this would be part of the commit, and the window would wait for both.
    if (checkpoint('NOOP') < LOG_PAGES) return
    await letOthersIn()
    checkpoint('PASSIVE')
  }

  /** Answers how many pages the log has that the database lacks. `NOOP` only counts them. */
  function checkpoint(mode: 'PASSIVE' | 'NOOP'): number {
    try {
      const [{ log, checkpointed }] = connection.pragma(`wal_checkpoint(${mode})`) as LogState[]
      return log - checkpointed
    } catch {
      // As on a full disk. Nothing is lost: the log has it all, and a later commit tries again.
      console.warn('[desktop-db] checkpoint_failed', { code: 'ERR_DB_CHECKPOINT' })
      return 0
    }
  }

  function rollBack(): void {
    if (!connection.inTransaction) return
    try {
      connection.exec('ROLLBACK')
    } catch {
      console.warn('[desktop-db] rollback_failed', { code: 'ERR_DB_ROLLBACK' })
    }
  }

  return {
    execAsync: (script) =>
      schedule(() => {
        if (state === 'locked') return unlock(script)
        assertReady()
        assertAllowed(script)
        connection.exec(script)
      }),

    runAsync: (sql, ...parameters: SqlParameters) =>
      schedule(() => {
        const { changes, lastInsertRowid } = prepare(sql).run(...parameters)
        return { changes, lastInsertRowId: Number(lastInsertRowid) }
      }),

    getAllAsync: <Row>(sql: string, ...parameters: SqlParameters) =>
      schedule(() => {
        const statement = prepare(sql)
        if (statement.reader) return statement.all(...parameters) as Row[]
        statement.run(...parameters)
        return []
      }),

    getFirstAsync: <Row>(sql: string, ...parameters: SqlParameters) =>
      schedule(() => {
        const statement = prepare(sql)
        if (statement.reader) return (statement.get(...parameters) as Row | undefined) ?? null
        statement.run(...parameters)
        return null
      }),

    async withTransactionAsync(task) {
      if (transactions.getStore()?.active) {
        throw new DesktopDatabaseError('ERR_DB_NESTED_TRANSACTION')
      }
      await schedule(() => transact(task))
    },

    async closeAsync() {
      if (transactions.getStore()?.active) {
        throw new DesktopDatabaseError('ERR_DB_CLOSE_IN_TRANSACTION')
      }
      if (state === 'closed') return
      closing ??= inTurn(shut)
      await closing
    },
  }
}

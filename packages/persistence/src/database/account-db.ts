import { createSerialQueue, messageOf } from '@quorl/app-core/lib'
import { createAccountKeys, type KeyStore } from './account-key.ts'
import { createJobQueue, type DbWrite } from './job-queue.ts'
import type { DesktopDatabase, DesktopSqlDriver } from './ports.ts'

export interface AccountDbPorts {
  driver: DesktopSqlDriver
  keyStore: KeyStore
  /** Brings a freshly opened database to the current schema. */
  migrate(db: DesktopDatabase): Promise<void>
  /** The account's name in file names and key names. */
  accountId(did: string): string
  timed?<T>(phase: 'dbKey' | 'dbOpen' | 'dbMigrate', step: () => Promise<T>): Promise<T>
  randomBytes32?(): Uint8Array
}

export interface AccountDb {
  openAccountDb(did: string): Promise<DesktopDatabase>
  getAccountDb(expectedDid?: string): DesktopDatabase | null
  accountDbDidHex(): string | null
  dbWrite: DbWrite
  closeAccountDb(): Promise<void>
  withOtherAccountDb<T>(
    did: string,
    operation: (db: DesktopDatabase) => Promise<T>,
  ): Promise<T | null>
  /** For a file that is damaged: the account begins with an empty one, under the same key. */
  setAsideAccountDb(did: string): Promise<void>
  /** As `readThrough` of the driver. */
  readThroughAccountDb(did: string): Promise<boolean>
  deleteAccountDb(did: string): Promise<void>
}

const SETTINGS = [
  'journal_mode = WAL',
  'foreign_keys = ON',
  'synchronous = NORMAL',
  'busy_timeout = 3000',
]

const fileOf = (account: string): string => `kestro-${account}.db`
const unlock = (db: DesktopDatabase, key: string) => db.execAsync(`PRAGMA key = "x'${key}'"`)

async function close(db: DesktopDatabase): Promise<void> {
  try {
    await db.closeAsync()
  } catch (error) {
    console.warn('[db] 关库失败,这条连接泄漏到进程退出(通常是还有语句等 GC):', messageOf(error))
  }
}

/** A database that was left open after a failure would keep its account out until a restart. */
async function orClose(db: DesktopDatabase, prepare: () => Promise<void>) {
  try {
    await prepare()
    return db
  } catch (error) {
    await close(db)
    throw error
  }
}

/**
 * Keeps one account's database open. Opening, closing, lending and deleting take turns: whoever
 * comes second finds the first one's work complete. So an operation that was lent a database must
 * not wait for any of the four: it would wait for its own end.
 */
export function createAccountDb(ports: AccountDbPorts): AccountDb {
  const { driver, accountId, migrate, timed = (_, step) => step() } = ports
  const keys = createAccountKeys(ports.keyStore, ports.randomBytes32)
  const dbWrite = createJobQueue()
  const inTurn = createSerialQueue()

  let current: { account: string; db: DesktopDatabase } | undefined
  let opening: { account: string; opened: Promise<DesktopDatabase> } | undefined
  /** How many switches, closes and deletions are under way. While any is, no database is given out. */
  let departures = 0

  const stays = () => (departures === 0 ? current : undefined)

  async function depart<T>(turn: () => Promise<T>): Promise<T> {
    departures++
    try {
      return await inTurn(turn)
    } finally {
      departures--
    }
  }

  async function closeCurrent(): Promise<void> {
    const left = current
    current = undefined
    if (left) await close(left.db)
  }

  async function openFile(account: string, key: string): Promise<DesktopDatabase> {
    const db = await timed('dbOpen', async () => {
      const locked = await driver.open(fileOf(account))
      return orClose(locked, async () => {
        await unlock(locked, key)
        for (const setting of SETTINGS) await locked.execAsync(`PRAGMA ${setting}`)
      })
    })
    return orClose(db, () => timed('dbMigrate', () => migrate(db)))
  }

  async function enter(account: string): Promise<DesktopDatabase> {
    if (current?.account === account) return current.db
    const key = await timed('dbKey', () => keys.readOrMake(account))
    return dbWrite(async () => {
      await closeCurrent()
      const db = await openFile(account, key)
      current = { account, db }
      return db
    })
  }

  async function lend<T>(account: string, operation: (db: DesktopDatabase) => Promise<T>) {
    const key = await keys.read(account)
    if (!key) return null
    const db = await driver.open(fileOf(account))
    try {
      await unlock(db, key)
      return await operation(db)
    } finally {
      await dbWrite(() => close(db))
    }
  }

  async function withClosedFile(did: string, work: (account: string) => Promise<void>) {
    const account = accountId(did)
    const isCurrent = (opening ?? current)?.account === account
    if (isCurrent) opening = undefined
    await (isCurrent ? depart : inTurn)(async () => {
      if (current?.account === account) await dbWrite(closeCurrent)
      await work(account)
    })
  }

  async function erase(account: string): Promise<void> {
    try {
      await driver.remove(fileOf(account))
    } catch (error) {
      console.warn('[db] 删库文件失败(可能本就不存在):', messageOf(error))
    }
    try {
      await keys.remove(account)
    } catch (error) {
      console.warn('[db] 删 DB Key 失败:', messageOf(error))
    }
  }

  return {
    dbWrite,

    async openAccountDb(did) {
      const account = accountId(did)
      if (opening?.account === account) return opening.opened
      const before = opening ?? current
      const isSwitch = before !== undefined && before.account !== account
      const opened = (isSwitch ? depart : inTurn)(() => enter(account))
      const flight = { account, opened }
      opening = flight
      try {
        return await opened
      } finally {
        if (opening === flight) opening = undefined
      }
    },

    getAccountDb(expectedDid) {
      const open = stays()
      const expected = expectedDid === undefined || accountId(expectedDid) === open?.account
      return open && expected ? open.db : null
    },

    accountDbDidHex: () => stays()?.account ?? null,

    async closeAccountDb() {
      opening = undefined
      await depart(() => dbWrite(closeCurrent))
    },

    withOtherAccountDb(did, operation) {
      const account = accountId(did)
      return inTurn(() =>
        current?.account === account ? operation(current.db) : lend(account, operation),
      )
    },

    setAsideAccountDb: (did) => withClosedFile(did, (account) => driver.setAside(fileOf(account))),

    readThroughAccountDb: (did) => driver.readThrough(fileOf(accountId(did))),

    deleteAccountDb: (did) => withClosedFile(did, erase),
  }
}

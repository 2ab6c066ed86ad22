import { randomBytes, randomUUID } from 'node:crypto'
import { asRecord, type ErrorCode, hasCode } from '@quorl/app-core/lib'
import type { DesktopDatabase, DesktopSqlDriver } from '@quorl/persistence/database'
import { CodeError } from '@quorl/platform-desktop/lib'
import type { SelfCheckSnapshot } from '../../../bridge/index.ts'
import type { DesktopStorage } from '../storage/index.ts'

/** What the check found, or why it could not start. Its code may go to the page. */
export class SelfCheckError extends CodeError {
  override readonly name = 'SelfCheckError'
}

export interface SelfCheckPorts {
  readonly storage: Pick<DesktopStorage, 'preferences' | 'secureStorage'>
  readonly driver: DesktopSqlDriver
  hasDatabase(): boolean
  /** Whether it or any of its companions is there. */
  hasDatabaseFiles(): boolean
  readonly version: string
}

type Operation = 'write' | 'verify' | 'clear'
type Findings = Pick<SelfCheckSnapshot, 'database' | 'preferences' | 'restored' | 'secureStorage'>

export const DATABASE_FILE = 'foundation-self-check.db'
const STORAGE_KEY = 'b08.self-check.v1'

const PHASES = { write: 'written', verify: 'verified', clear: 'cleared' } as const
const NOTHING: Findings = {
  restored: false,
  database: false,
  secureStorage: false,
  preferences: false,
}

/** Codes of the stores that say what is wrong with the installation. */
const STORE_CODES: readonly ErrorCode[] = [
  'ERR_SECURE_STORAGE_UNAVAILABLE',
  'ERR_SECURE_STORAGE_READ',
  'ERR_SECURE_STORAGE_WRITE',
  'ERR_DB_UNLOCK',
  'ERR_DB_UNSAFE_FILE',
  'ERR_STORAGE_CORRUPT',
]

function codeOf(error: unknown): ErrorCode {
  if (error instanceof SelfCheckError) return error.code
  return STORE_CODES.find((code) => hasCode(error, code)) ?? 'ERR_SELF_CHECK_STORAGE'
}

function randomHex(): string {
  const bytes = randomBytes(32)
  const hex = bytes.toString('hex')
  bytes.fill(0)
  return hex
}

const isKey = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)

export type SelfCheck = ReturnType<typeof createSelfCheck>

/** Shows that secrets, preferences and databases work on this machine, and outlive the program. */
export function createSelfCheck(ports: SelfCheckPorts) {
  const { driver, hasDatabase, hasDatabaseFiles, version } = ports
  const { secureStorage, preferences } = ports.storage
  const instance = randomUUID()
  let snapshot: SelfCheckSnapshot = {
    version,
    instance,
    phase: 'idle',
    lastOperation: null,
    code: null,
    ...NOTHING,
  }
  let database: DesktopDatabase | undefined
  let running: Promise<void> | undefined
  let isStopped = false
  let isPoisoned = false

  async function closeDatabase(): Promise<void> {
    try {
      await database?.closeAsync()
      database = undefined
    } catch {
      isPoisoned = true
      throw new SelfCheckError('ERR_SELF_CHECK_CLOSE')
    }
  }

  async function inDatabase<T>(key: string, work: (db: DesktopDatabase) => Promise<T>) {
    database = await driver.open(DATABASE_FILE)
    try {
      await database.execAsync(`PRAGMA key = "x'${key}'"`)
      return await work(database)
    } finally {
      await closeDatabase()
    }
  }

  const readStores = async () =>
    [await secureStorage.get(STORAGE_KEY), await preferences.getString(STORAGE_KEY)] as const

  async function verify(): Promise<Findings> {
    const [secret, preference] = await readStores()
    if (secret === null && preference === null && !hasDatabaseFiles()) {
      throw new SelfCheckError('ERR_SELF_CHECK_EMPTY')
    }
    if (!secret || !preference || !hasDatabase()) {
      throw new SelfCheckError('ERR_SELF_CHECK_INCOMPLETE')
    }
    const { key, probe } = asRecord(JSON.parse(secret))
    const { token, writer } = asRecord(JSON.parse(preference))
    const isWhole = typeof token === 'string' && typeof writer === 'string' && isKey(probe)
    if (!isWhole || !isKey(key)) throw new SelfCheckError('ERR_SELF_CHECK_DATA')
    const row = await inDatabase(key, (db) =>
      db.getFirstAsync('SELECT token, probe FROM self_check WHERE id = 1'),
    )
    if (row?.token !== token || row.probe !== probe) {
      throw new SelfCheckError('ERR_SELF_CHECK_MISMATCH')
    }
    return { restored: writer !== instance, database: true, secureStorage: true, preferences: true }
  }

  async function write(): Promise<Findings> {
    const isFree = (await readStores()).every((value) => value === null) && !hasDatabaseFiles()
    if (!isFree) throw new SelfCheckError('ERR_SELF_CHECK_EXISTS')
    const [key, probe] = [randomHex(), randomHex()]
    const token = randomUUID()
    await secureStorage.set(STORAGE_KEY, JSON.stringify({ key, probe }))
    await preferences.setString(STORAGE_KEY, JSON.stringify({ token, writer: instance }))
    await inDatabase(key, async (db) => {
      await db.execAsync(
        'CREATE TABLE self_check (id INTEGER PRIMARY KEY, token TEXT NOT NULL, probe TEXT NOT NULL)',
      )
      await db.runAsync('INSERT INTO self_check VALUES (1, ?, ?)', token, probe)
    })
    return verify()
  }

  async function clear(): Promise<Findings> {
    await driver.remove(DATABASE_FILE)
    await secureStorage.remove(STORAGE_KEY)
    await preferences.remove(STORAGE_KEY)
    const isClear = (await readStores()).every((value) => value === null) && !hasDatabaseFiles()
    if (!isClear) throw new SelfCheckError('ERR_SELF_CHECK_CLEAR')
    return NOTHING
  }

  const operations = { write, verify, clear }

  async function run(operation: Operation): Promise<void> {
    const record = (phase: SelfCheckSnapshot['phase'], code: ErrorCode | null, found: Findings) => {
      snapshot = { version, instance, phase, lastOperation: operation, code, ...found }
    }
    try {
      record(PHASES[operation], null, await operations[operation]())
    } catch (error) {
      const code = codeOf(error)
      console.warn('[desktop-self-check] operation_failed', { operation, code })
      record('failed', code, NOTHING)
    }
  }

  return {
    snapshot: (): SelfCheckSnapshot => ({ ...snapshot }),

    /** Fails only where it cannot start: what an operation meets is in its snapshot. */
    async execute(operation: Operation): Promise<SelfCheckSnapshot> {
      if (isStopped) throw new SelfCheckError('ERR_DESKTOP_STOPPED')
      if (isPoisoned) throw new SelfCheckError('ERR_SELF_CHECK_CLOSE')
      if (running !== undefined) throw new SelfCheckError('ERR_SELF_CHECK_BUSY')
      running = run(operation)
      await running
      running = undefined
      return { ...snapshot }
    },

    async close(): Promise<void> {
      isStopped = true
      await running
      await closeDatabase()
    },
  }
}

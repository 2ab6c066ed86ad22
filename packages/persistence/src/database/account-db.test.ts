/*
 * Runs the manager of account databases against real files of the desktop driver in a temporary
 * directory, with a map as the key store. Each test builds its own scene, so neither files nor
 * keys pass from one to the next. Many calls are started on purpose without waiting for them: the
 * manager settles what overlaps by the order of the calls, and that order is what these tests
 * check.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { expect, it, onTestFinished, vi } from 'vitest'
import { temporaryDirectory } from '../testing/database.ts'
import { createAccountDb } from './account-db.ts'
import type { DesktopDatabase } from './ports.ts'

/**
 * The default migration sets user_version to 1, which the lending test reads back. `manager` makes
 * a further manager with a driver of its own on the same directory and keys; only the first one is
 * closed at the end.
 */
function scene(migrate = async (db: DesktopDatabase) => db.execAsync('PRAGMA user_version = 1')) {
  const directory = temporaryDirectory()
  const keys = new Map<string, string>()
  const keyStore = {
    get: async (key: string) => keys.get(key) ?? null,
    async set(key: string, value: string) {
      // Holds the key back for one turn of the event loop, so that another open can arrive while
      // it is not stored yet.
      await new Promise(setImmediate)
      keys.set(key, value)
    },
    async remove(key: string) {
      keys.delete(key)
    },
  }
  const manager = () =>
    createAccountDb({
      driver: createDesktopSqlDriver({ directory }),
      keyStore,
      migrate,
      accountId: (did) => did.slice('did:vq:'.length),
    })
  const accounts = manager()
  onTestFinished(() => accounts.closeAccountDb())
  return { directory, keys, keyStore, accounts, manager }
}

const ALICE = 'did:vq:a11ce'
const BOB = 'did:vq:b0b'

it('opens an account again under the key that it made for it', async () => {
  const { directory, keys, accounts } = scene()
  // The second call finds the first one's `opening` entry and gets its promise, hence the same
  // object.
  const [db, same] = await Promise.all([
    accounts.openAccountDb(ALICE),
    accounts.openAccountDb(ALICE),
  ])
  expect(same).toBe(db)
  // The column has no type, so SQLite keeps the number 1 as it is and does not turn it into '1'.
  await db.execAsync('CREATE TABLE note (text); INSERT INTO note VALUES (1)')
  await accounts.closeAccountDb()

  expect([...keys]).toEqual([['sqlcipher.key.a11ce', expect.stringMatching(/^[0-9a-f]{64}$/)]])
  // The last connection to close takes the write-ahead log with it, so the one file remains.
  expect(readdirSync(directory)).toEqual(['kestro-a11ce.db'])
  // A stored key counts in either case and is lowered when read. Were it refused, a new key would
  // be made that does not fit the file.
  keys.set('sqlcipher.key.a11ce', keys.get('sqlcipher.key.a11ce')?.toUpperCase() ?? '')
  const again = await accounts.openAccountDb(ALICE)
  expect(await again.getAllAsync('SELECT * FROM note')).toEqual([{ text: 1 }])
  expect(await again.getFirstAsync('PRAGMA journal_mode')).toEqual({ journal_mode: 'wal' })
})

it('makes one key for an account that is asked for again and again', async () => {
  const { accounts } = scene()
  // Neighbours differ, so no call can join the one before it: all five take their turns, and the
  // last one decides which account stays.
  const opened = [ALICE, BOB, ALICE, BOB, ALICE].map((did) => accounts.openAccountDb(did))
  await Promise.all(opened)
  expect(accounts.accountDbDidHex()).toBe('a11ce')
  await accounts.openAccountDb(BOB)
  expect(accounts.accountDbDidHex()).toBe('b0b')
})

it('makes one key for an account that two managers open at once', async () => {
  const { accounts, manager } = scene()
  // The managers share no queue but that of the keys, so both get the same key, and the second
  // then finds the file in use.
  const [first, second] = await Promise.allSettled([
    accounts.openAccountDb(ALICE),
    manager().openAccountDb(ALICE),
  ])
  expect([first, second]).toMatchObject([
    { status: 'fulfilled' },
    { reason: { code: 'ERR_DB_IN_USE' } },
  ])
  await accounts.closeAccountDb()
  // Opens only if the stored key is still the one that the file was made with.
  await expect(accounts.openAccountDb(ALICE)).resolves.toBeDefined()
})

it('stays with its account where the key of the next one cannot be stored', async () => {
  const { directory, accounts, keyStore } = scene()
  const alice = await accounts.openAccountDb(ALICE)
  vi.spyOn(keyStore, 'set').mockRejectedValue(new Error('ERR_STORAGE_IO'))
  // The key is obtained before the current database is closed and before the next file is opened,
  // so a failure here changes neither.
  await expect(accounts.openAccountDb(BOB)).rejects.toThrow('ERR_STORAGE_IO')
  expect(accounts.getAccountDb(ALICE)).toBe(alice)
  expect(existsSync(join(directory, 'kestro-b0b.db'))).toBe(false)
})

it('shows no database while one account gives way to another', async () => {
  const { accounts } = scene()
  const alice = await accounts.openAccountDb(ALICE)
  expect([accounts.getAccountDb(ALICE), accounts.getAccountDb(BOB)]).toEqual([alice, null])

  const opening = accounts.openAccountDb(BOB)
  // Read before anything is awaited: the switch is counted as soon as it is asked for, although
  // Alice's database is still open behind it.
  expect([accounts.getAccountDb(), accounts.accountDbDidHex()]).toEqual([null, null])
  const bob = await opening
  expect(accounts.getAccountDb(BOB)).toBe(bob)
  await expect(alice.getAllAsync('SELECT 1')).rejects.toThrow('ERR_DB_CLOSED')
})

it('lets a failed migration be tried again at once', async () => {
  // Fails once and then returns undefined, which counts as done. The second open succeeds because
  // the failed one closed its file.
  const migrate = vi.fn().mockRejectedValueOnce(new Error('ERR_STEP'))
  const { accounts } = scene(migrate)
  await expect(accounts.openAccountDb(ALICE)).rejects.toThrow('ERR_STEP')
  expect(accounts.getAccountDb()).toBeNull()
  await accounts.openAccountDb(ALICE)
})

it('closes and deletes also what is still being opened', async () => {
  const { directory, keys, accounts } = scene()
  const opened = accounts.openAccountDb(ALICE)
  const closed = accounts.closeAccountDb()
  // The close has cleared `opening`, so this starts an open of its own and does not join the
  // first, whose database is about to be closed.
  const reopened = accounts.openAccountDb(ALICE)
  const deleted = accounts.deleteAccountDb(ALICE)
  await closed
  await expect((await opened).getAllAsync('SELECT 1')).rejects.toThrow('ERR_DB_CLOSED')
  await reopened
  await deleted
  expect([readdirSync(directory), keys.size, accounts.getAccountDb()]).toEqual([[], 0, null])
})

it('finishes the jobs that came before a close', async () => {
  const { accounts } = scene()
  const db = await accounts.openAccountDb(ALICE)
  const job = accounts.dbWrite(async () => {
    await new Promise(setImmediate)
    return db.getFirstAsync('SELECT 1 AS one')
  })
  // The close queues behind the job in `dbWrite`, while the getter shows nothing from this moment
  // on.
  const closed = accounts.closeAccountDb()
  expect(accounts.getAccountDb()).toBeNull()
  expect(await job).toEqual({ one: 1 })
  await closed
})

it('lends the database of an account that has a key, and makes none', async () => {
  const { directory, keys, accounts, manager } = scene()
  const version = (db: DesktopDatabase) => db.getFirstAsync('PRAGMA user_version')
  await accounts.openAccountDb(ALICE)
  // The first manager still holds the file. The switch to Bob below releases it.
  await expect(manager().withOtherAccountDb(ALICE, version)).rejects.toThrow('ERR_DB_IN_USE')
  await accounts.openAccountDb(BOB)
  // Alice's file is opened for the loan and closed after it; Bob's is the current one and is used
  // as it is.
  for (const did of [ALICE, BOB]) {
    expect(await accounts.withOtherAccountDb(did, version)).toEqual({ user_version: 1 })
  }
  // Without a key the answer is null before the driver is asked, so no file comes into being.
  expect(await accounts.withOtherAccountDb('did:vq:c4r01', version)).toBeNull()
  expect([keys.size, existsSync(join(directory, 'kestro-c4r01.db'))]).toEqual([2, false])
})

/*
 * Runs the driver and its databases against real files in temporary directories: which names and
 * files are taken, what reaches the disk, and how work is ordered, refused and logged. `scene`
 * gives a directory with its driver; `unlocked` goes on to open a database there, key it and
 * create the `note` table that `add` fills and `textsOf` reads. Tests that open a database
 * themselves must send the key before other statements. The set of open paths is shared by the
 * process, so a connection must end before its file can be opened again or removed.
 */
import {
  linkSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import type { DesktopDatabase } from '@quorl/persistence/database'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { temporaryDirectory } from '../../../persistence/src/testing/database.ts'
import { createDesktopSqlDriver } from './driver.ts'
import { isDamaged } from './errors.ts'

const KEY = 'a1'.repeat(32)
const keying = (key: string) => `PRAGMA key = "x'${key}'"`

function scene() {
  const directory = temporaryDirectory()
  return { directory, driver: createDesktopSqlDriver({ directory }) }
}

/**
 * The close is registered before the key is given, so the path is freed even where a later step
 * fails. A test may still close the database itself, as a second close returns at once.
 */
async function unlocked(): Promise<DesktopDatabase> {
  const db = await scene().driver.open('a.db')
  onTestFinished(() => db.closeAsync())
  await db.execAsync(keying(KEY))
  await db.execAsync('CREATE TABLE note (text TEXT)')
  return db
}

const textsOf = async (db: DesktopDatabase) =>
  (await db.getAllAsync<{ text: string }>('SELECT text FROM note')).map(({ text }) => text)

const add = (db: DesktopDatabase, text: string) => db.runAsync('INSERT INTO note VALUES (?)', text)

describe('files', () => {
  // The first character and up to 180 more may stand before `.db`, so 181 letters pass and 182
  // fail.
  it.each([
    ['a.db', true],
    [`${'a'.repeat(181)}.db`, true],
    [`${'a'.repeat(182)}.db`, false],
    ['.db', false],
    ['a.b.db', false],
    ['../a.db', false],
    ['a.sqlite', false],
  ])('takes %s as a name: %s', async (name, taken) => {
    const opened = scene().driver.open(name)
    if (taken) await (await opened).closeAsync()
    else await expect(opened).rejects.toThrow('ERR_DB_FILENAME')
  })

  it('touches no file that has another name or lies elsewhere', async () => {
    const { directory, driver } = scene()
    // The link leads nowhere, so a check that followed it would find no file. `lstatSync` sees the
    // link itself, and one such companion is enough to refuse `a.db`, which does not exist.
    symlinkSync(join(directory, 'nowhere'), join(directory, 'a.db-wal'))
    await (await driver.open('b.db')).closeAsync()
    // A second hard link raises `nlink` of `b.db` to 2, so it is refused although it is a plain
    // file.
    linkSync(join(directory, 'b.db'), join(directory, 'c'))
    for (const name of ['a.db', 'b.db']) {
      await expect(driver.open(name)).rejects.toThrow('ERR_DB_UNSAFE_FILE')
      await expect(driver.remove(name)).rejects.toThrow('ERR_DB_UNSAFE_FILE')
    }
  })

  it('gives a file to one connection, whichever driver is asked, and back at its end', async () => {
    const { directory, driver } = scene()
    const other = createDesktopSqlDriver({ directory })
    const db = await driver.open('a.db')
    await expect(other.open('a.db')).rejects.toThrow('ERR_DB_IN_USE')
    await expect(other.remove('a.db')).rejects.toThrow('ERR_DB_IN_USE')
    await db.closeAsync()
    await other.remove('a.db')
    expect(readdirSync(directory)).toEqual([])
  })

  it('writes nothing that can be read without the key', async () => {
    const { directory, driver } = scene()
    const db = await driver.open('a.db')
    await db.execAsync(keying(KEY))
    await db.execAsync("CREATE TABLE note (text TEXT); INSERT INTO note VALUES ('in the clear')")
    await db.closeAsync()

    const modes = [directory, join(directory, 'a.db')].map((path) => statSync(path).mode & 0o777)
    expect(modes).toEqual([0o700, 0o600])
    // As latin1 each byte becomes one character, so ASCII text in the file could not be lost in
    // decoding.
    const bytes = readFileSync(join(directory, 'a.db')).toString('latin1')
    expect(bytes).not.toMatch(/SQLite format|in the clear/)
    const refused = await driver.open('a.db')
    await expect(refused.execAsync(keying('b2'.repeat(32)))).rejects.toMatchObject({
      code: 'ERR_DB_UNLOCK',
      cause: { code: 'SQLITE_NOTADB' },
    })
    // The failed unlock has closed the connection and freed the path, so the close below does
    // nothing and the file can be opened again.
    await expect(refused.getAllAsync('SELECT 1')).rejects.toThrow('ERR_DB_CLOSED')
    await refused.closeAsync()
    const again = await driver.open('a.db')
    await again.execAsync(keying(KEY.toUpperCase()))
    expect(await textsOf(again)).toEqual(['in the clear'])
    await again.closeAsync()
  })
})

describe('a damaged file', () => {
  // Cutting to 4096 bytes keeps the first page and takes the table's page away. The last case
  // leaves the file whole and gives another key, which the engine cannot tell from damage.
  it.each<[string, (file: string) => void, string?]>([
    ['begins with something else', (file) => writeFileSync(file, 'x'.repeat(4096))],
    ['has lost its end', (file) => truncateSync(file, 4096)],
    ['has a key that is gone', () => {}, 'b2'.repeat(32)],
  ])('is known by its failure where it %s', async (_, damage, key = KEY) => {
    const { directory, driver } = scene()
    const db = await driver.open('a.db')
    await db.execAsync(keying(KEY))
    await db.execAsync('CREATE TABLE note (text TEXT)')
    await db.closeAsync()
    damage(join(directory, 'a.db'))
    const refused = await (await driver.open('a.db')).execAsync(keying(key)).catch((error) => error)
    expect(isDamaged(refused)).toBe(true)
  })

  it('is kept beside the new one, with all earlier ones, until that is removed', async () => {
    const { directory, driver } = scene()
    const left = () =>
      readdirSync(directory).map((name) => [name, readFileSync(join(directory, name), 'utf8')])
    // Begins with the same letter as `a.db` but lacks the prefix `a-damaged-`, so neither moving
    // nor removing may touch it.
    const other = ['ab.db', 'other']
    for (const text of ['first', 'second']) {
      for (const name of ['a.db', 'a.db-wal', 'ab.db']) {
        writeFileSync(join(directory, name), name === 'ab.db' ? 'other' : text)
      }
      await driver.setAside('a.db')
    }
    expect(left()).toEqual([
      ['a-damaged-1.db', 'first'],
      ['a-damaged-1.db-wal', 'first'],
      ['a-damaged-2.db', 'second'],
      ['a-damaged-2.db-wal', 'second'],
      other,
    ])
    await driver.remove('a.db')
    expect(left()).toEqual([other])
  })
})

it('sorts in memory, since its temporary files would hold the rows in the clear', async () => {
  const db = await unlocked()
  // 2 is the engine's number for MEMORY.
  expect(await db.getFirstAsync('PRAGMA temp_store')).toEqual({ temp_store: 2 })
})

it('does nothing before it has its key', async () => {
  const db = await scene().driver.open('a.db')
  onTestFinished(() => db.closeAsync())
  await expect(db.runAsync('CREATE TABLE t (a)')).rejects.toThrow('ERR_DB_LOCKED')
  // 63 digits do not match the pattern, so the engine is not asked and the database stays locked
  // instead of closing; the right key still works.
  await expect(db.execAsync(keying(KEY.slice(1)))).rejects.toThrow('ERR_DB_LOCKED')
  await db.execAsync(keying(KEY))
  expect(await db.getFirstAsync('SELECT 1 AS one')).toEqual({ one: 1 })
})

const OPERATIONS = ['execAsync', 'runAsync', 'getAllAsync', 'getFirstAsync'] as const

it.each([
  `pragma main.rekey = "x'${KEY}'"`,
  `PRAGMA hexrekey = '${KEY}'`,
  keying(KEY),
  "PRAGMA cipher('aes256cbc')",
  "ATTACH 'copy.db' AS copy",
  "VACUUM main INTO 'copy.db'",
])('refuses, however it is run: %s', async (sql) => {
  const db = await unlocked()
  for (const operation of OPERATIONS) {
    await expect(db[operation](sql)).rejects.toThrow('ERR_DB_UNSUPPORTED_OPERATION')
  }
})

it('takes parameters one by one or as a list, and gives rows back from changes too', async () => {
  const db = await unlocked()
  expect(await add(db, 'one')).toEqual({ changes: 1, lastInsertRowId: 1 })
  await db.runAsync('INSERT INTO note VALUES (?), (?)', ['two', 'three'])
  expect(
    await db.getAllAsync("UPDATE note SET text = 'x' WHERE rowid > 1 RETURNING rowid"),
  ).toEqual([{ rowid: 2 }, { rowid: 3 }])
  expect(await db.getAllAsync('DELETE FROM note')).toEqual([])
  expect(await db.getFirstAsync('SELECT * FROM note')).toBeNull()
})

describe('transactions', () => {
  it('keep outside work waiting, and leave nothing behind when they fail', async () => {
    const db = await unlocked()
    const entered = Promise.withResolvers<void>()
    // Chained outside the task, this call carries no transaction and has to queue. Called within
    // the task, it would join the transaction and be rolled back with it.
    const outside = entered.promise.then(() => add(db, 'outside'))
    const failing = db.withTransactionAsync(async () => {
      await add(db, 'inside')
      entered.resolve()
      await new Promise(setImmediate)
      expect(await textsOf(db)).toEqual(['inside'])
      throw new Error('ERR_TASK')
    })
    await expect(failing).rejects.toThrow('ERR_TASK')
    await outside
    expect(await textsOf(db)).toEqual(['outside'])
  })

  it('write nothing on a full disk, even if their task goes on, and work again afterwards', async () => {
    const db = await unlocked()
    // Ten pages of 4096 bytes hold 40,960 bytes, too few for the 100,000 characters below.
    await db.execAsync('PRAGMA max_page_count = 10')
    const failing = db.withTransactionAsync(async () => {
      await add(db, 'first half')
      await expect(add(db, 'x'.repeat(100_000))).rejects.toThrow('disk is full')
      // The engine has already rolled back by itself, so this statement would be committed alone
      // if it were let through.
      await add(db, 'second half')
    })
    await expect(failing).rejects.toThrow('ERR_DB_TRANSACTION_ENDED')
    await add(db, 'afterwards')
    expect(await textsOf(db)).toEqual(['afterwards'])
  })

  it('refuse what does not belong into them', async () => {
    const db = await unlocked()
    let refusal = Promise.resolve()
    await db.withTransactionAsync(async () => {
      await expect(db.withTransactionAsync(async () => {})).rejects.toThrow('NESTED')
      // A close waits for its turn behind the running transaction, so awaiting it in here would
      // never end.
      await expect(db.closeAsync()).rejects.toThrow('ERR_DB_CLOSE_IN_TRANSACTION')
      // The callback keeps the transaction's context although it runs after the task has ended, so
      // `active` is what refuses it.
      const late = new Promise(setImmediate).then(() => add(db, 'late'))
      refusal = expect(late).rejects.toThrow('ERR_DB_TRANSACTION_ENDED')
      await add(db, 'in time')
    })
    await refusal
    expect(await textsOf(db)).toEqual(['in time'])
  })
})

it('logs a failure without the statement that failed', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  const db = await unlocked()
  await expect(db.runAsync("INSERT INTO secret VALUES ('in the clear')")).rejects.toThrow('secret')
  expect(warn).toHaveBeenCalledExactlyOnceWith('[desktop-db] operation_failed', {
    code: 'ERR_DB_SQL',
  })
})

it('finishes what was asked before the close, and takes nothing after', async () => {
  const db = await unlocked()
  // Not awaited: the insert is in the queue before the close is asked for.
  const before = add(db, 'before')
  const closing = db.closeAsync()
  await expect(add(db, 'after')).rejects.toThrow('ERR_DB_CLOSED')
  expect((await before).changes).toBe(1)
  await Promise.all([closing, db.closeAsync()])
  await db.closeAsync()
})

it('lets the program go on between long jobs, and brings the log to the file meanwhile', async () => {
  const { directory, driver } = scene()
  const db = await driver.open('a.db')
  await db.execAsync(keying(KEY))
  await db.execAsync('PRAGMA journal_mode = WAL; CREATE TABLE note (text TEXT)')
  let turns = 0
  // Stays at 0 if the queue never leaves the microtasks, since a timer needs a turn of the event
  // loop.
  const turning = setInterval(() => turns++, 0)
  onTestFinished(() => clearInterval(turning))

  const add100KB = async () => void (await add(db, 'x'.repeat(100_000)))
  // About 20 MB pass through the log. A checkpoint is due from 1000 pages, about 4 MB, so the log
  // can start over below the limit of 5 MB; the engine's own at 4096 pages, about 16 MB, would
  // come too late.
  await Promise.all(Array.from({ length: 200 }, () => db.withTransactionAsync(add100KB)))

  expect(turns).toBeGreaterThan(0)
  // Measured before the close, since the last connection removes the log when it ends.
  expect(statSync(join(directory, 'a.db-wal')).size).toBeLessThan(5_000_000)
  await db.closeAsync()
})

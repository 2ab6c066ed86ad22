/*
 * Damages an account database one page at a time and records whether opening it and running tryOut
 * notices. The database is filled and closed once; each round then works on a fresh copy with a
 * single damaged page. Outcomes are collected by the name of the table or index that owns the
 * page, and compared at the end.
 */
import { randomBytes } from 'node:crypto'
import { closeSync, cpSync, openSync, statSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { createDesktopSqlDriver, isDamaged } from '@quorl/platform-desktop/sql'
import { expect, it } from 'vitest'
import { createAccountDb } from '../database/index.ts'
import { runMigrations } from '../migrations/index.ts'
import { context, temporaryDirectory } from '../testing/database.ts'
import { tryOut } from './try-out.ts'

const FILE = 'kestro-a.db'
/**
 * Has to equal the page size of the database file, or the offsets below would hit other pages than
 * dbstat names.
 */
const PAGE_BYTES = 4096

function openIn(directory: string) {
  return createAccountDb({
    driver: createDesktopSqlDriver({ directory }),
    keyStore: { get: async () => 'ab'.repeat(32), set: async () => {}, remove: async () => {} },
    // The same key comes back for each directory, so a copy can be opened like the first database.
    accountId: (did) => did,
    migrate: (db) => runMigrations(db, context),
  })
}

it('parts with a database for any page that the account needs, and for no old message', async () => {
  const directory = temporaryDirectory()
  const accounts = openIn(directory)
  const db = await accounts.openAccountDb('a')
  // The 50000 bytes of the table gone take more than twelve pages. It is dropped after the
  // messages are in, so they can't reuse its pages and these stay free. Each message carries over
  // 2000 characters, so the 60 fill at least 30 pages.
  await db.execAsync(`
    CREATE TABLE gone AS SELECT zeroblob(50000);
    INSERT INTO conversation (id, kind, updated_at) VALUES ('c', 'direct', 0);
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 60)
    INSERT INTO message (id, conv_id, body, search_text, ts, created_at)
    SELECT i, 'c', printf('%01000d', i), printf('%01000d', i), i, i FROM n;
    DROP TABLE gone;`)
  // Lists each page in use with the table or index that it belongs to. Free pages don't appear,
  // which is why a missing page is called 'free' below.
  const trees = await db.getAllAsync<{ pageno: number; name: string }>(
    'SELECT pageno, name FROM dbstat',
  )
  const treeOf = new Map(trees.map(({ pageno, name }) => [pageno, name]))
  await accounts.closeAccountDb()

  const outcomes = { spared: new Set<string>(), damaged: new Set<string>() }
  const { size } = statSync(join(directory, FILE))
  for (let page = 1; page <= size / PAGE_BYTES; page++) {
    const copy = temporaryDirectory()
    cpSync(directory, copy, { recursive: true })
    const file = openSync(join(copy, FILE), 'r+')
    // Pages count from 1, so page 3 is overwritten from byte 2 * 4096 + 1000 = 9192.
    writeSync(file, randomBytes(100), 0, 100, (page - 1) * PAGE_BYTES + 1000)
    closeSync(file)
    const tried = openIn(copy)
    // Becomes undefined if both steps succeed, or else the error of the one that failed. tryOut
    // doesn't run if opening has failed.
    const failure = await tried
      .openAccountDb('a')
      .then(tryOut, (error) => error)
      .catch((error) => error)
    await tried.closeAccountDb()
    const tree = treeOf.get(page) ?? 'free'
    // An error that isDamaged doesn't recognise ends the test, so it can't pass for detected
    // damage.
    if (failure === undefined) outcomes.spared.add(tree)
    else if (isDamaged(failure)) outcomes.damaged.add(tree)
    else throw failure
  }
  // Of the free pages, one lists the others.
  expect([...outcomes.spared].sort()).toEqual(['free', 'message'])
  // 'message' and 'free' are in both sets: damage to some of their pages is noticed, to others
  // not. Each other tree is in this set alone, so none of its pages was spared.
  expect(outcomes.damaged).toEqual(new Set([...treeOf.values(), 'free']))
})

/*
 * Kills a writing program again and again on one directory, and opens all its accounts after each
 * kill. The lines that the program printed before its end tell which messages must be there.
 * Accounts carry over from run to run, except guests, which are deleted after their check.
 */
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryDirectory } from '../testing/database.ts'
import { KILLS, KILLS_TIMEOUT_MS, runUntilKilled } from '../testing/kills.ts'
import { BATCH, OLD_MESSAGES, openOldAccounts } from '../testing/old-accounts.ts'
import type { DesktopDatabase } from './ports.ts'

const WRITER = join(import.meta.dirname, '..', 'testing', 'account-writer.ts')

async function expectWhole(db: DesktopDatabase, storedIds: readonly string[]): Promise<void> {
  expect(await db.getAllAsync('PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }])
  // This writes no row: it is the FTS5 command that compares the index with its content table, and
  // it fails where they differ.
  await db.execAsync("INSERT INTO message_fts(message_fts, rank) VALUES ('integrity-check', 1)")
  const migrated = await db.getAllAsync("SELECT 1 FROM message_fts('long ago')")
  expect(migrated).toHaveLength(OLD_MESSAGES)
  // Finds devices with a part of a batch; one with no rows at all passes.
  const halfBatches = await db.getAllAsync(
    'SELECT device_hex FROM pending_inbound GROUP BY device_hex HAVING count(*) <> ?',
    BATCH,
  )
  expect(halfBatches).toEqual([])
  const rows = await db.getAllAsync<{ id: string }>('SELECT id FROM message')
  const ids = new Set(rows.map(({ id }) => id))
  // Checked one way only: a message may have been stored although the kill came before its line.
  expect(storedIds.filter((id) => !ids.has(id))).toEqual([])
}

it('opens every account with all that was stored, whenever the program was killed', {
  timeout: KILLS_TIMEOUT_MS,
}, async () => {
  const directory = temporaryDirectory()
  /** Over all runs: the ids of each account's messages, and the first key that it was seen with. */
  const stored = new Map<string, string[]>()
  const keys = new Map<string, string | null>()
  const killedIn: string[] = []

  for (let run = 0; run < KILLS; run++) {
    const lines = await runUntilKilled([WRITER, directory, `${run}`], 400)
    const steps = lines.map((line) => line.split(' '))
    for (const [step, account, id] of steps) {
      if (step === 'stored') stored.set(account, [...(stored.get(account) ?? []), id])
      // From this line on the account may be there or gone, so its messages are no longer asked
      // for.
      if (step === 'delete') stored.delete(account)
    }
    killedIn.push(steps[steps.length - 1][0])

    const { accounts, keyStore, accountsOnDisk } = openOldAccounts(directory)
    // Accounts with reported messages are opened even if their file is gone: it would come up
    // empty and fail the check.
    for (const account of new Set([...stored.keys(), ...accountsOnDisk()])) {
      const key = () => keyStore.get(`sqlcipher.key.${account}`)
      // Read before the open, which would make a key where none is stored and so hide the loss.
      if (!keys.has(account)) keys.set(account, await key())
      await expectWhole(await accounts.openAccountDb(account), stored.get(account) ?? [])
      expect(await key()).toBe(keys.get(account))
      if (!account.startsWith('guest')) continue
      await accounts.deleteAccountDb(account)
      stored.delete(account)
    }
    await accounts.closeAccountDb()
    await keyStore.close()
  }
  const tally = [...Map.groupBy(killedIn, String)].map(([step, all]) => `${step}: ${all.length}`)
  console.info('killed in', tally.join(', '))
})

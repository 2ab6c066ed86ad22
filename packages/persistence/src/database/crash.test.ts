import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { temporaryDirectory } from '../testing/database.ts'
import { OLD_MESSAGES, openOldAccounts } from '../testing/old-accounts.ts'

const KILLS = Number(process.env.QUORL_KILLS ?? 8)

/** Kills the writer at some moment, and answers the messages that it had stored by then. */
async function writeUntilKilled(directory: string, run: number): Promise<string[][]> {
  const writer = join(import.meta.dirname, '..', 'testing', 'account-writer.ts')
  const child = spawn(process.execPath, [writer, directory, `${run}`], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let printed = ''
  child.stdout.setEncoding('utf8').on('data', (text) => {
    if (!printed) setTimeout(() => child.kill('SIGKILL'), Math.random() * 200)
    printed += text
  })
  const [, signal] = await once(child, 'close')
  expect(signal).toBe('SIGKILL') // and not of its own failure
  return printed
    .split('\n')
    .slice(1, -1)
    .map((line) => line.split(' '))
}

it('opens every account with all that was stored, whenever the program was killed', {
  timeout: 600_000,
}, async () => {
  const log = vi.spyOn(console, 'log').mockReturnValue()
  onTestFinished(() => log.mockRestore())
  const directory = temporaryDirectory()

  for (let run = 0; run < KILLS; run++) {
    const stored = await writeUntilKilled(directory, run)
    const { accounts } = openOldAccounts(directory)
    const files = readdirSync(join(directory, 'databases')).filter((name) => name.endsWith('.db'))
    for (const account of files.map((name) => name.slice('kestro-'.length, -'.db'.length))) {
      const db = await accounts.openAccountDb(account)
      expect(await db.getAllAsync('PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }])
      await db.execAsync("INSERT INTO message_fts(message_fts, rank) VALUES ('integrity-check', 1)")
      expect(await db.getAllAsync("SELECT 1 FROM message_fts('long ago')")).toHaveLength(
        OLD_MESSAGES,
      )
      const rows = await db.getAllAsync<{ id: string }>('SELECT id FROM message')
      const ids = new Set(rows.map(({ id }) => id))
      const lost = stored.filter(([owner, id]) => owner === account && !ids.has(id))
      expect(lost).toEqual([])
      if (account.startsWith('new')) await accounts.deleteAccountDb(account)
    }
    await accounts.closeAccountDb()
  }
})

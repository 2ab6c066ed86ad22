/*
 * Stops a separate writer process in the middle of its work and reads the file it left. After each
 * kill the file must hold the last round the writer confirmed or the one after it, and the next
 * writer goes on from there; a write refused for lack of room must leave the old content.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryDirectory } from '../../../persistence/src/testing/database.ts'
import { KILLS, KILLS_TIMEOUT_MS, runUntilKilled } from '../../../persistence/src/testing/kills.ts'
import { createDesktopSecureStorage } from './index.ts'
import { testEncryption } from './testing/encryption.ts'

const WRITER = join(import.meta.dirname, 'testing', 'writer.ts')

/** The last round that the file holds, all of it. */
async function roundIn(directory: string): Promise<number> {
  const backend = testEncryption()
  const store = createDesktopSecureStorage({ directory, backend, platform: 'linux' })
  const value = await store.get('round')
  const round = Number(value)
  // The length follows from the round, so a cut or mixed value is caught: round 8 must have 10 + 1
  // * 20,000 = 20,010 characters.
  expect(value).toHaveLength(10 + (round % 7) * 20_000)
  await store.close()
  return round
}

it('holds every confirmed secret, whenever the writer was killed', {
  timeout: KILLS_TIMEOUT_MS,
}, async () => {
  const directory = temporaryDirectory()
  let round = -1
  for (let kill = 0; kill < KILLS; kill++) {
    const confirmed = Number((await runUntilKilled([WRITER, directory, `${round + 1}`], 30)).at(-1))
    round = await roundIn(directory)
    // One round more is right too: the writer may be killed after the write and before it
    // confirms.
    expect([confirmed, confirmed + 1]).toContain(round)
  }
})

it('keeps the old file, and nothing of the new one, when there is no room for it', async () => {
  const directory = temporaryDirectory()
  // The system takes no file beyond 100 blocks from the writer: it refuses in the middle of a write.
  const limited = ['-c', 'ulimit -f 100; exec "$@"', 'sh', process.execPath, WRITER, directory, '0']
  const { stdout, stderr } = spawnSync('sh', limited, { encoding: 'utf8', timeout: 50_000 })

  expect(stderr).toMatch(/ERR_STORAGE_IO.*EFBIG/s)
  expect(readdirSync(directory)).toEqual(['secrets.bin'])
  expect(await roundIn(directory)).toBe(Number(stdout.trim().split('\n').at(-1)))
})

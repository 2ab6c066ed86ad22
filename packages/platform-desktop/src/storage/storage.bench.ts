/*
 * Measures the secrets store against bare rewrites of a file with equally many entries. It fills a
 * temporary directory with the sessions first, then runs the same reads and writes twice: in turn,
 * beside one bare rewrite for each write, and together, beside a single one.
 */
import { randomBytes } from 'node:crypto'
import { closeSync, fsyncSync, openSync, renameSync, writeFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BenchRow, compare } from '../../../../tools/bench/compare.ts'
import { createDesktopSecureStorage } from './index.ts'
import { testEncryption } from './testing/encryption.ts'

const SESSIONS = 400

function flushed(path: string, flags: string, bytes?: Uint8Array): void {
  const file = openSync(path, flags)
  if (bytes) writeFileSync(file, bytes)
  fsyncSync(file)
  closeSync(file)
}

/** What sending one text to four devices asks of the secrets, in a profile of many sessions. */
export default async function bench(): Promise<BenchRow[]> {
  const directory = await mkdtemp(join(tmpdir(), 'quorl-bench-'))
  const backend = testEncryption()
  const secrets = createDesktopSecureStorage({ directory, backend, platform: 'linux' })
  const value = randomBytes(500).toString('hex')
  const keys = Array.from({ length: SESSIONS }, (_, number) => `ratchet.session.v1.${number}`)
  // Asked for together, so that they can share a write instead of rewriting the file 400 times.
  await Promise.all(keys.map((key) => secrets.set(key, value)))
  const [read, written] = [keys.slice(0, 14), keys.slice(0, 6)]
  const entries = keys.map((key) => [key, value])
  // The counter changes the value but not its length of 1000 characters: 7 gives "7" and the first
  // 999 of `value`.
  let writes = 0
  /** Never what is there: that would not be written again. */
  const write = (key: string) => secrets.set(key, `${writes++}`.padEnd(value.length, value))

  // The steps that a lasting replacement takes in the store too: encrypt, write and flush a
  // temporary file, rename it, flush the directory.
  function rewrite(): void {
    const temporary = join(directory, 'bare.tmp')
    flushed(temporary, 'w', backend.encryptString(JSON.stringify({ version: 1, entries })))
    renameSync(temporary, join(directory, 'bare'))
    flushed(directory, 'r')
  }

  const rows = [
    await compare({
      measured: 'secrets: 14 reads and 6 writes in turn, beside 6 bare rewrites',
      noticed: 'typing and sending',
      target: 1.5,
      async run() {
        for (const key of read) await secrets.get(key)
        for (const key of written) await write(key)
      },
      floor: () => written.forEach(rewrite),
    }),
    await compare({
      measured: 'secrets: 14 reads and 6 writes together, beside one bare rewrite',
      noticed: 'typing and sending',
      target: 1.5,
      async run() {
        await Promise.all(read.map(secrets.get))
        await Promise.all(written.map(write))
      },
      floor: rewrite,
    }),
  ]
  await rm(directory, { recursive: true })
  return rows
}

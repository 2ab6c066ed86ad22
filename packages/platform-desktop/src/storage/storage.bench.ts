import { randomBytes } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BenchRow, compare } from '../../../../tools/bench/compare.ts'
import { createDesktopPreferences } from './index.ts'
import { replaceFile } from './safe-file.ts'

/** What sending one text to four devices asks of the store, in a profile of 400 sessions. */
export default async function bench(): Promise<BenchRow[]> {
  const directory = await mkdtemp(join(tmpdir(), 'quorl-bench-'))
  const store = createDesktopPreferences(directory)
  const value = randomBytes(500).toString('hex')
  const keys = Array.from({ length: 400 }, (_, number) => `ratchet.session.v1.${number}`)
  await Promise.all(keys.map((key) => store.setString(key, value)))
  const entries = keys.map((key) => [key, value])

  const row = await compare({
    measured: 'secrets: 14 reads and 6 writes of one sent text',
    noticed: 'a sent text leaves at once',
    target: 1.5,
    async run() {
      await Promise.all(keys.slice(0, 14).map(store.getString))
      await Promise.all(keys.slice(0, 6).map((key) => store.setString(key, value)))
    },
    floor: () => replaceFile(join(directory, 'bare'), Buffer.from(JSON.stringify(entries))),
  })
  await rm(directory, { recursive: true })
  return [row]
}

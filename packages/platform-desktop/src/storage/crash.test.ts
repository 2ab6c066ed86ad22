import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createDesktopSecureStorage } from './index.ts'
import { testEncryption } from './testing/encryption.ts'

const KILLS = Number(process.env.QUORL_KILLS ?? 12)

/** Kills the writer some time after its first write, and answers the last number it confirmed. */
async function writeUntilKilled(directory: string, first: number): Promise<number> {
  const writer = join(import.meta.dirname, 'testing', 'writer.ts')
  const child = spawn(process.execPath, [writer, directory, String(first)], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let printed = ''
  child.stdout.setEncoding('utf8').on('data', (text) => {
    if (!printed) setTimeout(() => child.kill('SIGKILL'), Math.random() * 30)
    printed += text
  })
  await once(child, 'close')
  return Number(printed.trim().split('\n').at(-1))
}

it('holds every confirmed secret, whenever the writer was killed', {
  timeout: 600_000,
}, async () => {
  const directory = await mkdtemp(join(tmpdir(), 'quorl-kill-'))
  onTestFinished(() => rm(directory, { recursive: true }))

  let round = 0
  for (let kill = 0; kill < KILLS; kill++) {
    const confirmed = await writeUntilKilled(directory, round)
    const store = createDesktopSecureStorage({
      directory,
      backend: testEncryption(),
      platform: 'linux',
    })
    round = Number(await store.get('round'))
    expect([confirmed, confirmed + 1]).toContain(round)
    expect(await store.get('filler')).toHaveLength((round % 7) * 20_000)
    await store.close()
    round++
  }
})

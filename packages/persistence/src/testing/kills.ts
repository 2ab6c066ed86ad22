import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect } from 'vitest'

/** How often a test kills its writer. The long form is `QUORL_KILLS=300 npm test -- crash`. */
export const KILLS = Number(process.env.QUORL_KILLS ?? 10)

export const KILLS_TIMEOUT_MS = 60_000 + KILLS * 5000

/** Kills the script at a random moment within this time of its first line, and answers its lines. */
export async function runUntilKilled(script: string[], withinMs: number): Promise<string[]> {
  const child = spawn(process.execPath, script, { stdio: ['ignore', 'pipe', 'inherit'] })
  let printed = ''
  child.stdout.setEncoding('utf8').on('data', (text) => {
    if (!printed) setTimeout(() => child.kill('SIGKILL'), Math.random() * withinMs)
    printed += text
  })
  const [, signal] = await once(child, 'close')
  expect(signal).toBe('SIGKILL') // and not of its own failure
  return printed.split('\n').slice(0, -1)
}

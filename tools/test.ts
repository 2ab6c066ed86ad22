// Builds the program and runs all tests; words behind the command choose among the files, which need
// no program but those that they build.
// With `--times=20` the chosen files run that often, side by side, so that each run is under load.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, mkdtempSync, rmSync } from 'node:fs'
import { availableParallelism, tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { buildProgram } from './build/program.ts'

const TIMES = /^--times=(\d+)$/
const words = process.argv.slice(2).filter((word) => !TIMES.test(word))
const times = Number(process.argv.flatMap((word) => TIMES.exec(word)?.[1] ?? []).at(-1) ?? 1)

if (words.length === 0) await buildProgram('out')

let left = times
const runners = new Set<ReturnType<typeof spawn>>()
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => {
    left = 0
    for (const runner of runners) runner.kill(signal)
  })
}

/** Answers with what it has written, unless that went to the console. */
async function run(stdio: 'inherit' | 'pipe'): Promise<{ code: number; output: string }> {
  // The runner ends its workers before they can clean up, so what they leave has one place.
  const scratch = mkdtempSync(join(tmpdir(), 'quorl-'))
  chmodSync(scratch, 0o1777) // like the system's own: root runs the program as another user
  const runner = spawn('vitest', ['run', ...words], {
    stdio: ['ignore', stdio, stdio],
    env: { ...process.env, TMPDIR: scratch },
  })
  runners.add(runner)
  const written = Promise.all(
    [runner.stdout, runner.stderr].map((output) => (output ? text(output) : '')),
  )
  const [code] = await once(runner, 'exit')
  runners.delete(runner)
  rmSync(scratch, { recursive: true, force: true, maxRetries: 5 })
  return { code: code ?? 1, output: (await written).join('') }
}

async function repeat(): Promise<boolean> {
  let failed = 0

  async function runOnAndOn(): Promise<void> {
    while (left-- > 0) {
      const { code, output } = await run('pipe')
      if (code === 0) continue
      failed++
      console.log(output)
    }
  }

  await Promise.all(Array.from({ length: availableParallelism() }, runOnAndOn))
  console.log(`${times - failed} of ${times} runs passed`)
  return failed === 0
}

const isClean = times > 1 ? await repeat() : (await run('inherit')).code === 0
process.exitCode = isClean ? 0 : 1

// Prints one table over every *.bench.ts of the project; words behind the command choose among them.
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, globSync, mkdirSync, openSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { BenchRow } from './bench/compare.ts'
import { tableOf } from './bench/table.ts'

/** What the measured code writes to its console. */
const LOGS = '.dev/bench'

/** Only a benchmark that hangs should end by it. */
const TIMEOUT_MS = 15 * 60_000

const logOf = (file: string): string => join(LOGS, `${file.replaceAll('/', '-')}.log`)

/** Each file has a process group of its own, so that nothing it leaves behind slows the next. */
async function measure(file: string): Promise<BenchRow[] | undefined> {
  const log = openSync(logOf(file), 'w')
  const child = fork(join(import.meta.dirname, 'bench/measure.ts'), [file], {
    stdio: ['ignore', log, log, 'ipc'],
    serialization: 'advanced',
    detached: true,
    timeout: TIMEOUT_MS,
    killSignal: 'SIGKILL',
  })
  closeSync(log)

  function endGroup(): void {
    try {
      if (child.pid) process.kill(-child.pid, 'SIGTERM')
    } catch {
      // Nothing is left of it.
    }
  }

  let rows: BenchRow[] | undefined
  child.on('message', (sent: BenchRow[]) => {
    rows = sent
  })
  process.on('exit', endGroup)
  const [code] = await once(child, 'close')
  process.off('exit', endGroup)
  endGroup()
  return code === 0 ? rows : undefined
}

const wanted = process.argv.slice(2)
const files = globSync('**/*.bench.ts', {
  exclude: (name) => ['node_modules', 'out'].includes(basename(name)),
}).filter((file) => wanted.every((word) => file.includes(word)))
if (files.length === 0) {
  console.error(`No benchmark has a path with "${wanted.join('" and "')}" in it.`)
  process.exit(1)
}

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit(1))
mkdirSync(LOGS, { recursive: true })
const progress = (text: string) => process.stderr.isTTY && process.stderr.write(`\r\x1b[K${text}`)
const table: BenchRow[] = []
const failed: string[] = []
for (const [index, file] of files.sort().entries()) {
  progress(`${index + 1} of ${files.length}: ${basename(file)}`)
  const rows = await measure(file)
  if (rows) table.push(...rows)
  else failed.push(file)
}
progress('')

console.log(tableOf(table))
for (const file of failed) console.error(`${file} has failed: see ${logOf(file)}`)
process.exitCode = failed.length > 0 ? 1 : 0

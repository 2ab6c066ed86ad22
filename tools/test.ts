// Builds the program and runs all tests; words behind the command choose among the files.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import './build.ts'

// The runner ends its workers before they can clean up, so what they leave has one place.
const scratch = mkdtempSync(join(tmpdir(), 'quorl-'))
chmodSync(scratch, 0o1777) // like the system's own: root runs the program as another user

const runner = spawn('vitest', ['run', ...process.argv.slice(2)], {
  stdio: 'inherit',
  env: { ...process.env, TMPDIR: scratch },
})
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => runner.kill(signal))
}
const [code] = await once(runner, 'exit')
rmSync(scratch, { recursive: true, force: true, maxRetries: 5 })
process.exitCode = code ?? 1

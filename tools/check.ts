// Types, lint and format, layer rules, the texts of every language. All run, so that one call names
// everything to mend.
import { spawn } from 'node:child_process'

const CHECKS = [
  ['tsc', '-p', '.'],
  ['biome', 'check', '--error-on-warnings', '.'],
  ['vitest', 'run', '--project=node', '--reporter=dot', 'test/layers.test.ts', 'languages.test.ts'],
] as const

const codes = await Promise.all(
  CHECKS.map(
    ([command, ...args]) =>
      new Promise((done) => spawn(command, args, { stdio: 'inherit' }).on('exit', done)),
  ),
)
process.exitCode = codes.every((code) => code === 0) ? 0 : 1

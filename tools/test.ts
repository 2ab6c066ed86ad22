// Builds the program and runs all tests; words behind the command choose among the files.
import { spawn } from 'node:child_process'
import './build.ts'

spawn('vitest', ['run', ...process.argv.slice(2)], { stdio: 'inherit' }).on('exit', (code) => {
  process.exitCode = code ?? 1
})

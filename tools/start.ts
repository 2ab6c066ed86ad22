// Builds the program and runs it for a person.
import { once } from 'node:events'
import { openLauncher } from './desktop/launch.ts'
import './build.ts'

const launcher = await openLauncher()
const program = launcher.launch('out', { args: process.argv.slice(2), stdio: 'inherit' })
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => program.kill(signal))
const [code] = await once(program, 'exit')
launcher.close()
process.exitCode = code ?? 1

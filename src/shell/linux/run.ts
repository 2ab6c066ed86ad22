import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { buffer } from 'node:stream/consumers'
import { ShellError } from '../errors.ts'

export interface Outcome {
  readonly code: number
  readonly output: Buffer
}

/** Runs one of the desktop's programs to its end. */
export async function run(command: string, args: readonly string[]): Promise<Outcome> {
  const child = spawn(command, args, { stdio: ['ignore', 'pipe', 'ignore'] })
  const output = buffer(child.stdout)
  try {
    const [code] = await once(child, 'close')
    return { code, output: await output }
  } catch {
    throw new ShellError('ERR_SHELL_PROGRAM', `${command} can't be started`)
  }
}

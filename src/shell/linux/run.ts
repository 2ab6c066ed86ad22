import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { buffer } from 'node:stream/consumers'
import { ShellError } from '../errors.ts'

export interface Outcome {
  /** Nothing for a program that was stopped. */
  readonly code: number | null
  readonly output: Buffer
}

export interface Limits {
  /** Of the output. */
  readonly maxBytes?: number
  readonly timeoutMs?: number
  /** Hears of its process. */
  onStart?(pid: number): void
}

/** Runs one of the desktop's programs to its end, or stops it at a limit. */
export async function run(
  command: string,
  args: readonly string[],
  { maxBytes = Number.POSITIVE_INFINITY, timeoutMs, onStart }: Limits = {},
): Promise<Outcome> {
  const child = spawn(command, args, { stdio: ['ignore', 'pipe', 'ignore'], timeout: timeoutMs })
  if (child.pid !== undefined) onStart?.(child.pid)

  let isTooLong = false
  async function* limited(): AsyncGenerator<Buffer> {
    let size = 0
    for await (const chunk of child.stdout) {
      size += chunk.length
      isTooLong = size > maxBytes
      if (isTooLong) return void child.kill()
      yield chunk
    }
  }

  const output = buffer(limited())
  try {
    const [code] = await once(child, 'close')
    const kept = await output
    // One whose last words were too many may have ended before it was stopped.
    return { code: isTooLong ? null : code, output: kept }
  } catch {
    throw new ShellError('ERR_SHELL_PROGRAM', `${command} can't be started`)
  }
}

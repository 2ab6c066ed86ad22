import { once } from 'node:events'
import { text } from 'node:stream/consumers'
import type { Launcher } from './launch.ts'

const NOT_FOUND = 127

/** What a command of the desktop prints. One that isn't installed fails, and prints no ''. */
export async function outputOf({ run }: Pick<Launcher, 'run'>, command: string): Promise<string> {
  const child = run('sh', { args: ['-c', command] })
  const [output, [code]] = await Promise.all([
    child.stdout ? text(child.stdout) : '',
    once(child, 'exit'),
  ])
  if (code === NOT_FOUND) throw new Error(`A program is missing for: ${command}`)
  return output.trim()
}

import { once } from 'node:events'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { bundleProgram } from '../../tools/build/bundle.ts'
import type { createDesktop } from './desktop.ts'

type Desktop = Awaited<ReturnType<typeof createDesktop>>

/** Only the desktop's own user gets the key from its keyring. */
async function runTool(desktop: Desktop, command: string, ...args: string[]): Promise<string> {
  const folder = join(desktop.home, 'profile-tool')
  await bundleProgram(join(import.meta.dirname, 'profile-tool.ts'), folder)
  const child = desktop.launch(folder, { args: [command, desktop.profile, ...args] })
  const [output, errors, [code]] = await Promise.all([
    child.stdout ? text(child.stdout) : '',
    child.stderr ? text(child.stderr) : '',
    once(child, 'exit'),
  ])
  if (code !== 0) throw new Error(errors)
  return output
}

/** All that the profile's secret store holds, decrypted. */
export const readSecrets = (desktop: Desktop): Promise<string> => runTool(desktop, 'secrets')

/** Gives an account that was signed in here 200 conversations and 200,000 messages. */
export async function fillAccount(desktop: Desktop, did: string): Promise<void> {
  await runTool(desktop, 'fill', did)
}

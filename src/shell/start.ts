import type { Shell, ShellOptions } from './api.ts'

/**
 * Takes the profile's single-instance lock and starts the page's engine. Nothing when another
 * instance holds the lock: that one has received this process's command line.
 */
export async function startShell(options: ShellOptions): Promise<Shell | undefined> {
  throw new Error(`No desktop for ${options.name} yet.`)
}

import { readFileSync } from 'node:fs'
import type { EngineSession } from '../engine/index.ts'

/** How many filters the system calls of a process pass. None for one that has ended. */
function filtersOf(pid: number): number {
  try {
    const status = readFileSync(`/proc/${pid}/status`, 'utf8')
    // Older kernels tell only whether there is any.
    const [, count = /^Seccomp:\s*2$/m.test(status)] =
      /^Seccomp_filters:\s*(\d+)$/m.exec(status) ?? []
    return Number(count)
  } catch {
    return 0
  }
}

/**
 * Asks the system about the processes that run pages, not the engine about its intentions: the
 * sandbox adds a filter to those that a container puts on everybody. It is on for all pages or for
 * none, but a process that is still starting has no filter yet: ask once a page has answered.
 */
export async function isSandboxed(browser: EngineSession): Promise<boolean> {
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
  const own = filtersOf(process.pid)
  return processInfo.some(({ type, id }) => type === 'renderer' && filtersOf(id) > own)
}

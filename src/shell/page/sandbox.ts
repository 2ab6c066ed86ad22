import { readFileSync } from 'node:fs'
import type { EngineSession } from '../engine/index.ts'

/** In `/proc/PID/status`: system calls pass a filter, which the engine's sandbox installs. */
const FILTERED = /^Seccomp:\s*2$/m

/** Asks the system about the processes that run pages, not the engine about its intentions. */
export async function isSandboxed(browser: EngineSession): Promise<boolean> {
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
  const pages = processInfo.filter(({ type }) => type === 'renderer')
  return (
    pages.length > 0 &&
    pages.every(({ id }) => FILTERED.test(readFileSync(`/proc/${id}/status`, 'utf8')))
  )
}

import type { LogPort } from '@quorl/app-core/lib'
import type { DesktopAppLog } from './app-log.ts'

type InstalledLog = Pick<DesktopAppLog, 'clear' | 'trace'>

let installed: InstalledLog | undefined

/** Makes it the program's own. Without one, traces go nowhere. */
export function installDesktopLog(log?: InstalledLog): void {
  installed = log
}

export const desktopTrace: DesktopAppLog['trace'] = (ev, fields) => installed?.trace(ev, fields)

/** For an account that is removed: its lines name whom it wrote with, and stand among all others. */
export const clearDesktopLog = async (): Promise<void> => installed?.clear()

/** What the cores trace. The log masks what fields may hold, the console does not. */
export const desktopCoreLog: LogPort = {
  trace(event, fields) {
    desktopTrace(event, fields)
    console.info('[desktop-core]', event)
  },
}

/** What may be logged of any failure: its code, wherever it carries one. */
export function desktopErrorCode(error: unknown, fallback: string): string {
  if (!(error instanceof Error)) return fallback
  const source = 'code' in error ? error.code : error.message
  return (typeof source === 'string' && /\bERR_[A-Z0-9_]+\b/.exec(source)?.[0]) || fallback
}

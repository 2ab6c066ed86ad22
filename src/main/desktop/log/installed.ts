import type { LogPort } from '@quorl/app-core/lib'
import type { DesktopAppLog } from './app-log.ts'

let installed: Pick<DesktopAppLog, 'trace'> | undefined

/** Makes it the program's own. Without one, traces go nowhere. */
export function installDesktopLog(log?: Pick<DesktopAppLog, 'trace'>): void {
  installed = log
}

export const desktopTrace: DesktopAppLog['trace'] = (ev, fields) => installed?.trace(ev, fields)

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

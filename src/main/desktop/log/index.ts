/** The program's own record of what happened, without secrets and without messages. */
export { DesktopAppLog, type LogInfo, type LogProfile } from './app-log.ts'
export {
  clearDesktopLog,
  desktopCoreLog,
  desktopErrorCode,
  desktopTrace,
  installDesktopLog,
} from './installed.ts'
export { type PlayerRecord, parsePlayerLog } from './player-log.ts'
export { isAccessDenied, isDiskFull, tellCause } from './tell-cause.ts'
export { callsOf, tellHidden, tellUnexpected } from './unexpected.ts'

import type { ErrorCode } from '../../../bridge/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { publicCode } from '../../ipc/index.ts'

/** The page hears of every failure that the program has a word for. */
export const accountsCode = (error: unknown): ErrorCode =>
  publicCode(error, (code) => /^ERR_[A-Z_]{1,64}$/.test(code), 'ERR_ACCOUNT_ACTION_FAILED')

export function refuse(code: ErrorCode): never {
  throw new DesktopSessionError(code)
}

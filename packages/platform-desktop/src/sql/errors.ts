import type { ErrorCode } from '@quorl/app-core/lib'
import { CodeError } from '../lib/index.ts'

export class DesktopDatabaseError extends CodeError {
  override readonly name = 'DesktopDatabaseError'
}

/** What the log may say of a failure: an engine's message can hold parts of a statement. */
export const loggedCode = (error: unknown, fallback: ErrorCode): ErrorCode =>
  error instanceof DesktopDatabaseError ? error.code : fallback

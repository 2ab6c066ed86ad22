import type { ErrorCode } from '@quorl/app-core/lib'
import { CodeError } from '../lib/index.ts'

export class DesktopDatabaseError extends CodeError {
  override readonly name = 'DesktopDatabaseError'
}

/**
 * Whether the file does not hold what was written to it under this key. The engine also says so of a
 * disk that fails to read: see `readThrough`. What else can go wrong has other codes.
 */
export function isDamaged(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  const { code, cause } = error as { code?: unknown; cause?: unknown }
  return code === 'SQLITE_CORRUPT' || code === 'SQLITE_NOTADB' || isDamaged(cause)
}

/** What the log may say of a failure: an engine's message can hold parts of a statement. */
export const loggedCode = (error: unknown, fallback: ErrorCode): ErrorCode =>
  error instanceof DesktopDatabaseError ? error.code : fallback

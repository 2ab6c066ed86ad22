import type { ErrorCode } from '@quorl/app-core/lib'

export class DesktopDatabaseError extends Error {
  override readonly name = 'DesktopDatabaseError'
  readonly code: ErrorCode

  constructor(code: ErrorCode) {
    super(code)
    this.code = code
  }
}

/** What the log may say of a failure: an engine's message can hold parts of a statement. */
export const loggedCode = (error: unknown, fallback: ErrorCode): ErrorCode =>
  error instanceof DesktopDatabaseError ? error.code : fallback

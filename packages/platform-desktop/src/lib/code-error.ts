import type { ErrorCode } from '@quorl/app-core/lib'

/** Says no more than its code, so that it may be logged and shown anywhere. */
export class CodeError extends Error {
  readonly code: ErrorCode

  constructor(code: ErrorCode, options?: ErrorOptions) {
    super(code, options)
    this.code = code
  }
}

export type ErrorCode = `ERR_${string}`

/** Only the code crosses between page and main process, so the message is the code. */
export class DesktopBridgeError extends Error {
  override readonly name = 'DesktopBridgeError'
  readonly code: ErrorCode

  constructor(code: ErrorCode) {
    super(code)
    this.code = code
  }
}

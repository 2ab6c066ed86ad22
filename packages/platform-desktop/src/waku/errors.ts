/** The code may come from a relay: whoever decides by it knows only some of them. */
export class DesktopTransportError extends Error {
  override readonly name = 'DesktopTransportError'
  readonly code: string
  readonly operation: string

  constructor(code: string, operation: string, options?: ErrorOptions) {
    super(`${code}: ${operation}`, options)
    this.code = code
    this.operation = operation
  }
}

/** Callers decide by `code`. */
export class ShellError extends Error {
  override readonly name = 'ShellError'
  readonly code: `ERR_SHELL_${string}`

  constructor(code: `ERR_SHELL_${string}`, detail: string) {
    super(`[${code}] ${detail}`)
    this.code = code
  }
}

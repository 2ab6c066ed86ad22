type ShellErrorCode = `ERR_SHELL_${string}` | 'ERR_DESKTOP_PLATFORM'

/** Callers decide by `code`. */
export class ShellError extends Error {
  override readonly name = 'ShellError'
  readonly code: ShellErrorCode

  constructor(code: ShellErrorCode, detail: string) {
    super(`[${code}] ${detail}`)
    this.code = code
  }
}

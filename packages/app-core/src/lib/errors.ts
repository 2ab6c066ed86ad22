export type ErrorCode = `ERR_${string}`

/** Callers decide by `code`. The detail is logged, so it holds no message text, key or URL. */
export class AppCoreError extends Error {
  override readonly name = 'AppCoreError'
  readonly code: ErrorCode
  readonly causes: readonly unknown[]

  constructor(code: ErrorCode, detail: string, causes: readonly unknown[] = []) {
    super(`[${code}] ${detail}`)
    this.code = code
    this.causes = causes
  }
}

/** Holds for the errors of every layer, each of which has a class of its own. */
export const hasCode = (error: unknown, ...codes: ErrorCode[]): boolean =>
  error instanceof Error && 'code' in error && codes.some((code) => code === error.code)

/** For the log, whatever was thrown. */
export const messageOf = (error: unknown): string =>
  error instanceof Error ? error.message : String(error)

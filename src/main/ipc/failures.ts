import type { BridgeResult, ErrorCode, Failure } from '../../bridge/index.ts'

export const DONE: BridgeResult = { ok: true, value: undefined }

export const failure = (code: ErrorCode): Failure => ({ ok: false, error: { code } })

/** Codes of the system have digits or another beginning, and say nothing to the page. */
export const isOwnCode = (code: ErrorCode): boolean => /^ERR_[A-Z_]+$/.test(code)

/** The code under which the page hears of a failure: its own if that is public. */
export function publicCode(
  error: unknown,
  isPublic: (code: ErrorCode) => boolean,
  other: ErrorCode,
): ErrorCode {
  const code = error instanceof Error && 'code' in error ? (error.code as ErrorCode) : other
  return isPublic(code) ? code : other
}

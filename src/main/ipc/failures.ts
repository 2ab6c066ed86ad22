import type { BridgeResult, ErrorCode, Failure } from '../../bridge/index.ts'
import { tellHidden, tellUnexpected } from '../desktop/log/index.ts'

export const DONE: BridgeResult = { ok: true, value: undefined }

export const failure = (code: ErrorCode): Failure => ({ ok: false, error: { code } })

/** Codes of the system have digits or another beginning, and say nothing to the page. */
export const isOwnCode = (code: ErrorCode): boolean => /^ERR_[A-Z_]+$/.test(code)

/** Not for Node's codes that look the same: they come with a mistake of the program. */
const hasOwnCode = (error: unknown): boolean =>
  error instanceof Error &&
  'code' in error &&
  isOwnCode(error.code as ErrorCode) &&
  !(error instanceof TypeError || error instanceof RangeError)

/**
 * The code under which the page hears of a failure: its own if that is public. What the page does not
 * hear leaves a trace in the log.
 */
export function publicCode(
  error: unknown,
  isPublic: (code: ErrorCode) => boolean,
  other: ErrorCode,
): ErrorCode {
  const code = error instanceof Error && 'code' in error ? (error.code as ErrorCode) : other
  const told = isPublic(code) ? code : other
  if (!hasOwnCode(error)) tellUnexpected(error)
  else if (code !== told) tellHidden(error, code)
  return told
}

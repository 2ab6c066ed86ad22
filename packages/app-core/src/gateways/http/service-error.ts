/** Why a service did not do what it was asked for. Callers decide by `code`, as for every error. */
export class ServiceError extends Error {
  override readonly name = 'ServiceError'
  readonly code: string
  /** Absent when no answer came. */
  readonly status: number | undefined
  readonly traceId: string | undefined
  /** Whom a refusal concerns, told by who asked. Without it, it never concerns the own account. */
  subjectDid?: string

  constructor(code: string, message = code, status?: number, traceId?: string) {
    super(message)
    this.code = code
    this.status = status
    this.traceId = traceId
  }
}

/** For a success that is no JSON. The service wrote none of it: a hotel's network did, or the like. */
export const strangeAnswer = (status: number): ServiceError =>
  new ServiceError('ERR_SERVER', 'the answer is no JSON', status)

/** What a refusal means whose body names no code. */
export function codeOfStatus(status: number): string {
  if (status === 429) return 'ERR_RATE_LIMITED'
  return status >= 500 ? 'ERR_SERVER' : 'ERR_BAD_REQUEST'
}

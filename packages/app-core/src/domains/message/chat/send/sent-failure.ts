import { messageOf } from '../../../../lib/index.ts'

/**
 * The message had its number when this happened, and may even have arrived: sent again under the
 * same number, it is seen once. Each failure has an object of its own, because one lost connection
 * can fail many messages with the same error.
 */
export class SentFailure extends Error {
  override readonly name = 'SentFailure'
  readonly sentSeq: number
  readonly code?: unknown

  constructor(cause: unknown, sentSeq: number) {
    super(messageOf(cause), { cause })
    this.sentSeq = sentSeq
    if (cause instanceof Error && 'code' in cause) this.code = cause.code
  }
}

import type { ErrorCode } from '../../../../lib/index.ts'

/** The texts are what logs and forms know these failures by. */
export const inviteFailure = (what: string, code?: ErrorCode): Error =>
  Object.assign(new Error(`group-invite: ${what}`), code && { code })

export function checkNotCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw inviteFailure('request cancelled')
}

import { messageOf } from '../../lib/index.ts'

/** The first code that the message contains decides: some codes contain others. */
const KINDS = [
  ['ERR_CONN_RATE_LIMITED', 'conn-rate-limited'],
  ['ERR_RATE_LIMITED', 'rate-limited'],
  ['ERR_CALL_NOT_ALLOWED', 'call-not-allowed'],
  ['ERR_RLN_REJECTED', 'rln-rejected'],
  ['ERR_BAD_REQUEST', 'bad-request'],
] as const

export type LightPushFailureKind = (typeof KINDS)[number][1] | 'unknown'

export function classifyLightPushFailure(failure: unknown): LightPushFailureKind {
  const message = messageOf(failure)
  return KINDS.find(([code]) => message.includes(code))?.[1] ?? 'unknown'
}

/** Another relay would refuse the message as well. */
export const isPermanentLightPushFailure = (kind: LightPushFailureKind): boolean =>
  kind === 'call-not-allowed'

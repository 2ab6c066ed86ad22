import { hasCode } from '@quorl/app-core/lib'
import type { ErrorCode, LoadState } from '../../../../bridge/index.ts'
import { publicCode } from '../../../ipc/index.ts'

export const LOAD_FAILED = 'ERR_GROUP_MEMBERS_LOAD'

/** The account, or its place in the group, is not what the form was opened for. */
const REVOKED: readonly ErrorCode[] = [
  'ERR_STALE_SESSION',
  'ERR_DESKTOP_STOPPED',
  'ERR_GROUP_NOT_FOUND',
  'ERR_NOT_MEMBER',
]

const PUBLIC: readonly ErrorCode[] = [
  ...REVOKED,
  'ERR_ARGUMENT',
  'ERR_BUSY',
  'ERR_FORBIDDEN',
  'ERR_INVALID_STATE',
  'ERR_CURSOR_INVALID',
  'ERR_GROUP_ROSTER',
  'ERR_GROUP_FULL',
  'ERR_GROUP_MEMBER_LIMIT',
  'ERR_CAPABILITY_UNAVAILABLE',
]

export const isRevoked = (code: ErrorCode): boolean => REVOKED.includes(code)

/** Stores have names of their own for two of them. */
export function codeOf(error: unknown, other: ErrorCode = 'ERR_GROUP_MEMBERS_UPDATE'): ErrorCode {
  if (hasCode(error, 'ERR_NOT_OWNER')) return 'ERR_FORBIDDEN'
  if (hasCode(error, 'ERR_GROUP_DISSOLVED')) return 'ERR_NOT_MEMBER'
  return publicCode(error, (code) => PUBLIC.includes(code), other)
}

/** Keeps what is known. */
export function failedState<T>(before: LoadState<T>, code: ErrorCode): LoadState<T> {
  const previous = before.status === 'ready' ? before.value : before.previous
  return { status: 'failed', error: { code }, ...(previous !== undefined && { previous }) }
}

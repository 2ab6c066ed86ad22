import { asRecord } from './json.ts'

/** Whether a store refused a record because another device of the account has written since. */
export function isStaleVersion(error: unknown): boolean {
  const { status, code } = asRecord(error)
  return status === 412 || code === 'ERR_STALE_VERSION' || code === 'FAILED_PRECONDITION'
}

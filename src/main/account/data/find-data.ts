/*
 * Finds the data of the signed-in account or throws, so callers need not handle its absence.
 */
import type { AppCore } from '@quorl/app-core/api'
import type { DesktopSession } from '../../../bridge/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { AccountData } from './account-data.ts'

/** Gives what belongs to a core. */
export type FindData = (core: AppCore) => AccountData | undefined

export function requireData(
  findData: FindData,
  core: AppCore,
  { account }: DesktopSession,
): AccountData {
  // Checked before the lookup: without an account the error is `ERR_UNAUTHENTICATED`, even if the
  // core has data.
  if (account === null) throw new DesktopSessionError('ERR_UNAUTHENTICATED')
  const data = findData(core)
  if (data) return data
  throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
}

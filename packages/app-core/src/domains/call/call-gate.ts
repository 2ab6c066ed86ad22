import type { PrivacyScope } from '../../gateways/index.ts'

export interface CallGateInput {
  /** The account's own calls, from another device. */
  readonly isSelf: boolean
  readonly blocked: boolean
  readonly isContact: boolean
  readonly callerDid: string
  /** Who may call the account, as it has set it. */
  readonly scope: PrivacyScope
  readonly allowlist: readonly string[]
}

export function callGateVerdict(input: CallGateInput): 'allowed' | 'denied' {
  const { isSelf, blocked, isContact, callerDid, scope, allowlist } = input
  const isInScope =
    scope === 'anyone' ||
    (scope === 'contacts' && isContact) ||
    (scope === 'allowlist' && allowlist.includes(callerDid))
  return isSelf || (!blocked && isInScope) ? 'allowed' : 'denied'
}

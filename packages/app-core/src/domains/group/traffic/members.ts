import type { GroupRole, MemberStatus } from '../../../gateways/index.ts'
import { normalizeDid } from '../../../lib/index.ts'
import type { PrivacyGroupIdentity } from '../membership.ts'

/** How a normal group speaks of its members: by their accounts. */
export const makeRealNameStrategy = (selfDid: string) => ({
  kind: 'normal' as const,
  doReceipts: true,
  selfMemberRef: () => normalizeDid(selfDid),
  memberRefOf: normalizeDid,
  showSystemMessage: () => true,
})

type MemberCheck = (
  signPub: Uint8Array,
) => Promise<{ readonly exists: boolean; readonly status: MemberStatus }>

/** Whether the account was still a member when the group ended. Nothing where nobody can tell. */
export async function wasPrivacyMemberAtDissolution(
  role: GroupRole,
  identity: () => Promise<PrivacyGroupIdentity | undefined>,
  check: MemberCheck,
): Promise<boolean | undefined> {
  if (role === 'owner') return true // the roster does not have to list it
  const gk = await identity()
  if (!gk) return
  const { exists, status } = await check(gk.sign.publicKey)
  return exists && status === 'active'
}

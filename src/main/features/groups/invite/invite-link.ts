import { effectiveInviteExpiry, type GroupInviteInfo } from '@quorl/app-core/domains/group/services'
import type { InviteExpiryState } from '@quorl/app-core/gateways'
import { groupInviteQrValue } from '@quorl/app-core/lib'
import {
  GROUP_INVITE_MAX_DAYS,
  type GroupInfoProfile,
  type InviteExpiryChoice,
  type InviteExpiryView,
  type InviteLinkView,
} from '../../../../bridge/groups/index.ts'

export const DAY_MS = 86_400_000

const hasEnded = (expiry: number | undefined, now: number): boolean =>
  expiry !== undefined && expiry !== 0 && expiry <= now

/** Privacy groups have none to tell. */
export function knownMembers({ kind, memberCount }: GroupInfoProfile): number {
  return kind === 'group' && memberCount.status === 'ready' ? memberCount.value : 0
}

function expiryView(expiresAt: number, now: number): InviteExpiryView {
  if (expiresAt === 0) return { kind: 'permanent' }
  const days = Math.round((expiresAt - now) / DAY_MS)
  return { kind: 'days', days: Math.min(Math.max(days, 1), GROUP_INVITE_MAX_DAYS), expiresAt }
}

/** How a link stands now, and what its code holds. */
export function inviteLinkView(
  { ver, link, invalid, expiry }: GroupInviteInfo,
  profile: GroupInfoProfile,
  now: number,
): InviteLinkView {
  const isPrivacy = profile.kind === 'privacy'
  if (isPrivacy && link === '' && ver > 0) return { status: 'not-on-this-device' }
  if (link === '' || invalid || hasEnded(expiry, now)) {
    return {
      status: 'expired',
      ...(expiry !== undefined && { expiry: expiryView(expiry, now) }),
    }
  }
  return {
    status: 'active',
    expiry: expiryView(expiry ?? 0, now),
    qrPayload: isPrivacy ? link : groupInviteQrValue(link, knownMembers(profile)),
  }
}

/** What was read, with the end that this account knows by now. */
export function withKnownExpiry(
  read: GroupInviteInfo,
  known: InviteExpiryState,
  kind: GroupInfoProfile['kind'],
  now: number,
): GroupInviteInfo {
  const expiry = effectiveInviteExpiry(known)
  if (expiry === read.expiry) return read
  const isMissing = kind === 'group' && !known.found
  return { ...read, expiry, invalid: isMissing || hasEnded(expiry, now) }
}

export const sameExpiry = (
  a: InviteExpiryChoice | InviteExpiryView,
  b: InviteExpiryChoice | InviteExpiryView,
): boolean => (a.kind === 'days' && b.kind === 'days' ? a.days === b.days : a.kind === b.kind)

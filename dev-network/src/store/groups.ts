import { hexAt, numberAt, recordAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { Refusal } from '../lib/refusal.ts'

/** Those who are gone keep their row: it confirms to them that they left. */
export interface Member {
  status: 'MEMBER_STATUS_ACTIVE' | 'MEMBER_STATUS_LEFT' | 'MEMBER_STATUS_REMOVED'
  /** The first epoch whose key the member may have. */
  joinedEpoch: number
  /** How the member came in, or its public key: what the kind of group adds. */
  more: Json
}

/** A normal group names people by DID, a privacy group by keys that it alone knows. */
export interface Group {
  readonly owner: string
  readonly memberCap: number
  /** Name, picture and sealed texts, which are always written together. */
  about: Json
  muteAllUntil: number
  dissolved: boolean
  epoch: number
  /** Rises with every change of a member's row. */
  revision: number
  readonly members: Map<string, Member>
  inviteVer: number
  invite: { found: boolean; expiry: number; revision: number }
  /** The owner's own signature that issued the current invite. */
  issuance?: Json
  readonly applications: Map<string, Json>
}

export const createGroup = (
  start: Pick<Group, 'owner' | 'memberCap' | 'about' | 'epoch' | 'inviteVer'>,
): Group => ({
  ...start,
  muteAllUntil: 0,
  dissolved: false,
  revision: 1,
  members: new Map(),
  invite: { found: false, expiry: 0, revision: 0 },
  applications: new Map(),
})

const conflict = (detail: string): Refusal => new Refusal(412, 'ERR_STALE_VERSION', detail)

export const isActive = (member: Member | undefined): member is Member =>
  member?.status === 'MEMBER_STATUS_ACTIVE'

export const activeMembers = ({ members }: Group): [string, Member][] =>
  [...members].filter(([, member]) => isActive(member))

/** Whoever comes in gets a key of a new epoch; whoever is in stays as is. */
export function enter(group: Group, id: string, more: Json): Member {
  const known = group.members.get(id)
  if (isActive(known)) return known
  if (activeMembers(group).length >= group.memberCap) {
    throw new Refusal(409, 'ERR_MEMBER_CAP_EXCEEDED')
  }
  const member: Member = { status: 'MEMBER_STATUS_ACTIVE', joinedEpoch: ++group.epoch, more }
  group.members.set(id, member)
  group.revision++
  return member
}

/**
 * Removing changes the key, leaving does not: nobody could hand the new key to the next one who
 * joins before the owner is there.
 */
export function part(group: Group, id: string, status: 'LEFT' | 'REMOVED'): void {
  const member = group.members.get(id)
  if (!isActive(member)) return
  member.status = `MEMBER_STATUS_${status}`
  group.revision++
  if (status === 'REMOVED') group.epoch++
}

/** Of several devices that want a new key at once, one gets it. */
export function rekey(group: Group, body: Json): void {
  const expected = numberAt(body, 'keyEpoch')
  if (expected !== group.epoch) {
    throw new Refusal(412, 'FAILED_PRECONDITION', `epoch ${group.epoch}, not ${expected}`)
  }
  group.epoch++
}

/** Whatever is left out is gone afterwards. */
export function writeAbout(group: Group, body: Json, ...fields: readonly string[]): void {
  const [version, stored] = [body, group.about].map((about) => numberAt(about, 'metaVersion'))
  if (version <= stored && stored > 0) throw conflict(`version ${version} after ${stored}`)
  group.about = Object.fromEntries(
    [...fields, 'name', 'avatarUrl', 'descriptionEnc', 'announcementEnc', 'metaVersion'].map(
      (field) => [field, body[field]],
    ),
  )
}

export const groupStatus = ({ dissolved }: Group): string =>
  dissolved ? 'GROUP_STATUS_DISSOLVED' : 'GROUP_STATUS_ACTIVE'

const expired = (expiry: number, now: number): boolean => expiry > 0 && expiry <= now

export const invites = ({ inviteVer, invite }: Group, ver: number, now: number): boolean =>
  ver > 0 && ver === inviteVer && !expired(invite.expiry, now)

/** The token that a request shows, which must be one for the group that it asks. */
export function inviteTokenIn(body: Json): Json {
  if (hexAt(body, 'inviteToken.groupId') !== hexAt(body, 'groupId')) {
    throw new Refusal(400, 'ERR_INVITE_INVALID', 'the invite is for another group')
  }
  return recordAt(body, 'inviteToken')
}

/** The token says by itself how long it holds, and the owner may have shortened that since. */
export function checkInvite(group: Group, token: Json, now: number): void {
  const valid =
    invites(group, numberAt(token, 'ver'), now) && !expired(numberAt(token, 'expiry'), now)
  if (!valid) throw new Refusal(400, 'ERR_INVITE_INVALID', 'the invite holds no longer')
}

export const inviteState = ({ inviteVer, invite }: Group): Json => ({
  ver: inviteVer,
  found: invite.found,
  expiry: String(invite.expiry),
  revision: String(invite.revision),
})

export function changeInviteExpiry(group: Group, body: Json): void {
  const { inviteVer, invite } = group
  const [ver, revision] = [numberAt(body, 'expectedVer'), numberAt(body, 'expectedRevision')]
  if (ver !== inviteVer || revision !== invite.revision) {
    throw conflict(`invite ${inviteVer}, revision ${invite.revision}`)
  }
  group.invite = { found: true, expiry: numberAt(body, 'expiry'), revision: revision + 1 }
}

export function issueInvite(
  group: Group,
  ver: number,
  invite: Partial<Group['invite']> = {},
): void {
  if (ver !== group.inviteVer + 1 && ver !== group.inviteVer) {
    throw conflict(`invite ${ver} after ${group.inviteVer}`)
  }
  group.inviteVer = ver
  group.invite = { found: false, expiry: 0, revision: 0, ...invite }
}

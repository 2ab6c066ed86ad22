/*
 * Serves the operations on ordinary groups, from creation through members, mutes, invites and
 * applications to the end of a group. Most rows are built by inGroup, which finds the group by the
 * id in the body, refuses if the group or the caller does not qualify, and passes it to a short
 * handler. Functions of the group store then change that group in place, so a handler does its own
 * checks before it calls them. Rows that change something are marked once; rows that only read are
 * not.
 */
import { type SignedRow, signed } from '../http/proofs.ts'
import type { Call, Row, SignedCall } from '../http/rows.ts'
import { groupAddress } from '../lib/addresses.ts'
import { base64, didBytes, hex } from '../lib/bytes.ts'
import { bytesAt, didAt, didsAt, hexAt, numberAt, recordAt, textAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { badRequest, Refusal } from '../lib/refusal.ts'
import {
  activeMembers,
  changeInviteExpiry,
  checkInvite,
  createGroup,
  enter,
  type Group,
  groupStatus,
  inviteState,
  invites,
  inviteTokenIn,
  isActive,
  issueInvite,
  type Member,
  part,
  rekey,
  writeAbout,
} from '../store/groups.ts'
import { pageOf } from './paging.ts'

interface GroupRow extends Omit<SignedRow, 'handle'> {
  /** Where the group's id stands, if not at the top. */
  readonly at?: string
  readonly ownerOnly?: boolean
  handle(group: Group, call: SignedCall): Json
}

/**
 * For rows without a signature: a missing group is undefined here instead of a refusal, and a
 * dissolved one is returned like any other.
 */
const find = ({ state, body }: Call): Group | undefined =>
  state.groups.get(hexAt(body, 'groupId', 16))

/** An operation on a group that is there and not dissolved. */
const inGroup = ({ at = 'groupId', ownerOnly = false, handle, ...row }: GroupRow): Row =>
  signed({
    home: at,
    ...row,
    handle(call) {
      // The order settles which refusal a caller sees: on a dissolved group a stranger gets
      // ERR_GROUP_DISSOLVED, and ERR_NOT_OWNER comes only where the group is open.
      const group = call.state.groups.get(hexAt(call.body, at, 16))
      if (!group) throw new Refusal(404, 'ERR_GROUP_NOT_FOUND')
      if (group.dissolved) throw new Refusal(409, 'ERR_GROUP_DISSOLVED')
      if (ownerOnly && group.owner !== call.did) throw new Refusal(403, 'ERR_NOT_OWNER')
      return handle(group, call)
    },
  })

/**
 * Flattens more into the row, last, so its fields win over others of the same name. The group id
 * is copied from the top of the body, so only rows that carry it there can use this.
 */
const toWire = ({ body }: Call, did: string, { more, ...member }: Member): Json => ({
  groupId: body.groupId,
  memberDid: base64(didBytes(did)),
  ...member,
  ...more,
})

function checkMember({ members }: Group, did: string): Member {
  const member = members.get(did)
  if (!isActive(member)) throw new Refusal(403, 'ERR_NOT_MEMBER')
  return member
}

/**
 * The member is tested first, so a refused change leaves the revision as it was. Clients see the
 * revision as membersRevision in the member list.
 */
function changeRow(group: Group, did: string, change: Json): void {
  Object.assign(checkMember(group, did).more, change)
  group.revision++
}

const asMember = (source: string): Json => ({ role: 'MEMBER_ROLE_MEMBER', source })

function create({ state, body, did }: SignedCall): Json {
  const groupId = bytesAt(body, 'group.groupId', 16)
  // A dissolved group stays in the map, so its id still counts as taken.
  if (state.groups.has(hex(groupId))) throw new Refusal(409, 'ERR_GROUP_EXISTS')
  const record = recordAt(body, 'group')
  const group = createGroup({
    owner: did,
    memberCap: numberAt(record, 'memberCap'),
    about: { name: record.name, avatarUrl: record.avatarUrl, confirmJoin: record.confirmJoin },
    epoch: 0,
    inviteVer: 0,
  })
  // The owner comes first and only once, even if listed among the initial members. With a cap of
  // 2, an owner and two others make 3 and are refused below, before the group is stored.
  for (const member of new Set([did, ...didsAt(body, 'initialMembers')])) {
    const role = member === did ? 'MEMBER_ROLE_OWNER' : 'MEMBER_ROLE_MEMBER'
    const more = { role, source: 'create' }
    group.members.set(member, { status: 'MEMBER_STATUS_ACTIVE', joinedEpoch: 0, more })
  }
  if (group.members.size > group.memberCap) throw new Refusal(409, 'ERR_MEMBER_CAP_EXCEEDED')
  state.groups.set(hex(groupId), group)
  return { groupId: record.groupId, groupAddr: base64(groupAddress(groupId)) }
}

/**
 * A rekey is dealt with first because it names no member. The owner test stands before removal and
 * role change, so the owner can be neither removed nor given another role here.
 */
function changeMember(group: Group, { body }: SignedCall): Json {
  if (body.op === 'MEMBERSHIP_OP_REKEY') {
    rekey(group, body)
    return { updatedEpoch: group.epoch }
  }
  const did = didAt(body, 'memberDid')
  if (body.op === 'MEMBERSHIP_OP_ADD') {
    return { updatedEpoch: enter(group, did, asMember('owner-add')).joinedEpoch }
  }
  if (did === group.owner) throw new Refusal(403, 'ERR_FORBIDDEN', 'the owner stays the owner')
  if (body.op === 'MEMBERSHIP_OP_REMOVE') part(group, did, 'REMOVED')
  else if (body.op !== 'MEMBERSHIP_OP_SET_ROLE') throw badRequest('no operation')
  else changeRow(group, did, { role: textAt(body, 'role') })
  return { updatedEpoch: group.epoch }
}

/**
 * The time is kept as a number for the whole group but as text for one member, because the fields
 * in more go to the wire as they are.
 */
function mute(group: Group, { body }: SignedCall): Json {
  const until = numberAt(body, 'until')
  if (body.member === undefined) group.muteAllUntil = until
  else changeRow(group, didAt(body, 'member'), { muteUntil: String(until) })
  return {}
}

const rosterRows: readonly Row[] = [
  {
    path: '/v1/groups/members/check',
    home: 'groupId',
    // A group that is not there gives the same answer as a stranger to the group: isMember false
    // and no status.
    answer(call) {
      const member = find(call)?.members.get(didAt(call.body, 'memberDid'))
      return { isMember: isActive(member), status: member?.status }
    },
  },
  inGroup({
    path: '/v1/groups/members/list',
    signs: 'group-members-list:v1 groupId timestamp',
    handle(group, call) {
      checkMember(group, call.did)
      const { items, nextCursor } = pageOf(
        activeMembers(group).map(([did, member]) => [did, toWire(call, did, member)]),
        call.body,
      )
      return { members: items, nextCursor, membersRevision: String(group.revision) }
    },
  }),
  inGroup({
    path: '/v1/groups/members/get',
    signs: 'group-member-get:v1 groupId memberDid timestamp',
    handle(group, call) {
      const did = didAt(call.body, 'memberDid')
      // People may read their own row even after leaving; to read another's row takes active
      // membership.
      if (did !== call.did) checkMember(group, call.did)
      const member = group.members.get(did)
      return { found: member !== undefined, membership: member && toWire(call, did, member) }
    },
  }),
  inGroup({
    path: '/v1/groups/members/update',
    // A rekey names no member or role, so it is signed over the group and the time alone.
    signs: ({ op }) =>
      op === 'MEMBERSHIP_OP_REKEY'
        ? 'group-rekey:v1 groupId timestamp'
        : 'group-member-update:v1 groupId memberDid op role timestamp',
    ownerOnly: true,
    once: true,
    handle: changeMember,
  }),
  inGroup({
    path: '/v1/groups/mute/set',
    signs: ({ member }) =>
      member === undefined
        ? 'group-mute:v1 groupId until timestamp'
        : 'group-mute:v1 groupId member until timestamp',
    ownerOnly: true,
    once: true,
    handle: mute,
  }),
  inGroup({
    path: '/v1/groups/leave',
    signs: 'group-leave:v1 groupId grant.did timestamp',
    once: true,
    handle(group, { did }) {
      if (!group.members.has(did)) throw new Refusal(403, 'ERR_NOT_MEMBER')
      part(group, did, 'LEFT')
      return {}
    },
  }),
]

const inviteRows: readonly Row[] = [
  inGroup({
    path: '/v1/groups/invite/put',
    at: 'token.groupId',
    signs: 'group-invite-put:v1 token.groupId token.ver timestamp',
    ownerOnly: true,
    once: true,
    handle(group, { body }) {
      const expiry = numberAt(body, 'token.expiry')
      issueInvite(group, numberAt(body, 'token.ver'), { found: true, expiry })
      return {}
    },
  }),
  inGroup({
    path: '/v1/groups/invite/get',
    signs: 'group-invite-get:v1 groupId ver timestamp',
    handle(group, { body, now }) {
      // The token gives the current version, while valid judges the version that was asked about.
      // An expiry of 0 is left out of the reply; one of 1700000000000 goes as text.
      const { inviteVer: ver, invite } = group
      const expiry = invite.expiry > 0 ? String(invite.expiry) : undefined
      return { token: { ver, expiry }, valid: invites(group, numberAt(body, 'ver'), now) }
    },
  }),
  inGroup({
    path: '/v1/groups/invite/expiry/get',
    signs: 'group-invite-expiry-get:v1 groupId timestamp',
    ownerOnly: true,
    handle: (group) => ({ state: inviteState(group) }),
  }),
  inGroup({
    path: '/v1/groups/invite/expiry/update',
    signs: 'group-invite-expiry-update:v1 groupId expectedVer expectedRevision expiry timestamp',
    ownerOnly: true,
    once: true,
    handle(group, { body }) {
      changeInviteExpiry(group, body)
      return { state: inviteState(group) }
    },
  }),
  inGroup({
    path: '/v1/groups/join',
    signs: 'group-join:v1 groupId grant.did inviteToken.ver timestamp',
    once: true,
    handle(group, call) {
      const { body, did, now } = call
      const token = inviteTokenIn(body)
      // An active member who joins again skips these tests, so a repeated join is not refused over
      // an invite replaced meanwhile. For others the invite is tested before confirmJoin, so a bad
      // one is reported even where the owner wants to be asked.
      if (!isActive(group.members.get(did))) {
        checkInvite(group, token, now)
        if (group.about.confirmJoin) {
          throw new Refusal(400, 'ERR_INVITE_INVALID', 'the owner wants to be asked')
        }
      }
      return { membership: toWire(call, did, enter(group, did, asMember('invite-v2'))) }
    },
  }),
  inGroup({
    path: '/v1/groups/apply',
    at: 'application.groupId',
    signs: 'group-apply-invite:v1 application.groupId application.applicantDid inviteVer timestamp',
    own: 'application.applicantDid',
    once: true,
    handle(group, { body, did, now }) {
      checkInvite(group, { ver: body.inviteVer }, now)
      const status = 'APPLICATION_STATUS_PENDING'
      const application = recordAt(body, 'application')
      // Applications are kept by did, so a second one replaces the first. The time and the status
      // are written last and override what the client sent in those fields.
      group.applications.set(did, { ...application, appliedAt: String(now), status })
      return {}
    },
  }),
  inGroup({
    path: '/v1/groups/apply/list',
    signs: 'group-apply-list:v1 groupId timestamp',
    ownerOnly: true,
    handle: ({ applications }) => ({ applications: [...applications.values()] }),
  }),
  inGroup({
    path: '/v1/groups/apply/resolve',
    signs: 'group-apply-resolve:v1 groupId applicantDid approve timestamp',
    ownerOnly: true,
    once: true,
    handle(group, { body }) {
      const applicant = didAt(body, 'applicantDid')
      if (!group.applications.has(applicant)) throw new Refusal(404, 'ERR_NOT_FOUND')
      // Anything but true is a rejection. If enter refuses, the application stays for another try,
      // since it is deleted only afterwards.
      if (body.approve === true) enter(group, applicant, asMember('apply-v2'))
      group.applications.delete(applicant)
      return {}
    },
  }),
]

export const groupRows: readonly Row[] = [
  signed({
    path: '/v1/groups/create',
    home: 'group.groupId',
    signs: 'group-create-req:v1 group.groupId group.ownerDid timestamp',
    own: 'group.ownerDid',
    once: true,
    handle: create,
  }),
  {
    path: '/v1/groups/get',
    home: 'groupId',
    // This row does not go through inGroup, so it asks for no signature and still finds a
    // dissolved group.
    answer(call) {
      const group = find(call)
      if (!group) return { found: false }
      const { owner, memberCap, about, epoch, inviteVer, muteAllUntil } = group
      const record = {
        groupId: call.body.groupId,
        ...about,
        ownerDid: base64(didBytes(owner)),
        memberCap,
        keyEpoch: epoch,
        inviteVer,
        status: groupStatus(group),
        muteAllUntil: String(muteAllUntil),
      }
      return { found: true, group: record }
    },
  },
  {
    path: '/v1/groups/check',
    home: 'groupId',
    answer(call) {
      const group = find(call)
      return {
        exists: group !== undefined,
        keyEpoch: group?.epoch,
        status: group && groupStatus(group),
      }
    },
  },
  inGroup({
    path: '/v1/groups/update',
    signs: 'group-update:v1 groupId confirmJoin timestamp',
    ownerOnly: true,
    once: true,
    handle(group, { body }) {
      writeAbout(group, body, 'confirmJoin')
      return {}
    },
  }),
  inGroup({
    path: '/v1/groups/dissolve',
    signs: 'group-dissolve:v1 groupId timestamp',
    ownerOnly: true,
    once: true,
    handle(group) {
      // The group is flagged and not removed, so inGroup answers ERR_GROUP_DISSOLVED instead of
      // ERR_GROUP_NOT_FOUND, and the rows that use find can still read it.
      group.dissolved = true
      return {}
    },
  }),
  ...rosterRows,
  ...inviteRows,
]

/*
 * Serves groups whose owner and members are known by anonymous keys and not by accounts. Rows that
 * change a group or show its roster or invite go through findOpen, which refuses unknown and
 * dissolved groups; the two unsigned lookups use find and answer for those as well. Signed rows
 * are built by byOwner or byMember, which settle whose key must have signed, while the store's
 * group functions do most of the changing, in place, on the objects held in state.privacyGroups.
 */
import { verifyPayloadSig } from '@quorl/crypto-app-sdk'
import { type KeySignedRow, signedByKey } from '../http/proofs.ts'
import type { Call, Row } from '../http/rows.ts'
import { signedBytes } from '../http/signed-bytes.ts'
import { groupAddress } from '../lib/addresses.ts'
import { base64, fromHex, hex, sha256 } from '../lib/bytes.ts'
import { bytesAt, hexAt, numberAt, recordAt } from '../lib/fields.ts'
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
  inviteTokenIn,
  isActive,
  issueInvite,
  type Member,
  part,
  rekey,
  writeAbout,
} from '../store/groups.ts'

/**
 * What findOpen returns: a call whose group is known to exist and to be open, so handlers need not
 * check again.
 */
interface GroupCall extends Call {
  readonly group: Group
}

const find = ({ state, body }: Call): Group | undefined =>
  state.privacyGroups.get(hexAt(body, 'groupId', 16))

/**
 * An unknown group gives 404 and a dissolved one 409. Dissolving a group twice therefore fails the
 * second time.
 */
function findOpen(call: Call): GroupCall {
  const group = find(call)
  if (!group) throw new Refusal(404, 'ERR_GROUP_NOT_FOUND')
  if (group.dissolved) throw new Refusal(409, 'ERR_GROUP_DISSOLVED')
  return { ...call, group }
}

/**
 * The two builders supply find and proof themselves. As they spread the row last, a row that
 * carried either would override them, so the type leaves both out.
 */
type GroupRow = Omit<KeySignedRow<GroupCall>, 'find' | 'proof'>

/** Signed with the anonymous key that made the group. */
const byOwner = (row: GroupRow): Row =>
  signedByKey({
    home: 'groupId',
    proof: 'sigOwnerAnon',
    find(call) {
      // The key comes from the stored group and not from the body, so a caller cannot name itself
      // owner.
      const found = findOpen(call)
      return { ...found, key: fromHex(found.group.owner) }
    },
    ...row,
  })

/** Signed with the anonymous key that the body names, whether or not it is one of the group's. */
const byMember = (field: 'signPub' | 'requesterSignPub', row: GroupRow): Row =>
  signedByKey({
    home: 'groupId',
    proof: 'anonSig',
    // The signature proves only that the caller holds the named key. Each handler must look for
    // itself whether that key belongs to the group.
    find: (call) => ({ ...findOpen(call), key: bytesAt(call.body, field, 32) }),
    ...row,
  })

/**
 * The first 16 bytes of the SHA-256 of the key's bytes, not of its hex text. The same key gets the
 * same pseudonym in every group.
 */
const pseudonym = (signPub: string): string => base64(sha256(fromHex(signPub)).subarray(0, 16))

/**
 * Keys are hex in the state and base64 on the wire. What is in more is lifted to the top level,
 * after the member's own fields.
 */
const toWire = (groupId: unknown, signPub: string, { more, ...member }: Member): Json => ({
  groupId,
  signPub: base64(fromHex(signPub)),
  pseudonym: pseudonym(signPub),
  ...member,
  ...more,
})

/** The owner has no row of its own, but a roster without it would look like one of strangers. */
const ownerRow: Member = { status: 'MEMBER_STATUS_ACTIVE', joinedEpoch: 1, more: {} }

/**
 * The owner is compared by key because it is not in the members map. A member who left or was
 * removed may still have a row there, so having one is not enough.
 */
const belongs = ({ owner, members }: Group, signPub: string): boolean =>
  signPub === owner || isActive(members.get(signPub))

function roster({ group, body }: GroupCall): Json {
  // A stranger gets an empty list and not a refusal, without the count or the revision.
  if (!belongs(group, hexAt(body, 'requesterSignPub', 32))) return { members: [] }
  // The owner comes first and is counted: a group with two active members answers with a count of
  // 3.
  const members = [[group.owner, ownerRow] as const, ...activeMembers(group)]
  return {
    members: members.map(([signPub, member]) => toWire(body.groupId, signPub, member)),
    count: members.length,
    membersRevision: String(group.revision),
  }
}

/** The owner's signature that issued the current invite, for its other devices. */
const issuance = ({ originalExpiry, timestamp, sigOwnerAnon }: Json): Json => ({
  originalExpiry,
  timestamp,
  sigOwnerAnon,
})

/**
 * Lets a key into the group on the strength of an invite that the owner signed. The row asks for
 * no signature by the joining key. Registering again gives the same pseudonym and changes nothing.
 */
function register({ group, body, now }: GroupCall): Json {
  const token = inviteTokenIn(body)
  const layout = 'privacy-group-invite:v1 groupId ver expiry'
  // The owner's signature is checked for everyone, even those who already belong.
  if (!verifyPayloadSig(group.owner, signedBytes(layout, token), bytesAt(token, 'ownerSig'))) {
    throw new Refusal(400, 'ERR_INVITE_INVALID', 'the owner did not sign this invite')
  }
  const signPub = hexAt(body, 'signPub', 32)
  const boxPub = base64(bytesAt(body, 'boxPub', 32))
  // Someone who belongs skips the invite's own checks, so a repeat still succeeds after the invite
  // has been replaced. A boxPub sent with the repeat is not stored.
  if (!belongs(group, signPub)) {
    checkInvite(group, token, now)
    enter(group, signPub, { boxPub })
  }
  return { pseudonym: pseudonym(signPub) }
}

export const privacyGroupRows: readonly Row[] = [
  signedByKey({
    path: '/v1/privacy-groups/create',
    home: 'group.groupId',
    signs:
      'privacy-group-create:v2 group.groupId group.ownerAnon group.inviteVer originalExpiry timestamp',
    proof: 'sigOwnerAnon',
    once: true,
    // There is no group yet to take a key from, so the body names the key that will own it, and
    // the signature must be by that key.
    find: (call) => ({ ...call, key: bytesAt(call.body, 'group.ownerAnon', 32) }),
    handle({ state, body }) {
      const groupId = bytesAt(body, 'group.groupId', 16)
      // Dissolving only sets a flag and leaves the group in the map, so the id of a dissolved
      // group stays taken.
      if (state.privacyGroups.has(hex(groupId))) throw new Refusal(409, 'ERR_GROUP_EXISTS')
      const { name, avatarUrl } = recordAt(body, 'group')
      const group = createGroup({
        owner: hexAt(body, 'group.ownerAnon', 32),
        memberCap: numberAt(body, 'group.memberCap'),
        about: { name, avatarUrl },
        epoch: 1,
        inviteVer: numberAt(body, 'group.inviteVer'),
      })
      // The creating signature covers another layout than a rotation does; fromCreation tells a
      // reader of the issuance which of the two to check.
      group.issuance = { fromCreation: true, ...issuance(body) }
      state.privacyGroups.set(hex(groupId), group)
      return { groupId: base64(groupId), groupAddr: base64(groupAddress(groupId)) }
    },
  }),
  {
    path: '/v1/privacy-groups/members/register',
    home: 'groupId',
    // Not built by signedByKey: the proof is the owner's signature inside the invite token, which
    // register checks.
    answer: (call) => register(findOpen(call)),
  },
  byMember('requesterSignPub', {
    path: '/v1/privacy-groups/roster',
    signs: 'privacy-group-roster:v1 groupId timestamp',
    handle: roster,
  }),
  byOwner({
    path: '/v1/privacy-groups/members/update',
    // A rekey has no target to sign. Any other op, even an unknown one, takes the longer layout
    // and is sorted out in the handler.
    signs: ({ op }) =>
      op === 'MEMBERSHIP_OP_REKEY'
        ? 'privacy-group-rekey:v1 groupId timestamp'
        : 'privacy-group-member-update:v1 groupId targetSignPub op timestamp',
    once: true,
    handle({ group, body }) {
      if (body.op === 'MEMBERSHIP_OP_REKEY') rekey(group, body)
      else if (body.op !== 'MEMBERSHIP_OP_REMOVE') throw badRequest('no operation')
      else part(group, hexAt(body, 'targetSignPub', 32), 'REMOVED')
      return { updatedEpoch: group.epoch }
    },
  }),
  byMember('signPub', {
    path: '/v1/privacy-groups/leave',
    signs: 'privacy-group-leave:v1 groupId timestamp',
    once: true,
    handle({ group, body }) {
      const signPub = hexAt(body, 'signPub', 32)
      // The owner is not in the members map, so it is refused here and cannot leave its own group.
      if (!group.members.has(signPub)) throw new Refusal(403, 'ERR_NOT_MEMBER')
      part(group, signPub, 'LEFT')
      return { updatedEpoch: group.epoch }
    },
  }),
  byOwner({
    path: '/v1/privacy-groups/dissolve',
    signs: 'privacy-group-dissolve:v1 groupId timestamp',
    once: true,
    handle({ group }) {
      // The group stays readable through get, while findOpen refuses it from now on.
      group.dissolved = true
      return {}
    },
  }),
  byOwner({
    path: '/v1/privacy-groups/invite/rotate',
    signs: 'privacy-group-invite-rotate:v2 groupId expectedVer originalExpiry timestamp',
    once: true,
    handle({ group, body }) {
      // Keeps two devices from rotating the same invite: with version 3 stored, the first that
      // expects 3 makes it 4, and the second gets 412.
      if (numberAt(body, 'expectedVer') !== group.inviteVer) {
        throw new Refusal(412, 'ERR_STALE_VERSION', `the invite is ${group.inviteVer}`)
      }
      issueInvite(group, group.inviteVer + 1)
      // Replaces the earlier issuance, so that the stored signature belongs to the current invite.
      group.issuance = issuance(body)
      return { newVer: group.inviteVer }
    },
  }),
  byOwner({
    path: '/v1/privacy-groups/invite/expiry/get',
    signs: 'privacy-group-invite-expiry-get:v1 groupId timestamp',
    // Hands back the signed fields too, so that a device which did not issue the invite can check
    // it.
    handle: ({ group }) => ({ state: inviteState(group), issuance: group.issuance }),
  }),
  byOwner({
    path: '/v1/privacy-groups/invite/expiry/update',
    signs:
      'privacy-group-invite-expiry-update:v1 groupId expectedVer expectedRevision expiry timestamp',
    once: true,
    handle({ group, body }) {
      changeInviteExpiry(group, body)
      return { state: inviteState(group) }
    },
  }),
  {
    path: '/v1/privacy-groups/members/check',
    home: 'groupId',
    answer(call) {
      // Neither an unknown group nor an unknown key is an error: exists is false and the status is
      // undefined. A row that is no longer active also gives false, but with its status.
      const group = find(call)
      const member = group?.members.get(hexAt(call.body, 'signPub', 32))
      return { exists: isActive(member), status: member?.status, keyEpoch: group?.epoch }
    },
  },
  {
    path: '/v1/privacy-groups/get',
    home: 'groupId',
    answer(call) {
      const group = find(call)
      // An unknown group is an answer here, not a refusal. A dissolved one is found, and its
      // status comes from groupStatus.
      if (!group) return { found: false }
      const { owner, about, epoch, inviteVer, muteAllUntil } = group
      const record = {
        ...about,
        ownerAnon: base64(fromHex(owner)),
        keyEpoch: epoch,
        inviteVer,
        status: groupStatus(group),
        muteAllUntil: String(muteAllUntil),
      }
      return { found: true, group: record }
    },
  },
  byOwner({
    path: '/v1/privacy-groups/update',
    signs: 'privacy-group-update:v1 groupId timestamp',
    once: true,
    handle({ group, body }) {
      writeAbout(group, body)
      return {}
    },
  }),
]

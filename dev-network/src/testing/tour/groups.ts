/*
 * Leads one group from its creation to its end, as requests with their signed texts and expected
 * answers. Alice acts as owner and Bob as guest, each through a helper that signs, while questions
 * open to everybody go unsigned. All steps work on the same group in this order, so a step added
 * or moved changes the epochs and revisions expected after it.
 */
import type { Json } from '../../lib/json.ts'
import { A, alice, B, b64, bob, n, type Person, type Step, TS, timestamp } from './steps.ts'

/**
 * Signed texts have the id in hex, bodies in base64. The address below is derived from it by hand,
 * so both must change together.
 */
export const G = '77'.repeat(16)
/** SHA-256 of "group" and the id. */
const ADDRESS = 'ded0f9381cb2a8dbd5d075cad3c14a4988fa6c344235648e9cda88016baa6e34'
const groupId = b64(G)
/**
 * The expiry of the invitation, the end of Bob's mute and the end of the mute for all. JSON
 * carries it as a decimal string, signed texts as `n(FAR)`.
 */
const FAR = 2_000_000_000_000

/**
 * Adds the timestamp to the signed text, so callers leave it out: `owner('dissolve', ...)` signs
 * `group-dissolve:v1`, the id and TS, and posts to `/v1/groups/dissolve`. The step is for the
 * store that holds the group's address, not the person's own.
 */
const by =
  (person: Person) =>
  (path: string, bytes: string, fields: Json = {}, answer: Json = {}): Step =>
    person.asks(`/v1/groups/${path}`, `${bytes} ${TS}`, { groupId, ...fields }, answer, ADDRESS)
export const [owner, guest] = [by(alice), by(bob)]

/**
 * Carries neither signature nor timestamp.
 */
const anybody = (path: string, fields: Json, answer: Json): Step => ({
  path: `/v1/groups/${path}`,
  at: ADDRESS,
  body: { groupId, ...fields },
  answer,
})

/**
 * A membership as the store should report it. Bob's `joinedEpoch` shows which entry is meant: 1
 * after the invitation, 2 after the application, 4 after the owner added him.
 */
const row = (did: string, role: string, source: string, joinedEpoch: number) => ({
  groupId,
  memberDid: b64(did),
  role: `MEMBER_ROLE_${role}`,
  source,
  joinedEpoch,
  status: 'MEMBER_STATUS_ACTIVE',
})

const memberDid = b64(B)
/**
 * Sent on creation and expected again at the end, where `about` is spread after it and turns
 * 'walks' into 'hikes'.
 */
const group = { groupId, ownerDid: b64(A), name: 'walks', memberCap: 500 }
const about = { name: 'hikes', confirmJoin: true, descriptionEnc: b64('de'), metaVersion: '1' }
/**
 * The `source` sent here is not the one that the membership gets: that reads 'apply-v2'.
 */
const application = { groupId, applicantDid: memberDid, source: 'invite', memo: 'hello' }
/**
 * The last two numbers of the signed text stand for operation and role: ADD as a member is `01
 * 02`, REMOVE is `02 00`, and ADD without a role is `01 00`. That last one finds Bob already
 * inside and answers with his epoch 4, though the group has reached 5.
 */
const [ADD, REMOVE] = [
  { memberDid, op: 'MEMBERSHIP_OP_ADD', role: 'MEMBER_ROLE_MEMBER' },
  { memberDid, op: 'MEMBERSHIP_OP_REMOVE' },
]

/** Bob comes into Alice's group in each of three ways, and goes in each of two. */
export const groupSteps: Step[] = [
  anybody('get', {}, { found: false }),
  owner(
    'create',
    `group-create-req:v1 ${G} ${A}`,
    { group: { ...group, type: 'GROUP_TYPE_NORMAL' }, initialMembers: [b64(A)] },
    { groupId, groupAddr: b64(ADDRESS) },
  ),

  owner('invite/put', `group-invite-put:v1 ${G} ${n(1)}`, { token: { groupId, ver: 1 } }),
  owner(
    'invite/expiry/get',
    `group-invite-expiry-get:v1 ${G}`,
    {},
    { state: { ver: 1, found: true, expiry: '0', revision: '0' } },
  ),
  owner(
    'invite/expiry/update',
    `group-invite-expiry-update:v1 ${G} ${n(1)} ${n(0)} ${n(FAR)}`,
    { expectedVer: 1, expectedRevision: '0', expiry: String(FAR) },
    { state: { ver: 1, found: true, expiry: String(FAR), revision: '1' } },
  ),
  guest(
    'invite/get',
    `group-invite-get:v1 ${G} ${n(1)}`,
    { ver: 1 },
    { token: { ver: 1, expiry: String(FAR) }, valid: true },
  ),
  guest(
    'join',
    `group-join:v1 ${G} ${B} ${n(1)}`,
    { inviteToken: { groupId, ver: 1 } },
    { membership: row(B, 'MEMBER', 'invite-v2', 1) },
  ),
  guest('leave', `group-leave:v1 ${G} ${B}`),
  anybody('members/check', { memberDid }, { isMember: false, status: 'MEMBER_STATUS_LEFT' }),
  anybody('check', {}, { exists: true, keyEpoch: 1, status: 'GROUP_STATUS_ACTIVE' }),

  owner('update', `group-update:v1 ${G} 01`, about),
  guest('apply', `group-apply-invite:v1 ${G} ${B} ${n(1)}`, { application, inviteVer: 1 }),
  owner(
    'apply/list',
    `group-apply-list:v1 ${G}`,
    {},
    {
      applications: [
        { ...application, appliedAt: timestamp, status: 'APPLICATION_STATUS_PENDING' },
      ],
    },
  ),
  owner('apply/resolve', `group-apply-resolve:v1 ${G} ${B} 01`, {
    applicantDid: memberDid,
    approve: true,
  }),
  guest(
    'members/get',
    `group-member-get:v1 ${G} ${B}`,
    { memberDid },
    { found: true, membership: row(B, 'MEMBER', 'apply-v2', 2) },
  ),
  owner('members/update', `group-member-update:v1 ${G} ${B} 02 00`, REMOVE, { updatedEpoch: 3 }),

  owner('members/update', `group-member-update:v1 ${G} ${B} 01 02`, ADD, { updatedEpoch: 4 }),
  owner(
    'members/update',
    `group-rekey:v1 ${G}`,
    { op: 'MEMBERSHIP_OP_REKEY', keyEpoch: 4 },
    { updatedEpoch: 5 },
  ),
  owner(
    'members/update',
    `group-member-update:v1 ${G} ${B} 01 00`,
    { ...ADD, role: undefined },
    { updatedEpoch: 4 },
  ),
  owner(
    'members/update',
    `group-member-update:v1 ${G} ${B} 03 02`,
    { ...ADD, op: 'MEMBERSHIP_OP_SET_ROLE' },
    { updatedEpoch: 5 },
  ),
  owner('mute/set', `group-mute:v1 ${G} ${B} ${n(FAR)}`, { member: memberDid, until: String(FAR) }),
  owner('mute/set', `group-mute:v1 ${G} ${n(FAR)}`, { until: String(FAR) }),
  guest(
    'members/list',
    `group-members-list:v1 ${G}`,
    {},
    {
      members: [
        row(A, 'OWNER', 'create', 0),
        { ...row(B, 'MEMBER', 'owner-add', 4), muteUntil: String(FAR) },
      ],
      membersRevision: '8',
    },
  ),

  owner('dissolve', `group-dissolve:v1 ${G}`),
  anybody(
    'get',
    {},
    {
      found: true,
      group: {
        ...group,
        ...about,
        keyEpoch: 5,
        inviteVer: 1,
        muteAllUntil: String(FAR),
        status: 'GROUP_STATUS_DISSOLVED',
      },
    },
  ),
]

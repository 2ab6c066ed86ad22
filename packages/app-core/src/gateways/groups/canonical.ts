/*
 * Builds the exact bytes that get signed for each group operation, and holds the names that the
 * same operations carry in requests. Each form starts with a tag of its own, followed by its
 * fields in a fixed order, so a signature made for one operation does not fit another. The signer
 * and whoever verifies must agree on tag, order and encoding: a change to any of them makes
 * signatures fail. Accounts enter as `did16`, group ids as the bytes behind their hex, and small
 * enumerations as single bytes.
 */
import { sha256 } from '@quorl/crypto-app-sdk'
import { concat, hexToBytes } from '../../lib/index.ts'
import type { KeyUpdateEntry } from '../../lib/proto/index.ts'
import { canonical, did16 } from '../store/index.ts'

/** How groups are spoken of: in requests by name, in what is signed by one byte. */

export const GROUP_TYPE_WIRE = {
  normal: 'GROUP_TYPE_NORMAL',
  privacy: 'GROUP_TYPE_PRIVACY',
} as const
/**
 * Needs an entry for each key of `GROUP_TYPE_WIRE`, from which `GroupType` is derived. The numbers
 * are part of signed bytes, so they cannot be reordered freely.
 */
const GROUP_TYPE_BYTE = { normal: 1, privacy: 2 } as const
export type GroupType = keyof typeof GROUP_TYPE_WIRE

export const OP_WIRE = {
  add: 'MEMBERSHIP_OP_ADD',
  remove: 'MEMBERSHIP_OP_REMOVE',
  set_role: 'MEMBERSHIP_OP_SET_ROLE',
  rekey: 'MEMBERSHIP_OP_REKEY',
} as const
/**
 * Shared by the forms for normal and for privacy groups; a new number here changes what both sign.
 */
const OP_BYTE = { add: 1, remove: 2, set_role: 3, rekey: 4 } as const
export type MembershipOp = keyof typeof OP_WIRE

export const ROLE_WIRE = { owner: 'MEMBER_ROLE_OWNER', member: 'MEMBER_ROLE_MEMBER' } as const
/**
 * Starts at 1, because `memberUpdate` signs 0 where no role is given.
 */
const ROLE_BYTE = { owner: 1, member: 2 } as const
export type GroupRole = keyof typeof ROLE_WIRE

/**
 * Holds 0 to 255; `Uint8Array` would wrap a larger value, so 256 would become 0. Versions, epochs
 * and times are therefore passed on as numbers for `canonical` to encode.
 */
const byte = (value: number) => Uint8Array.of(value)
const flag = (value: boolean) => byte(value ? 1 : 0)

/**
 * Puts the group id right behind the tag. Forms that begin with the account, such as `myUpsert`,
 * call `canonical` themselves.
 */
const ofGroup = (tag: string, groupId: string, ...fields: readonly (Uint8Array | number)[]) =>
  canonical(tag, hexToBytes(groupId), ...fields)

/** What the account's device signs. Group ids are hex, times are milliseconds. */
export const groupCanon = {
  create: (groupId: string, owner: string, ts: number) =>
    ofGroup('kestro:group-create-req:v1', groupId, did16(owner), ts),
  update: (groupId: string, confirmJoin: boolean, ts: number) =>
    ofGroup('kestro:group-update:v1', groupId, flag(confirmJoin), ts),
  dissolve: (groupId: string, ts: number) => ofGroup('kestro:group-dissolve:v1', groupId, ts),

  invitePut: (groupId: string, ver: number, ts: number) =>
    ofGroup('kestro:group-invite-put:v1', groupId, ver, ts),
  inviteGet: (groupId: string, ver: number, ts: number) =>
    ofGroup('kestro:group-invite-get:v1', groupId, ver, ts),
  // Has the same fields as `apply`. The tag alone keeps a signed application from passing as a
  // signed entry.
  join: (groupId: string, joiner: string, ver: number, ts: number) =>
    ofGroup('kestro:group-join:v1', groupId, did16(joiner), ver, ts),
  apply: (groupId: string, applicant: string, ver: number, ts: number) =>
    ofGroup('kestro:group-apply-invite:v1', groupId, did16(applicant), ver, ts),
  applyList: (groupId: string, ts: number) => ofGroup('kestro:group-apply-list:v1', groupId, ts),
  // The decision is signed too, as 1 for yes and 0 for no, so an approval cannot be turned into a
  // rejection under the same signature.
  applyResolve: (groupId: string, applicant: string, approve: boolean, ts: number) =>
    ofGroup('kestro:group-apply-resolve:v1', groupId, did16(applicant), flag(approve), ts),

  // The cursor is not among the fields, so each page of a listing is signed in the same form.
  membersList: (groupId: string, ts: number) =>
    ofGroup('kestro:group-members-list:v1', groupId, ts),
  memberGet: (groupId: string, member: string, ts: number) =>
    ofGroup('kestro:group-member-get:v1', groupId, did16(member), ts),
  // Role and operation take one byte each, in that order reversed: `set_role` to `member` gives 3,
  // then 2, while `remove` without a role gives 2, then 0. The 0 keeps the length the same.
  memberUpdate: (
    groupId: string,
    member: string,
    op: MembershipOp,
    role: GroupRole | undefined,
    ts: number,
  ) =>
    ofGroup(
      'kestro:group-member-update:v1',
      groupId,
      did16(member),
      byte(OP_BYTE[op]),
      byte(role ? ROLE_BYTE[role] : 0),
      ts,
    ),
  /** The epoch to be replaced stands in the body alone: the store compares it. */
  rekey: (groupId: string, ts: number) => ofGroup('kestro:group-rekey:v1', groupId, ts),
  /** Without a member, for everyone. */
  mute: (groupId: string, member: string | null, until: number, ts: number) =>
    ofGroup(
      'kestro:group-mute:v1',
      groupId,
      member === null ? new Uint8Array() : did16(member),
      until,
      ts,
    ),
  leave: (groupId: string, member: string, ts: number) =>
    ofGroup('kestro:group-leave:v1', groupId, did16(member), ts),

  myUpsert: (owner: string, groupId: string, ts: number) =>
    canonical('kestro:my-group-upsert:v1', did16(owner), hexToBytes(groupId), ts),
  myList: (owner: string, ts: number) => canonical('kestro:my-group-list:v1', did16(owner), ts),
  // Unlike `myUpsert`, this binds the type and the revision that the caller expects. Deleting a
  // privacy group signs the byte 2 before `expectRev`.
  myDelete: (owner: string, groupId: string, type: GroupType, expectRev: bigint, ts: number) =>
    canonical(
      'kestro:my-group-delete:v1',
      did16(owner),
      hexToBytes(groupId),
      byte(GROUP_TYPE_BYTE[type]),
      expectRev,
      ts,
    ),
}

/** What the keys of a privacy group's members sign. Only the first ones here go to the store. */
export const privacyCanon = {
  create: (
    groupId: string,
    ownerAnon: Uint8Array,
    ver: number,
    originalExpiry: number,
    ts: number,
  ) => ofGroup('kestro:privacy-group-create:v2', groupId, ownerAnon, ver, originalExpiry, ts),
  inviteRotate: (groupId: string, expectedVer: number, originalExpiry: number, ts: number) =>
    ofGroup('kestro:privacy-group-invite-rotate:v2', groupId, expectedVer, originalExpiry, ts),
  update: (groupId: string, ts: number) => ofGroup('kestro:privacy-group-update:v1', groupId, ts),
  dissolve: (groupId: string, ts: number) =>
    ofGroup('kestro:privacy-group-dissolve:v1', groupId, ts),
  roster: (groupId: string, ts: number) => ofGroup('kestro:privacy-group-roster:v1', groupId, ts),
  // The target is a member's key in raw bytes, not an account, so it does not go through `did16`.
  // No role is signed here.
  memberUpdate: (groupId: string, target: Uint8Array, op: MembershipOp, ts: number) =>
    ofGroup('kestro:privacy-group-member-update:v1', groupId, target, byte(OP_BYTE[op]), ts),
  rekey: (groupId: string, ts: number) => ofGroup('kestro:privacy-group-rekey:v1', groupId, ts),
  leave: (groupId: string, ts: number) => ofGroup('kestro:privacy-group-leave:v1', groupId, ts),

  /** Stands in the link that the owner gives away. */
  invite: (groupId: string, ver: number, expiry: number) =>
    ofGroup('kestro:privacy-group-invite:v1', groupId, ver, expiry),
  // The ciphertext enters as its SHA-256 hash, so the signed bytes grow by 32 however long the
  // message is. A verifier has to hash the ciphertext it received before it compares.
  msg: (
    groupId: string,
    keyEpoch: number,
    signPub: Uint8Array,
    nonce: Uint8Array,
    ciphertext: Uint8Array,
  ) =>
    ofGroup('kestro:privacy-group-msg:v1', groupId, keyEpoch, signPub, nonce, sha256(ciphertext)),
  // Hashes all entries as one run of bytes, `boxPub` before `wrap`, in the order given. The same
  // entries in another order yield another hash, so the list must be sent in the order in which it
  // was signed.
  keyUpdate: (groupId: string, keyEpoch: number, entries: readonly KeyUpdateEntry[]) =>
    ofGroup(
      'kestro:privacy-group-keyupdate:v1',
      groupId,
      keyEpoch,
      sha256(concat(...entries.flatMap(({ boxPub, wrap }) => [boxPub, wrap]))),
    ),
}

/*
 * Registers keys with a privacy group, reads its roster, and removes, drops or rekeys members.
 * Each call first asks `groupBase` for the base address of that group, then posts ids and keys as
 * base64, while callers pass and receive ids as hex. Owner calls and member calls spread a proof
 * into the body, made with the `GroupIdentity` they were given; registering and checking a member
 * carry no such proof. Only the roster read writes to the shared roster memory, so after a
 * removal, a leave or a rekey the cached list stays as it was until the next read.
 */
import type { GroupIdentity } from '@quorl/crypto-app-sdk'
import { asHex, asList, asNumber, asRecord, bytesToB64, hexToB64 } from '../../lib/index.ts'
import type { StorePorts } from '../store/index.ts'
import { anonymously } from './anonymous.ts'
import { OP_WIRE, privacyCanon } from './canonical.ts'
import { groupBase } from './group-store.ts'
import type { PrivacyInviteToken } from './privacy-invites.ts'
import { createRosterMemory, isOlder, parseMembersRevision, type Roster } from './rosters.ts'
import { type MemberStatus, statusFromWire } from './wire.ts'

/** A member as the others see it. Keys and pseudonym are hex. */
export interface PrivacyRosterMember {
  readonly groupId: string
  readonly signPub: string
  readonly boxPub: string
  /**
   * The same value that `registerAnonMember` returned when this member entered.
   */
  readonly pseudonym: string
  /** The first epoch whose key the member may have. */
  readonly joinedEpoch: number
  /**
   * A wire status that contains neither REMOVED nor LEFT reads as `active`.
   */
  readonly status: MemberStatus
}

/**
 * Builds a new record from the named fields alone, so further fields of the reply do not reach
 * callers. Ids and keys become hex here, which lets them be compared as plain text.
 */
function toPrivacyMember(value: unknown): PrivacyRosterMember {
  const member = asRecord(value)
  return {
    groupId: asHex(member.groupId),
    signPub: asHex(member.signPub),
    boxPub: asHex(member.boxPub),
    pseudonym: asHex(member.pseudonym),
    joinedEpoch: asNumber(member.joinedEpoch),
    status: statusFromWire(member.status),
  }
}

/** What one member was told: it starts anew when it comes back under other keys. */
const rosterKey = (groupId: string, { sign }: GroupIdentity) =>
  `${groupId}:${bytesToB64(sign.publicKey)}`

export function createPrivacyMembers(store: StorePorts) {
  const { asOwner, asMember } = anonymously(store)
  // One memory for each call of this factory: two gateways over the same store do not see each
  // other's rosters. It holds at most 128, and the one kept longest ago makes room.
  const rosterCache = createRosterMemory<Roster<PrivacyRosterMember>>()

  return {
    /** The invite is the owner's word for the newcomer, who signs nothing. */
    async registerAnonMember(
      groupId: string,
      gk: GroupIdentity,
      { ver, expiry, ownerSig }: PrivacyInviteToken,
    ): Promise<{ pseudonym: string }> {
      const wireId = hexToB64(groupId)
      const base = await groupBase(store, groupId)
      const path = '/v1/privacy-groups/members/register'
      // The terms of the invite are passed on unchanged, because `ownerSig` was made beforehand
      // and nothing is signed here. An expiry of 0 is left undefined instead of being sent as "0";
      // a positive one goes out as decimal text.
      const { pseudonym } = await store.postStore('privacyGroup.register', base, path, {
        groupId: wireId,
        signPub: bytesToB64(gk.sign.publicKey),
        boxPub: bytesToB64(gk.box.publicKey),
        inviteToken: {
          groupId: wireId,
          ver,
          expiry: expiry > 0 ? String(expiry) : undefined,
          ownerSig,
        },
      })
      return { pseudonym: asHex(pseudonym) }
    },

    /** The whole roster: the very same list as before while nothing in it has changed. */
    async getPrivacyRoster(
      groupId: string,
      gk: GroupIdentity,
    ): Promise<{ count: number; members: readonly PrivacyRosterMember[] }> {
      const base = await groupBase(store, groupId)
      const path = '/v1/privacy-groups/roster'
      // The body is handed over as a function, so the member's proof and its time are made when
      // the store port asks for them, not before.
      const reply = await store.postSignedRead('privacyGroup.roster', base, path, () => ({
        groupId: hexToB64(groupId),
        requesterSignPub: bytesToB64(gk.sign.publicKey),
        ...asMember(gk, (now) => privacyCanon.roster(groupId, now)),
      }))
      const count = asNumber(reply.count)
      const entries = asList(reply.members)
      const revision = parseMembersRevision(reply.membersRevision)
      const key = rosterKey(groupId, gk)
      // Read after the reply has come, with no await between here and `keep`. Of two overlapping
      // reads, the one that ends later is therefore compared with what the earlier one kept.
      const known = rosterCache.get(key)
      // Compared as numbers: with "12" known, a reply of "9" is older, though as text it would
      // sort after it. The throw leaves the kept roster untouched. Where either side has no
      // revision, nothing counts as older.
      if (isOlder(revision, known?.revision)) {
        throw new Error('privacyGroup.roster: stale member revision')
      }
      // Two missing revisions would also be equal, so an uncounted roster has to be excluded by
      // name. An empty reply does not take this path either, and so cannot be answered with the
      // old members.
      if (known && revision !== undefined && revision === known.revision && entries.length > 0) {
        // Handing back the same array lets callers detect "no change" by identity. The count still
        // comes from the new reply.
        return { count, members: known.members }
      }
      const members = entries.map(toPrivacyMember)
      // An empty list removes the entry instead of storing it, and the known revision goes with
      // it.
      rosterCache.keep(key, { members, revision })
      return { count, members }
    },

    /** What was read last, without asking anybody. */
    cachedPrivacyRoster: (groupId: string, gk: GroupIdentity): readonly PrivacyRosterMember[] =>
      rosterCache.get(rosterKey(groupId, gk))?.members ?? [],

    /** The owner has no row of its own: its key does not exist here, but learns the epoch. */
    async checkPrivacyMember(
      groupId: string,
      signPub: Uint8Array,
    ): Promise<{ exists: boolean; status: MemberStatus; keyEpoch: number }> {
      const base = await groupBase(store, groupId)
      const path = '/v1/privacy-groups/members/check'
      const body = { groupId: hexToB64(groupId), signPub: bytesToB64(signPub) }
      const reply = await store.postStore('privacyGroup.memberCheck', base, path, body)
      // Look at `exists` before `status`: a reply without a telling word still yields `active`,
      // also for a key that is not a member.
      return {
        exists: reply.exists === true,
        status: statusFromWire(reply.status),
        keyEpoch: asNumber(reply.keyEpoch),
      }
    },

    async removePrivacyMember(
      groupId: string,
      targetSignPub: Uint8Array,
      ownerGk: GroupIdentity,
    ): Promise<{ updatedEpoch: number }> {
      const base = await groupBase(store, groupId)
      const path = '/v1/privacy-groups/members/update'
      // The operation is named twice, in its wire form in the body and as 'remove' in the signed
      // text. Both have to mean the same operation.
      const { updatedEpoch } = await store.postStore('privacyGroup.memberUpdate', base, path, {
        groupId: hexToB64(groupId),
        targetSignPub: bytesToB64(targetSignPub),
        op: OP_WIRE.remove,
        ...asOwner(ownerGk, (now) =>
          privacyCanon.memberUpdate(groupId, targetSignPub, 'remove', now),
        ),
      })
      return { updatedEpoch: asNumber(updatedEpoch) }
    },

    async leavePrivacyGroup(groupId: string, gk: GroupIdentity): Promise<{ updatedEpoch: number }> {
      const base = await groupBase(store, groupId)
      const path = '/v1/privacy-groups/leave'
      // The key that leaves and the key that signs come from the same `gk`, so a caller can take
      // out only a member whose private key it holds.
      const { updatedEpoch } = await store.postStore('privacyGroup.leave', base, path, {
        groupId: hexToB64(groupId),
        signPub: bytesToB64(gk.sign.publicKey),
        ...asMember(gk, (now) => privacyCanon.leave(groupId, now)),
      })
      return { updatedEpoch: asNumber(updatedEpoch) }
    },

    /** Of several devices that want a new key at once, one gets it. The others fail. */
    async rekeyPrivacyGroup(
      groupId: string,
      expectedEpoch: number,
      ownerGk: GroupIdentity,
    ): Promise<{ updatedEpoch: number }> {
      const base = await groupBase(store, groupId)
      const path = '/v1/privacy-groups/members/update'
      // `expectedEpoch` is the epoch the caller believes to be current, not the one it wants:
      // passing 2 yields 3 when it succeeds.
      const { updatedEpoch } = await store.postStore('privacyGroup.rekey', base, path, {
        groupId: hexToB64(groupId),
        op: OP_WIRE.rekey,
        keyEpoch: String(expectedEpoch),
        ...asOwner(ownerGk, (now) => privacyCanon.rekey(groupId, now)),
      })
      return { updatedEpoch: asNumber(updatedEpoch) }
    },
  }
}

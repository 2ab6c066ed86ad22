/*
 * Reads and changes who belongs to a normal group. Listing gathers all pages, checks that they
 * show one state of the roster and keeps the result in a memory that the gateway's calls share;
 * `cachedGroupMembers` answers from that memory without a request. The other methods ask or tell
 * the store directly and leave the memory as it is, so a change shows there after the next
 * listing. What is signed comes from `groupCanon` and must match the body sent with it.
 */
import {
  asHex,
  asList,
  asNumber,
  asRecord,
  asText,
  didKey,
  hexToB64,
  type JsonRecord,
} from '../../lib/index.ts'
import { readPages } from '../pages.ts'
import { didFromB64, didToB64, type StorePorts } from '../store/index.ts'
import { type GroupRole, groupCanon, type MembershipOp, OP_WIRE, ROLE_WIRE } from './canonical.ts'
import { groupBase, groupStore } from './group-store.ts'
import { createRosterMemory, isOlder, parseMembersRevision, type Roster } from './rosters.ts'
import { type MemberStatus, roleFromWire, statusFromWire } from './wire.ts'

export interface GroupMember {
  readonly groupId: string
  /** The member's DID. */
  readonly memberRef: string
  readonly role: GroupRole
  /** The first epoch whose key the member may have. */
  readonly joinedEpoch: number
  /** How the member came in, in the store's words. */
  readonly source?: string
  readonly status: MemberStatus
  /** Until when the member may not write. */
  readonly muteUntil?: number
}

/**
 * Serves full listings, single lookups and the answer to a join alike. An empty source becomes
 * undefined, while `muteUntil` is passed on as converted, so it may be 0 for a member who is not
 * muted.
 */
export function toMembership(value: unknown): GroupMember {
  const member = asRecord(value)
  return {
    groupId: asHex(member.groupId),
    memberRef: didFromB64(member.memberDid),
    role: roleFromWire(member.role),
    joinedEpoch: asNumber(member.joinedEpoch),
    source: asText(member.source) || undefined,
    status: statusFromWire(member.status),
    muteUntil: asNumber(member.muteUntil),
  }
}

interface KnownRoster extends Roster<GroupMember> {
  /** The device key that read it. After a new sign-in, what the old key read binds no more. */
  readonly signer: string
  /** When the first mute ends, the list says something else although nobody changed it. */
  readonly reuseUntil: number
}

/**
 * The account is part of the key, so two accounts that are in the same group do not see each
 * other's lists.
 */
const rosterKey = (selfDid: string, groupId: string) => `${didKey(selfDid)}:${groupId}`

/** The one revision that all pages are of. It must not be older than what is known already. */
function revisionOf(pages: readonly JsonRecord[], known: string | undefined): string | undefined {
  // Pages are fetched one after another, and the roster may change in between. With 7 known, pages
  // of 8 and 8 give 8; pages of 8 and 9 fail, since together they may show a member twice or not
  // at all. Without pages the result is undefined.
  const revisions = pages.map(({ membersRevision }) => parseMembersRevision(membersRevision))
  for (const revision of revisions) {
    // Compared with what is known first, so an old page is reported as stale even if the pages
    // also differ among themselves.
    if (isOlder(revision, known)) throw new Error('group.memberList: stale member revision')
    if (revision !== revisions[0]) {
      throw new Error('group.memberList: inconsistent paginated revision')
    }
  }
  return revisions[0]
}

export function createGroupMembers(store: StorePorts) {
  const at = groupStore(store)
  const membershipCache = createRosterMemory<KnownRoster>()

  return {
    /** The whole roster. One of a single page is the very same list as long as it is unchanged. */
    async listMembers(groupId: string): Promise<readonly GroupMember[]> {
      const { session, base, wireId, prove } = await at(groupId)
      // Each page is a signed read of its own in the background lane of this store. The proof is
      // made inside the function, at the time of sending, so a late page does not carry the time
      // of the first.
      const { pages, complete } = await readPages((cursor) =>
        store.inBackgroundLane(base, () =>
          store.postSignedRead('group.memberList', base, '/v1/groups/members/list', () => ({
            groupId: wireId,
            cursor,
            ...prove((now) => groupCanon.membersList(groupId, now)),
          })),
        ),
      )
      const key = rosterKey(session.did, groupId)
      const cached = membershipCache.get(key)
      // A list read under another device key is neither reused nor taken as the lower bound for
      // the revision. It stays readable through `cachedGroupMembers` until a new one replaces it.
      const known = cached?.signer === session.signerPub ? cached : undefined
      const revision = revisionOf(pages, known?.revision)
      // Thrown before anything is kept: a partial roster would make members look as if they had
      // left.
      if (!complete) throw new Error('group.memberList: incomplete paginated roster')

      const entries = pages.flatMap(({ members }) => asList(members))
      // An empty list or one without a revision is built anew, since nothing proves that it is
      // unchanged. Several pages are not reused either.
      const reusable = pages.length === 1 && entries.length > 0 && revision !== undefined
      // Returning the very same array lets callers detect an unchanged roster by identity. An
      // equal revision is not enough once a mute has run out.
      if (reusable && revision === known?.revision && store.serverTimeNow() < known.reuseUntil) {
        return known.members
      }
      const members = entries.map(toMembership)
      // Mutes that are missing or 0 drop out, so 0, 5000 and 9000 give 5000. If nobody is muted,
      // `Math.min` of nothing is `Infinity` and time sets no limit. A mute that is over already
      // prevents reuse.
      const reuseUntil = Math.min(...members.flatMap(({ muteUntil }) => muteUntil || []))
      // Lists of several pages are kept too: they serve `cachedGroupMembers` and set the lowest
      // revision that the next listing accepts.
      membershipCache.keep(key, { members, revision, signer: session.signerPub, reuseUntil })
      return members
    },

    /** What was listed last, without asking anybody. */
    cachedGroupMembers: (groupId: string, selfDid: string): readonly GroupMember[] =>
      membershipCache.get(rosterKey(selfDid, groupId))?.members ?? [],

    async checkGroupMember(
      groupId: string,
      memberDid: string,
    ): Promise<{ isMember: boolean; status: MemberStatus }> {
      const base = await groupBase(store, groupId)
      // The body holds the two ids and no proof, which is why `groupBase` suffices here in place
      // of `at`.
      const body = { groupId: hexToB64(groupId), memberDid: didToB64(memberDid) }
      const reply = await store.postStore(
        'group.memberCheck',
        base,
        '/v1/groups/members/check',
        body,
      )
      return { isMember: reply.isMember === true, status: statusFromWire(reply.status) }
    },

    async getMembership(groupId: string, memberDid: string): Promise<GroupMember | null> {
      const { base, wireId, prove } = await at(groupId)
      const path = '/v1/groups/members/get'
      const reply = await store.postSignedRead('group.memberGet', base, path, () => ({
        groupId: wireId,
        memberDid: didToB64(memberDid),
        ...prove((now) => groupCanon.memberGet(groupId, memberDid, now)),
      }))
      // Null unless the store says `found` and sends the record along with it.
      return reply.found === true && reply.membership ? toMembership(reply.membership) : null
    },

    async updateMembership(
      groupId: string,
      memberDid: string,
      op: MembershipOp,
      role?: GroupRole,
    ): Promise<{ updatedEpoch: number }> {
      const { base, wireId, prove } = await at(groupId)
      const path = '/v1/groups/members/update'
      // Operation and role are named in the body and signed as bytes: `set_role` to `owner` is
      // signed as 3 and 1. Without a role the field is undefined and the signed byte 0.
      const { updatedEpoch } = await store.postStore('group.memberUpdate', base, path, {
        groupId: wireId,
        memberDid: didToB64(memberDid),
        op: OP_WIRE[op],
        role: role && ROLE_WIRE[role],
        ...prove((now) => groupCanon.memberUpdate(groupId, memberDid, op, role, now)),
      })
      return { updatedEpoch: asNumber(updatedEpoch) }
    },

    /** Of several devices that want a new key at once, one gets it. The others fail. */
    async rekeyGroup(groupId: string, expectedEpoch: number): Promise<{ newEpoch: number }> {
      const { base, wireId, prove } = await at(groupId)
      const path = '/v1/groups/members/update'
      // Uses the same path as `updateMembership`; the operation tells them apart. `keyEpoch` is
      // the epoch to be replaced, so the caller must pass the one it holds now.
      const { updatedEpoch } = await store.postStore('group.rekey', base, path, {
        groupId: wireId,
        op: OP_WIRE.rekey,
        keyEpoch: expectedEpoch,
        ...prove((now) => groupCanon.rekey(groupId, now)),
      })
      // If the reply names no epoch, the next one is assumed: 4 expected gives 5.
      return { newEpoch: asNumber(updatedEpoch) || expectedEpoch + 1 }
    },

    /** Null stands for everyone, 0 lifts the mute. */
    async setGroupMute(
      groupId: string,
      memberDid: string | null,
      until: number,
    ): Promise<{ ok: true }> {
      // Drops fractions and lifts negative times to 0, so 1500.7 becomes 1500 and -5 lifts the
      // mute. The result is used for both body and signature, which would differ if one took
      // `until` as given.
      const end = Math.max(0, Math.trunc(until))
      const { base, wireId, prove } = await at(groupId)
      await store.postStore('group.mute', base, '/v1/groups/mute/set', {
        groupId: wireId,
        member: memberDid === null ? undefined : didToB64(memberDid),
        until: String(end),
        ...prove((now) => groupCanon.mute(groupId, memberDid, end, now)),
      })
      return { ok: true }
    },

    async leaveGroup(groupId: string, selfDid: string): Promise<{ ok: true }> {
      const { base, wireId, prove } = await at(groupId)
      // The body does not name who leaves; `selfDid` goes into the signed bytes alone.
      await store.postStore('group.leave', base, '/v1/groups/leave', {
        groupId: wireId,
        ...prove((now) => groupCanon.leave(groupId, selfDid, now)),
      })
      return { ok: true }
    },
  }
}

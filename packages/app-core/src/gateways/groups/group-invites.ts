/*
 * Lets an owner issue invites, set how long they hold and decide on applications, and lets others
 * join or apply. Each method first resolves the group through `at`, which yields the store's
 * address, the group id as it is sent and `prove`, which signs the canonical bytes for a given
 * time. Writes hand over a finished body. Reads hand over a function instead, so that a repeated
 * attempt is signed with a new time. Replies are untyped and are converted field by field before
 * they are returned.
 */
import { asHex, asList, asNumber, asRecord, asText, normalizeDid } from '../../lib/index.ts'
import { ServiceError } from '../http/index.ts'
import { didFromB64, didToB64, type StorePorts } from '../store/index.ts'
import { groupCanon } from './canonical.ts'
import { type GroupMember, toMembership } from './group-members.ts'
import { groupStore } from './group-store.ts'
import {
  type InviteExpiryState,
  inviteExpiryCanon,
  inviteExpiryRevision,
  isVersion,
  parseInviteExpiryState,
} from './invite-expiry.ts'

/**
 * `valid` is the store's own verdict and is not worked out from `expiry`. A missing `expiry`
 * covers a reply without one as well as one of 0.
 */
export interface InviteTokenStatus {
  readonly ver: number
  readonly valid: boolean
  readonly expiry?: number
}

/** Somebody who waits for the owner's word. */
export interface JoinApplication {
  readonly groupId: string
  readonly applicantDid: string
  readonly memo?: string
  readonly source?: string
  readonly appliedAt?: number
}

/**
 * Looks for a part of the word in either case, so `approved` matches as well as a longer wire name
 * that contains `APPROV`. A status that matches none of the three, or none at all, counts as open.
 */
const isResolvedApplication = (value: unknown): boolean =>
  /APPROV|REJECT|RESOLV/i.test(asText(asRecord(value).status))

export function createGroupInvites(store: StorePorts) {
  const at = groupStore(store)

  return {
    async putInviteToken(
      groupId: string,
      ver: number,
      expiryMs = 0,
      expectedSelfDid?: string,
    ): Promise<{ ok: true }> {
      // The expected account is handed on to `at` together with the group; left out, it stays
      // undefined.
      const { base, wireId, prove } = await at(groupId, expectedSelfDid)
      // An expiry of 0, the default, or below is sent as undefined. Anything above goes as decimal
      // text, 5000 as `'5000'`.
      await store.postStore('group.invitePut', base, '/v1/groups/invite/put', {
        token: { groupId: wireId, ver, expiry: expiryMs > 0 ? String(expiryMs) : undefined },
        ...prove((now) => groupCanon.invitePut(groupId, ver, now)),
      })
      return { ok: true }
    },

    async getInviteToken(groupId: string, ver: number): Promise<InviteTokenStatus> {
      const { base, wireId, prove } = await at(groupId)
      const path = '/v1/groups/invite/get'
      const reply = await store.postSignedRead('group.inviteGet', base, path, () => ({
        groupId: wireId,
        ver,
        ...prove((now) => groupCanon.inviteGet(groupId, ver, now)),
      }))
      const token = asRecord(reply.token)
      // Anything but a literal `true` counts as invalid, a missing field included.
      return {
        ver: asNumber(token.ver),
        valid: reply.valid === true,
        expiry: asNumber(token.expiry) || undefined,
      }
    },

    // Returns the version and revision that `updateInviteExpiry` wants back, so a caller reads
    // here before it changes anything.
    async getInviteExpiry(groupId: string, selfDid: string): Promise<InviteExpiryState> {
      const { base, wireId, prove } = await at(groupId, selfDid)
      const [tag, path] = ['group.inviteExpiryGet', '/v1/groups/invite/expiry/get']
      const { state } = await store.postSignedRead(tag, base, path, () => ({
        groupId: wireId,
        ...prove((now) => inviteExpiryCanon.get(groupId, now)),
      }))
      return parseInviteExpiryState(state, tag)
    },

    /** Fails unless version and revision are still those that the caller has read. */
    async updateInviteExpiry(
      groupId: string,
      expectedVer: number,
      expectedRevision: string,
      expiryMs: number,
      selfDid: string,
    ): Promise<InviteExpiryState> {
      // Converted once, before the group is resolved. Body and signature then carry the same
      // value, which they must for the signature to fit.
      const revision = inviteExpiryRevision(expectedRevision)
      const { base, wireId, prove } = await at(groupId, selfDid)
      const [tag, path] = ['group.inviteExpiryUpdate', '/v1/groups/invite/expiry/update']
      const body = {
        groupId: wireId,
        expectedVer,
        expectedRevision: revision,
        expiry: String(expiryMs),
        ...prove((now) => inviteExpiryCanon.update(groupId, expectedVer, revision, expiryMs, now)),
      }
      // Not repeated after a network failure: the first attempt may have been applied, and a
      // second would still name the revision from before it. The caller has to read the state
      // again to learn what happened.
      const { state } = await store.postStore(tag, base, path, body, { retryNetwork: false })
      return parseInviteExpiryState(state, tag)
    },

    async joinGroup(groupId: string, ver: number): Promise<GroupMember> {
      const { session, base, wireId, prove } = await at(groupId)
      const { membership } = await store.postStore('group.join', base, '/v1/groups/join', {
        groupId: wireId,
        inviteToken: { groupId: wireId, ver },
        ...prove((now) => groupCanon.join(groupId, session.did, ver, now)),
      })
      // The store may answer without a membership. The entry is then made up from what is known
      // here: the session's own account, an active plain member, with 0 for the epoch because the
      // real one was not told.
      if (membership) return toMembership(membership)
      const memberRef = normalizeDid(session.did)
      return { groupId, memberRef, role: 'member', joinedEpoch: 0, status: 'active' }
    },

    async submitJoinApplication(
      groupId: string,
      inviteVer: number,
      memo?: string,
    ): Promise<{ ok: true }> {
      // Checked before the group is resolved, so an invite without a proper version fails without
      // a request to the store.
      if (!isVersion(inviteVer, 1)) throw new ServiceError('ERR_INVITE_INVALID')
      const { session, base, wireId, prove } = await at(groupId)
      // The applicant is the signed-in account, in the body as well as in the signature. An empty
      // memo is left out.
      await store.postStore('group.apply', base, '/v1/groups/apply', {
        application: {
          groupId: wireId,
          applicantDid: didToB64(session.did),
          source: 'invite',
          memo: memo || undefined,
        },
        inviteVer,
        ...prove((now) => groupCanon.apply(groupId, session.did, inviteVer, now)),
      })
      return { ok: true }
    },

    /** Those that nobody has decided on. */
    async listJoinApplications(groupId: string): Promise<JoinApplication[]> {
      const { base, wireId, prove } = await at(groupId)
      const path = '/v1/groups/apply/list'
      const reply = await store.postSignedRead('group.applyList', base, path, () => ({
        groupId: wireId,
        ...prove((now) => groupCanon.applyList(groupId, now)),
      }))
      // Filtered while the entries are still raw, because `JoinApplication` has no status to
      // filter by later.
      const open = asList(reply.applications).filter((value) => !isResolvedApplication(value))
      return open.map((value) => {
        const application = asRecord(value)
        // An entry that does not name its group gets the id that was asked for. Empty texts and a
        // time of 0 become undefined, so a caller need only test for presence.
        return {
          groupId: asHex(application.groupId) || groupId,
          applicantDid: didFromB64(application.applicantDid),
          memo: asText(application.memo) || undefined,
          source: asText(application.source) || undefined,
          appliedAt: asNumber(application.appliedAt) || undefined,
        }
      })
    },

    async resolveJoinApplication(
      groupId: string,
      applicantDid: string,
      approve: boolean,
    ): Promise<{ ok: true }> {
      const { base, wireId, prove } = await at(groupId)
      // `approve` stands in the body and in the signed bytes, and both must say the same. The
      // applicant is given as a DID, in the form that `listJoinApplications` returns.
      await store.postStore('group.applyResolve', base, '/v1/groups/apply/resolve', {
        groupId: wireId,
        applicantDid: didToB64(applicantDid),
        approve,
        ...prove((now) => groupCanon.applyResolve(groupId, applicantDid, approve, now)),
      })
      return { ok: true }
    },
  }
}

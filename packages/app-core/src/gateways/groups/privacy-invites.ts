/*
 * Lets the owner of a privacy group sign invite tokens, replace the current version, and read or
 * change its end. The owner proves each request with the group keys, through `asOwner`, and not
 * with the account. A change of the end needs the version and revision from an earlier read, a
 * rotation only the version. A read may also bring a proof of how the version was issued, which is
 * checked against the owner's key before its expiry is passed on.
 */
import { anonSign, anonVerify, type GroupIdentity } from '@quorl/crypto-app-sdk'
import { asRecord, asText, b64ToBytes, bytesToB64, hexToB64 } from '../../lib/index.ts'
import type { StorePorts } from '../store/index.ts'
import { anonymously } from './anonymous.ts'
import { privacyCanon } from './canonical.ts'
import { groupBase } from './group-store.ts'
import {
  type InviteExpiryState,
  inviteExpiryCanon,
  inviteExpiryMillis,
  inviteExpiryRevision,
  isVersion,
  parseInviteExpiryState,
} from './invite-expiry.ts'

/** What the owner signs for newcomers. It travels in a link. */
export interface PrivacyInviteToken {
  readonly ver: number
  /** Milliseconds, or 0 for no end. */
  readonly expiry: number
  /** In base64. */
  readonly ownerSig: string
}

const GET = 'privacyGroup.inviteExpiryGet'

/**
 * The end of the invite as the owner signed it when this version was issued. The proof is the
 * signature of that very request, so the store cannot make one up.
 */
function provenExpiry(groupId: string, ownerGk: GroupIdentity, ver: number, proof: unknown) {
  // Without `fromCreation` the proof is taken for a rotation, and without an expiry for one with
  // no end. The timestamp has no default, so a proof that lacks it fails.
  const { fromCreation = false, originalExpiry = '0', timestamp, sigOwnerAnon } = asRecord(proof)
  const signature = asText(sigOwnerAnon)
  // 64 bytes make 86 base64 digits and two pads, so alphabet and length are settled before
  // decoding.
  const sound = /^[A-Za-z0-9+/]{86}==$/.test(signature) && typeof fromCreation === 'boolean'
  if (!sound || ver === 0) throw new Error(`${GET}: invalid issuance proof`)

  const expiry = inviteExpiryMillis(originalExpiry, 'originalExpiry')
  const issuedAt = inviteExpiryMillis(timestamp, 'issuance timestamp')
  const owner = ownerGk.sign.publicKey
  // The bytes are rebuilt from the proof's own fields. A rotation signed the version it replaced,
  // so for version 5 the check uses 4.
  const signed = fromCreation
    ? privacyCanon.create(groupId, owner, ver, expiry, issuedAt)
    : privacyCanon.inviteRotate(groupId, ver - 1, expiry, issuedAt)
  const bytes = b64ToBytes(signature)
  // Encoding the bytes again refuses a second spelling of the same signature, which differs only
  // in the spare bits of its last digit.
  if (bytesToB64(bytes) !== signature || !anonVerify(owner, signed, bytes)) {
    throw new Error(`${GET}: invalid issuance signature`)
  }
  return expiry
}

export function createPrivacyInvites(store: StorePorts) {
  const { asOwner } = anonymously(store)

  return {
    /** Sends nothing: the store knows the owner's key. */
    makeInviteToken(
      ownerGk: GroupIdentity,
      groupId: string,
      ver: number,
      expiry = 0,
    ): PrivacyInviteToken {
      // The group id is signed but is not part of the token, so a link has to carry it separately.
      const signature = anonSign(ownerGk.sign.secretKey, privacyCanon.invite(groupId, ver, expiry))
      return { ver, expiry, ownerSig: bytesToB64(signature) }
    },

    /** Ends all links of the version that the caller knows. */
    async rotatePrivacyInvite(
      groupId: string,
      expectedVer: number,
      ownerGk: GroupIdentity,
    ): Promise<{ newVer: number }> {
      const [tag, path] = ['privacyGroup.inviteRotate', '/v1/privacy-groups/invite/rotate']
      // The next version must fit into 32 bits too: 4294967294 can be rotated, 4294967295 cannot.
      if (!isVersion(expectedVer) || !isVersion(expectedVer + 1)) {
        throw new Error(`${tag}: invalid expected version`)
      }
      const originalExpiry = 0
      const base = await groupBase(store, groupId)
      const body = {
        groupId: hexToB64(groupId),
        expectedVer,
        originalExpiry: String(originalExpiry),
        ...asOwner(ownerGk, (now) =>
          privacyCanon.inviteRotate(groupId, expectedVer, originalExpiry, now),
        ),
      }
      // Network retries are off: had the first request got through, a repeat would name a version
      // that is no longer current.
      const { newVer } = await store.postStore(tag, base, path, body, { retryNetwork: false })
      // From version 4 only 5 is accepted. A reply without a version fails as well.
      if (newVer !== expectedVer + 1) throw new Error(`${tag}: invalid issued version`)
      return { newVer }
    },

    async getPrivacyInviteExpiry(
      groupId: string,
      ownerGk: GroupIdentity,
    ): Promise<InviteExpiryState> {
      const base = await groupBase(store, groupId)
      const path = '/v1/privacy-groups/invite/expiry/get'
      const reply = await store.postSignedRead(GET, base, path, () => ({
        groupId: hexToB64(groupId),
        ...asOwner(ownerGk, (now) => inviteExpiryCanon.privacyGet(groupId, now)),
      }))
      // Read first, because the version in it is needed to check the proof.
      const state = parseInviteExpiryState(reply.state, GET)
      // Only undefined means that no proof came. Null goes on to the check and is refused there.
      if (reply.issuance === undefined) return state
      const originalExpiry = provenExpiry(groupId, ownerGk, state.ver, reply.issuance)
      return { ...state, originalExpiry }
    },

    /** Fails unless version and revision are still those that the caller has read. */
    async updatePrivacyInviteExpiry(
      groupId: string,
      expectedVer: number,
      expectedRevision: string,
      expiryMs: number,
      ownerGk: GroupIdentity,
    ): Promise<InviteExpiryState> {
      const [tag, path] = [
        'privacyGroup.inviteExpiryUpdate',
        '/v1/privacy-groups/invite/expiry/update',
      ]
      // The shortest form, such as '12' for '00012', goes into both the body and the signed bytes.
      const revision = inviteExpiryRevision(expectedRevision)
      const base = await groupBase(store, groupId)
      // Building the proof also checks the numbers: a version below 1 or a negative expiry throws
      // here, before the request.
      const body = {
        groupId: hexToB64(groupId),
        expectedVer,
        expectedRevision: revision,
        expiry: String(expiryMs),
        ...asOwner(ownerGk, (now) =>
          inviteExpiryCanon.privacyUpdate(groupId, expectedVer, revision, expiryMs, now),
        ),
      }
      const { state } = await store.postStore(tag, base, path, body, { retryNetwork: false })
      return parseInviteExpiryState(state, tag)
    },
  }
}

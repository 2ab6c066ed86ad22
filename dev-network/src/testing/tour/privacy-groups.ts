/*
 * Leads a group whose members are known only by their keys from creation to dissolution, as
 * requests with expected answers. Owner and guest sign with keys made for this run, and each
 * signature goes into a field named for its role. The steps share one group and must keep their
 * order: the guest joins, leaves, joins again with a rotated invitation and is removed, and the
 * epochs count along.
 */
import { generateSignerKey, type KeyPair } from '@quorl/crypto-app-sdk'
import { expect } from 'vitest'
import { base64, hex } from '../../lib/bytes.ts'
import type { Json } from '../../lib/json.ts'
import { b64, n, type Step, sign, TS, timestamp } from './steps.ts'

/**
 * The address below is the hash of this id, so neither can change alone.
 */
const G = '88'.repeat(16)
/** SHA-256 of "group" and the id. */
const ADDRESS = '61331b8b7dda6b407201d7078011ba6f3779ce6c481443d8ad76be941944d04d'
const TAG = '7a'.repeat(16)
const FAR = 2_000_000_000_000
const groupId = b64(G)
/**
 * New in each run, and the only identity that the two have here. Signed texts take the public keys
 * in hex, bodies in base64.
 */
const [ownerKey, guestKey] = [generateSignerKey(), generateSignerKey()]
const [OWNER, GUEST] = [hex(ownerKey.publicKey), hex(guestKey.publicKey)]
const [ownerAnon, signPub] = [base64(ownerKey.publicKey), base64(guestKey.publicKey)]
const boxPub = b64('b0'.repeat(32))

const anybody = (path: string, fields: Json, answer: Json): Step => ({
  path: `/v1/privacy-groups/${path}`,
  at: ADDRESS,
  body: { groupId, ...fields },
  answer,
})

/**
 * `proof` is the name of the field for the signature. TS is added to the signed text here, so
 * callers must not write it themselves.
 */
const by =
  (key: KeyPair, proof: string) =>
  (path: string, bytes: string, fields: Json = {}, answer: Json = {}): Step =>
    anybody(path, { ...fields, timestamp, [proof]: sign(key, `${bytes} ${TS}`) }, answer)
const [owner, guest] = [by(ownerKey, 'sigOwnerAnon'), by(guestKey, 'anonSig')]

/**
 * The test knows no value to expect, so any string will do.
 */
const pseudonym = expect.any(String)

/**
 * The owner's signature covers group, version and expiry but no timestamp, so it is made here and
 * not through `owner`. Version 1 is registered twice in a row, and the roster after it still
 * counts two members at revision 2: the repeat adds nothing.
 */
function register(ver: number): Step {
  const ownerSig = sign(ownerKey, `privacy-group-invite:v1 ${G} ${n(ver)} ${n(FAR)}`)
  const inviteToken = { groupId, ver, expiry: String(FAR), ownerSig }
  return anybody('members/register', { signPub, boxPub, inviteToken }, { pseudonym })
}

/**
 * Asked before the guest has registered, it answers with an empty list; afterwards it shows owner
 * and guest.
 */
const roster = (answer: Json): Step =>
  guest('roster', `privacy-group-roster:v1 ${G}`, { requesterSignPub: signPub }, answer)

/**
 * Kept as constants because `issued` must rebuild the signature of the same request. The numbers
 * are the invitation's version and its original expiry, as in the bodies. A rotation names the
 * version that it replaces, so 1 leads to `newVer` 2.
 */
const CREATION = `privacy-group-create:v2 ${G} ${OWNER} ${n(1)} ${n(0)}`
const ROTATION = `privacy-group-invite-rotate:v2 ${G} ${n(1)} ${n(0)}`

/**
 * The store should hand back the owner's signature from the creation or rotation that issued this
 * version. After the rotation, state is again `found: false` with revision 0: the expiry set for
 * version 1 doesn't pass to version 2.
 */
const issued = (ver: number, bytes: string, fromCreation?: true): Step =>
  owner(
    'invite/expiry/get',
    `privacy-group-invite-expiry-get:v1 ${G}`,
    {},
    {
      state: { ver, found: false, expiry: '0', revision: '0' },
      issuance: {
        fromCreation,
        originalExpiry: '0',
        timestamp,
        sigOwnerAnon: sign(ownerKey, `${bytes} ${TS}`),
      },
    },
  )

/**
 * The owner joins at epoch 1 and the guest at 2. Leaving keeps 2, the second registration makes 3,
 * the removal 4 and the new key 5.
 */
const active = { groupId, pseudonym, status: 'MEMBER_STATUS_ACTIVE' }
/**
 * Sent with the update and expected at the end, where 'band' has taken the place of 'choir'.
 */
const about = { name: 'band', avatarUrl: '', announcementEnc: b64('a0'), metaVersion: '1' }

/** A group whose owner and guest show no account in any request. */
export const privacyGroupSteps: Step[] = [
  owner(
    'create',
    CREATION,
    {
      group: { groupId, ownerAnon, name: 'choir', memberCap: 500, inviteVer: 1 },
      originalExpiry: '0',
    },
    { groupId, groupAddr: b64(ADDRESS) },
  ),
  issued(1, CREATION, true),
  roster({ members: [] }),
  register(1),
  register(1),
  roster({
    members: [
      { ...active, signPub: ownerAnon, joinedEpoch: 1 },
      { ...active, signPub, boxPub, joinedEpoch: 2 },
    ],
    count: 2,
    membersRevision: '2',
  }),
  anybody('members/check', { signPub: ownerAnon }, { exists: false, keyEpoch: 2 }),
  {
    path: '/v1/push/bind/put',
    at: ADDRESS,
    body: {
      bind: {
        groupAddr: b64(ADDRESS),
        groupId,
        signPub,
        devTag: b64(TAG),
        encToken: b64('70'),
        homeHint: '1',
        ver: '3',
        notAfter: String(FAR),
      },
      sigSigner: sign(guestKey, `push-bind-put:v1 ${ADDRESS} ${GUEST} ${TAG} ${n(3)}`),
      timestamp,
    },
    answer: {},
  },
  guest('leave', `privacy-group-leave:v1 ${G}`, { signPub }, { updatedEpoch: 2 }),

  owner(
    'invite/expiry/update',
    `privacy-group-invite-expiry-update:v1 ${G} ${n(1)} ${n(0)} ${n(FAR)}`,
    { expectedVer: 1, expectedRevision: '0', expiry: String(FAR) },
    { state: { ver: 1, found: true, expiry: String(FAR), revision: '1' } },
  ),
  owner('invite/rotate', ROTATION, { expectedVer: 1, originalExpiry: '0' }, { newVer: 2 }),
  issued(2, ROTATION),
  register(2),
  owner(
    'members/update',
    `privacy-group-member-update:v1 ${G} ${GUEST} 02`,
    { targetSignPub: signPub, op: 'MEMBERSHIP_OP_REMOVE' },
    { updatedEpoch: 4 },
  ),
  owner(
    'members/update',
    `privacy-group-rekey:v1 ${G}`,
    { op: 'MEMBERSHIP_OP_REKEY', keyEpoch: '4' },
    { updatedEpoch: 5 },
  ),
  anybody(
    'members/check',
    { signPub },
    { exists: false, status: 'MEMBER_STATUS_REMOVED', keyEpoch: 5 },
  ),

  owner('update', `privacy-group-update:v1 ${G}`, about),
  owner('dissolve', `privacy-group-dissolve:v1 ${G}`),
  anybody(
    'get',
    {},
    {
      found: true,
      group: {
        ...about,
        ownerAnon,
        keyEpoch: 5,
        inviteVer: 2,
        muteAllUntil: '0',
        status: 'GROUP_STATUS_DISSOLVED',
      },
    },
  ),
]

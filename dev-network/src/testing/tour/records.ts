import { A, alice, B, b64, bob, n, type Step, TS, timestamp } from './steps.ts'

/** SHA-256 of the two DIDs in ascending order: the address of their conversation too. */
export const BOTH = '796e92d22ec7c031a60f113d5bb45c78bec9e0e47cf6b75959f3d89e38a716c9'
/** SHA-256 of Alice's DID. */
const ALICE_ALONE = '76d5e8fad94d2b26d9c7616cdd06550741a41b3ef549c700ba945eeec0759e8e'
const GID = '77'.repeat(16)

const ownerDid = b64(A)
const settings = { settingsEnc: b64('5e'), notifyOn: true, notifyDm: false, version: '1' }
const pref = { sessionAddr: b64(BOTH), pinned: true, readWm: '9', version: '1' }
const note = { encryptedGroupDescription: b64('0102') }
const noted = { ...pref, ...note, version: '3', ownerSeq: '3' }
const profile = { did: b64(A), nickname: 'Alice', avatarUrl: 'picture', version: '5' }
const renamed = { found: true, profile: { ...profile, nickname: '', version: '6' } }
const edge = { ownerDid, peerDid: b64(B), state: 'RELATION_STATE_SINGLE', remarkEnc: b64('4e') }
const block = { ownerDid, blockedDid: b64(B) }
const prefs = {
  ownerDid,
  whoCanMsg: 'PRIVACY_SCOPE_ALLOWLIST',
  msgAllowlist: [b64(B)],
  version: '0',
}
const presence = { subjectDid: b64(A), lastSeenTs: timestamp, coarseSeen: 'COARSE_SEEN_RECENT' }
const seen = { coarseSeen: 'COARSE_SEEN_RECENT', visible: true }
const normal = { ownerDid, groupId: b64(GID), role: 'MEMBER_ROLE_MEMBER' }
const privacy = { ownerDid, groupId: b64(GID), signPub: b64(BOTH), boxPub: b64(BOTH) }

const strangers = (...dids: string[]) =>
  alice.asks(
    '/v1/relations/stranger',
    `relations-stranger:v1 ${A} ${TS}`,
    { did: b64(A) },
    { strangerList: dids.map(b64) },
  )

const bobSees = (answer: Step['answer']) =>
  bob.asks('/v1/presence/get', `presence-get:v1 ${A} ${TS}`, { subjectDid: b64(A) }, answer, A)

/** What an account keeps at its store. Bob has written to Alice before. */
export const recordSteps: Step[] = [
  alice.asks('/v1/settings/get', `settings-get:v1 ${A} ${TS}`, { ownerDid }, { found: false }),
  alice.asks('/v1/settings/put', `settings-put:v1 ${A} ${n(1)} ${TS}`, { ownerDid, settings }),
  alice.asks(
    '/v1/settings/get',
    `settings-get:v1 ${A} ${TS}`,
    { ownerDid },
    { found: true, settings },
  ),

  alice.asks('/v1/conv-prefs/put', `conv-pref-put:v1 ${A} ${BOTH} ${n(1)} ${TS}`, {
    ownerDid,
    pref,
  }),
  alice.asks('/v1/conv-prefs/put', `conv-pref-put:v2 ${A} ${BOTH} ${n(2)} ${TS} 0102`, {
    ownerDid,
    pref: { ...pref, ...note, version: '2' },
  }),
  alice.asks('/v1/conv-prefs/put', `conv-pref-put:v1 ${A} ${BOTH} ${n(3)} ${TS}`, {
    ownerDid,
    pref: { ...pref, version: '3' },
  }),
  alice.asks(
    '/v1/conv-prefs/get',
    `conv-pref-get:v1 ${A} ${BOTH} ${TS}`,
    { ownerDid, sessionAddr: b64(BOTH) },
    { found: true, pref: noted },
  ),
  alice.asks(
    '/v1/conv-prefs/list',
    `conv-pref-list:v1 ${A} ${n(2)} ${TS}`,
    { ownerDid, sinceOwnerSeq: '2', limit: 100 },
    { prefs: [noted], reachedEnd: true, maxOwnerSeq: '3' },
  ),

  alice.asks('/v1/profile/put', `profile-put:v1 ${A} ${n(5)}`, { profile }),
  alice.asks('/v1/profile/put', `profile-put:v1 ${A} ${n(6)}`, {
    profile: { did: b64(A), nickname: '', version: '6' },
  }),
  { path: '/v1/profile/get', at: A, body: { did: b64(A) }, answer: renamed },
  {
    path: '/v1/profile/batch-get',
    at: A,
    body: { dids: [b64(GID), b64(A)] },
    answer: {
      views: [
        { did: b64(GID), found: false },
        { did: b64(A), ...renamed },
      ],
    },
  },

  alice.asks('/v1/presence/put', `presence-put:v1 ${A} 02`, { presence }, { updatedAt: timestamp }),
  bobSees({ coarseSeen: 'COARSE_SEEN_UNSPECIFIED', visible: false }),
  strangers(B),
  alice.asks(
    '/v1/relations/upsert',
    `relation-upsert:v1 ${A} ${B} 01`,
    { edge },
    { updatedAt: timestamp },
  ),
  strangers(),
  bobSees(seen),
  bob.asks(
    '/v1/presence/batch-get',
    `presence-batch-get:v1 ${ALICE_ALONE} ${TS}`,
    { subjectDids: [b64(A)] },
    { views: [{ subjectDid: b64(A), ...seen }] },
    A,
  ),
  alice.asks(
    '/v1/relations/list',
    `relations-list:v1 ${A} ${TS}`,
    { ownerDid },
    { edges: [{ ...edge, updatedAt: timestamp }] },
  ),
  alice.asks('/v1/relations/remove', `relation-remove:v1 ${A} ${B} ${TS}`, {
    ownerDid,
    peerDid: b64(B),
  }),
  strangers(B),

  alice.asks(
    '/v1/blocks/put',
    `block-put:v1 ${A} ${B}`,
    { entry: block },
    { createdAt: timestamp },
  ),
  alice.asks(
    '/v1/blocks/list',
    `blocks-list:v1 ${A} ${TS}`,
    { ownerDid, limit: 100 },
    { entries: [{ blockedDid: b64(B), createdAt: timestamp }] },
  ),
  alice.asks('/v1/blocks/remove', `block-remove:v1 ${A} ${B}`, block),
  alice.asks('/v1/blocks/list', `blocks-list:v1 ${A} ${TS}`, { ownerDid }, { entries: [] }),

  alice.asks('/v1/privacy/put', `privacy-put:v1 ${A} ${n(0)}`, { prefs }, { version: '0' }),
  alice.asks('/v1/privacy/get', `privacy-get:v1 ${A} ${TS}`, { ownerDid }, { found: true, prefs }),

  alice.asks('/v1/my-groups/upsert', `my-group-upsert:v1 ${A} ${GID} ${TS}`, { normal }),
  alice.asks('/v1/my-groups/upsert', `my-group-upsert:v1 ${A} ${GID} ${TS}`, {
    privacy: { ...privacy, joinedAt: '7', myGkEnc: b64('6b') },
  }),
  alice.asks('/v1/my-groups/upsert', `my-group-upsert:v1 ${A} ${GID} ${TS}`, { privacy }),
  alice.asks(
    '/v1/my-groups/list',
    `my-group-list:v1 ${A} ${TS}`,
    { ownerDid },
    {
      normal: [{ ...normal, rev: '1' }],
      privacy: [{ ...privacy, joinedAt: '7', myGkEnc: b64('6b'), rev: '2' }],
    },
  ),
  alice.asks(
    '/v1/my-groups/delete',
    `my-group-delete:v1 ${A} ${GID} 02 ${n(2)} ${TS}`,
    { ownerDid, groupId: b64(GID), groupType: 'GROUP_TYPE_PRIVACY', expectRev: '2' },
    { deleted: true },
  ),
]

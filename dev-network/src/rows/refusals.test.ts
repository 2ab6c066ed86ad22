/*
 * Plays a tour of requests against a network, then sends requests that each break one rule and
 * compares status and code with what is expected. The helpers build a step from a path, the text
 * to be signed and a body, with the version written into both. The whole state is serialized
 * before and after the cases, so a refusal that had already written something would show.
 */
import { expect, it } from 'vitest'
import type { Json } from '../lib/json.ts'
import { serializeState } from '../snapshot.ts'
import { G, guest, owner } from '../testing/tour/groups.ts'
import { startTour } from '../testing/tour/index.ts'
import { writeName } from '../testing/tour/other-services.ts'
import { BOTH } from '../testing/tour/records.ts'
import { A, alice, B, b64, bob, n, type Step, TS } from '../testing/tour/steps.ts'

/**
 * Bodies carry ids in base64, while the texts to be signed take A and G as they stand.
 */
const [ownerDid, groupId] = [b64(A), b64(G)]

/**
 * The default version 2 is above the stored 1. Cases about a bad field are thus refused for that
 * field and not for a stale version.
 */
const settings = (fields: Json, version = 2) =>
  alice.asks('/v1/settings/put', `settings-put:v1 ${A} ${n(version)} ${TS}`, {
    settings: { ...fields, version: String(version) },
    ownerDid,
  })

/**
 * The version has no default here, because both cases use the stored 6: the same content again is
 * accepted, while another nickname is refused.
 */
const profile = (fields: Json, version: number) =>
  alice.asks('/v1/profile/put', `profile-put:v1 ${A} ${n(version)}`, {
    profile: { did: ownerDid, ...fields, version: String(version) },
  })

/**
 * The record as the tour stored it. Unlike the profile, it is refused when sent again unchanged,
 * so the two rules are tested side by side.
 */
const privacy = {
  ownerDid,
  whoCanMsg: 'PRIVACY_SCOPE_ALLOWLIST',
  msgAllowlist: [b64(B)],
  version: '0',
}

/** Each would be sound but for one thing, in the state that the tour leaves. */
const CASES: [string, Step, string][] = [
  [
    'settings of the stored version',
    settings({ settingsEnc: b64('5e'), notifyOn: true, notifyDm: false }, 1),
    '412 ERR_STALE_VERSION',
  ],
  [
    'a preference of an older version',
    alice.asks('/v1/conv-prefs/put', `conv-pref-put:v1 ${A} ${BOTH} ${n(2)} ${TS}`, {
      ownerDid,
      pref: { sessionAddr: b64(BOTH), version: '2' },
    }),
    '412 ERR_STALE_VERSION',
  ],
  [
    'the stored privacy record again',
    alice.asks('/v1/privacy/put', `privacy-put:v1 ${A} ${n(0)}`, { prefs: privacy }),
    '412 ERR_STALE_VERSION',
  ],
  ['the stored profile again', profile({ nickname: '' }, 6), '200'],
  [
    'another profile of the stored version',
    profile({ nickname: 'Eve' }, 6),
    '412 ERR_STALE_VERSION',
  ],
  [
    'a description of the stored version',
    owner('update', `group-update:v1 ${G} 00`, { name: 'runs', metaVersion: '1' }),
    '412 ERR_STALE_VERSION',
  ],
  [
    'a new key for a past epoch',
    owner('members/update', `group-rekey:v1 ${G}`, { op: 'MEMBERSHIP_OP_REKEY', keyEpoch: 3 }),
    '412 FAILED_PRECONDITION',
  ],
  [
    'an invite that skips a version',
    owner('invite/put', `group-invite-put:v1 ${G} ${n(3)}`, { token: { groupId, ver: 3 } }),
    '412 ERR_STALE_VERSION',
  ],
  [
    'an expiry for a past revision',
    owner('invite/expiry/update', `group-invite-expiry-update:v1 ${G} ${n(1)} ${n(0)} ${n(0)}`, {
      expectedVer: 1,
      expectedRevision: '0',
      expiry: '0',
    }),
    '412 ERR_STALE_VERSION',
  ],

  ['a misspelt field', settings({ notifyDM: true }), '400 ERR_BAD_REQUEST'],
  ['a switch that is a text', settings({ notifyOn: 'true' }), '400 ERR_BAD_REQUEST'],
  ['sealed bytes that are no base64', settings({ settingsEnc: '5e5' }), '400 ERR_BAD_REQUEST'],
  [
    'a change of members without an operation',
    owner('members/update', `group-member-update:v1 ${G} ${B} 00 00`, { memberDid: b64(B) }),
    '400 ERR_BAD_REQUEST',
  ],
  ['a claim that is cut inside its name', writeName('claim', '7f41'), '400 ERR_BAD_REQUEST'],
  ['a claim without a name', writeName('claim', '00'), '400 ERR_BAD_REQUEST'],
  ['a release with a name', writeName('release', '0141'), '400 ERR_BAD_REQUEST'],

  [
    "an entry for another account's group index",
    alice.asks('/v1/my-groups/upsert', `my-group-upsert:v1 ${B} ${G} ${TS}`, {
      normal: { ownerDid: b64(B), groupId },
    }),
    '403 ERR_FORBIDDEN',
  ],
  [
    'a member who dissolves the group',
    guest('dissolve', `group-dissolve:v1 ${G}`),
    '403 ERR_NOT_OWNER',
  ],
  [
    'a mute for a stranger',
    owner('mute/set', `group-mute:v1 ${G} ${G} ${n(1)}`, { member: groupId, until: '1' }),
    '403 ERR_NOT_MEMBER',
  ],
  [
    'the invite of another group',
    guest('join', `group-join:v1 ${G} ${B} ${n(1)}`, {
      inviteToken: { groupId: ownerDid, ver: 1 },
    }),
    '400 ERR_INVITE_INVALID',
  ],
  [
    'prekeys for the device of another signer',
    alice.asks('/v1/users/prekeys', `opk:v1 ${TS}`, { did: ownerDid, deviceId: groupId }),
    '403 ERR_FORBIDDEN',
  ],
  [
    'a question at the wrong store',
    bob.asks('/v1/privacy/get', `privacy-get:v1 ${B} ${TS}`, { ownerDid: b64(B) }, {}, A),
    '421 ERR_WRONG_SHARD',
  ],
]

// One test for all the cases, since they share one network and the comparison of states at the end
// covers them together. The longer timeout leaves room for the tour.
it('holds to its versions, forms and rights, and changes nothing where it refuses', {
  timeout: 30_000,
}, async () => {
  const { net, steps, senderFor } = await startTour()
  // Steps that dissolve or revoke are left out: after them, cases could be refused for that and
  // not for the reason they name. The rest run one at a time, as the state depends on their order.
  for (const step of steps.filter(({ path }) => !/dissolve|revoke/.test(path))) {
    await (await senderFor(step))(step.body)
  }
  // Taken after the tour, so that only what the cases do can make a difference.
  const before = serializeState(net.state)

  // The cases run in turn against the same state. None depends on an earlier one, as long as each
  // leaves the state as it was.
  for (const [what, step, outcome] of CASES) {
    const { status, body } = await (await senderFor(step))(step.body)
    // Some services wrap the error in a record and others answer with it flat, so the code is
    // looked for in both places. A success has no code, and trimming leaves just 200.
    const { code = '' } = (body.error ?? body) as Json
    // A soft expectation lets the loop go on after a mismatch, so one run shows every case that
    // differs, each under its own description.
    expect.soft(`${status} ${code}`.trim(), what).toBe(outcome)
  }
  // This covers the accepted case too: storing the same profile again must leave no trace.
  expect(serializeState(net.state)).toBe(before)
})

/*
 * Runs the group gateways over a scripted store that gives prepared replies and records the bodies
 * it is sent. Three tables come first: what is read from sparse replies, what is written, and what
 * is refused before anything is sent. After them come the end of an invite with its proof, the
 * caching of rosters, and the exact bytes that members sign. The cases share one group id, one
 * other account and one set of group keys, but each builds its own store.
 */
import { createHash } from 'node:crypto'
import { anonSign, generateGroupIdentity } from '@quorl/crypto-app-sdk'
import { describe, expect, it } from 'vitest'
import { hexToB64 as b64, bytesToB64, type JsonRecord } from '../../lib/index.ts'
import { type Gateways, gatewaysOver } from '../testing/gateways.ts'
import { NOW, OWN_DID, scriptedStore } from '../testing/scripted-store.ts'
import { createGroupGateway, createPrivacyGroupGateway, privacyCanon } from './index.ts'

/**
 * Sixteen bytes in hex. The expected index entry further down writes the own account as
 * `b64(GROUP)` too, so `OWN_DID` has to carry the same digits.
 */
const GROUP = '0a'.repeat(16)
const PEER = `did:vq:${'0c'.repeat(16)}`
/**
 * The keys are new on each run, so expected values are computed from them and cannot be written
 * out.
 */
const gk = generateGroupIdentity()

type Call = (gateways: Gateways) => Promise<unknown>

/**
 * The defaults for the shared part of a record when the wire has none of its fields. Undefined
 * fields need no mention, since `toEqual` treats them as absent.
 */
const nothingAbout = { name: '', keyEpoch: 0, inviteVer: 0, muteAllUntil: 0, metaVersion: 0 }

// Each row holds a title, a call, the reply and the expected result. A rekey from epoch 4 that is
// answered without an epoch counts as 5, while a join at version 1 without a membership starts at
// epoch 0. Of the two applications the approved one is dropped, and the other loses its empty memo
// and takes its group id from the request.
it.each<[string, Call, JsonRecord, unknown]>([
  [
    'a group',
    ({ getGroup }) => getGroup(GROUP),
    { found: true, group: { ownerDid: b64('0c'.repeat(16)), status: 'DISSOLVED' } },
    { ...nothingAbout, groupId: GROUP, ownerDid: PEER, memberCap: 0, dissolved: true },
  ],
  ['a group that is only found', ({ getGroup }) => getGroup(GROUP), { found: true }, null],
  [
    'a privacy group',
    ({ getPrivacyGroup }) => getPrivacyGroup(GROUP),
    { found: true, group: {} },
    { ...nothingAbout, dissolved: false },
  ],
  ['a new key without its epoch', ({ rekeyGroup }) => rekeyGroup(GROUP, 4), {}, { newEpoch: 5 }],
  [
    'a way in without a membership',
    ({ joinGroup }) => joinGroup(GROUP, 1),
    {},
    { groupId: GROUP, memberRef: OWN_DID, role: 'member', joinedEpoch: 0, status: 'active' },
  ],
  [
    'applications',
    ({ listJoinApplications }) => listJoinApplications(GROUP),
    { applications: [{ status: 'approved' }, { applicantDid: b64('0c'.repeat(16)), memo: '' }] },
    [{ groupId: GROUP, applicantDid: PEER }],
  ],
  [
    'an entry of the index',
    ({ listMyGroups }) => listMyGroups(OWN_DID),
    { normal: [{ groupId: b64(GROUP) }] },
    [{ groupId: GROUP, role: 'member', joinedAt: 0, rev: '0' }],
  ],
])('reads what is there: %s', async (_, call, reply, result) => {
  expect(await call(gatewaysOver(scriptedStore(reply).store))).toEqual(result)
})

/**
 * These fields are present but undefined. The expected body shows that they are not sent, except
 * `avatarUrl`, which goes out as an empty text.
 */
const NOTHING = {
  avatarUrl: undefined,
  descriptionEnc: undefined,
  announcementEnc: undefined,
  metaVersion: undefined,
}

// A mute of -5 is written as '0'. An expiry of 0 and a joining time of 0 are left out altogether.
it.each<[string, Call, JsonRecord]>([
  [
    'a mute of everyone',
    ({ setGroupMute }) => setGroupMute(GROUP, null, -5),
    { groupId: b64(GROUP), until: '0' },
  ],
  [
    'an invite that never ends',
    ({ registerAnonMember }) =>
      registerAnonMember(GROUP, gk, { ver: 1, expiry: 0, ownerSig: 'YQ==' }),
    {
      groupId: b64(GROUP),
      signPub: bytesToB64(gk.sign.publicKey),
      boxPub: bytesToB64(gk.box.publicKey),
      inviteToken: { groupId: b64(GROUP), ver: 1, ownerSig: 'YQ==' },
    },
  ],
  [
    'a privacy group without a picture',
    ({ updatePrivacyGroup }) =>
      updatePrivacyGroup({ ...NOTHING, groupId: GROUP, name: 'Ants' }, gk),
    { groupId: b64(GROUP), name: 'Ants', avatarUrl: '' },
  ],
  [
    'an entry of the index',
    ({ upsertMyGroupRef }) =>
      upsertMyGroupRef({ ownerDid: OWN_DID, groupId: GROUP, role: 'owner', joinedAt: 0 }),
    { normal: { ownerDid: b64(GROUP), groupId: b64(GROUP), role: 'MEMBER_ROLE_OWNER' } },
  ],
])('writes nothing more than there is to say: %s', async (_, call, fields) => {
  const { store, bodies } = scriptedStore()
  await call(gatewaysOver(store))
  // The proof fields depend on time and keys, so they are taken off before the rest is compared.
  const { grant: _g, sigSigner: _s, sigOwnerAnon: _o, timestamp: _t, ...body } = bodies[0]
  expect(body).toEqual(fields)
})

// The limits are hit from just outside. 2 ** 32 is one above the largest version, and 2 ** 32 - 1
// is itself valid but has no successor to rotate to. Version 0 can be read but not changed.
// `GROUP.slice(1)` leaves 31 hex digits, which are not whole bytes, and 2n ** 64n needs a 65th
// bit.
it.each<[string, Call, string]>([
  [
    'another account',
    ({ getInviteExpiry }) => getInviteExpiry(GROUP, PEER),
    'group-invite: ERR_IDENTITY_CHANGED',
  ],
  [
    'the index of another account',
    ({ upsertMyGroupRef }) => upsertMyGroupRef({ ownerDid: PEER, groupId: GROUP, role: 'member' }),
    'ERR_STALE_SESSION',
  ],
  [
    'an application to no version',
    ({ submitJoinApplication }) => submitJoinApplication(GROUP, 2 ** 32),
    'ERR_INVITE_INVALID',
  ],
  [
    'a change of no version',
    ({ updateInviteExpiry }) => updateInviteExpiry(GROUP, 0, '0', 0, OWN_DID),
    'invite-expiry: invalid ver/expiry',
  ],
  [
    'a change of no revision',
    ({ updatePrivacyInviteExpiry }) => updatePrivacyInviteExpiry(GROUP, 1, '-1', 0, gk),
    'invite-expiry: invalid revision',
  ],
  [
    'a change in no group',
    ({ getPrivacyInviteExpiry }) => getPrivacyInviteExpiry(GROUP.slice(1), gk),
    'invite-expiry: invalid groupId',
  ],
  [
    'the last version',
    ({ rotatePrivacyInvite }) => rotatePrivacyInvite(GROUP, 2 ** 32 - 1, gk),
    'privacyGroup.inviteRotate: invalid expected version',
  ],
  [
    'a revision of 65 bits',
    ({ deleteMyGroupRef }) =>
      deleteMyGroupRef({
        ownerDid: OWN_DID,
        groupId: GROUP,
        groupType: 'normal',
        expectRev: String(2n ** 64n),
      }),
    'myGroup.delete: invalid revision',
  ],
])('sends nothing for %s', async (_, call, message) => {
  const { store, bodies } = scriptedStore()
  await expect(call(gatewaysOver(store))).rejects.toThrow(message)
  // No body was recorded, so the check came before the request and not from a reply.
  expect(bodies).toEqual([])
})

describe('the end of an invite', () => {
  // What an empty state record is read as: each missing field takes its default.
  const none = { ver: 0, found: false, expiry: 0, revision: '0' }

  // An expiry becomes a number, so 2 ** 53 - 1 is the most it can be. A revision stays text, so 2
  // ** 64 - 1 passes undamaged and '00012' is shortened to '12'.
  it.each([
    [{}, none],
    [
      { expiry: '9007199254740991', revision: '00012' },
      { ...none, expiry: 2 ** 53 - 1, revision: '12' },
    ],
    [{ revision: '18446744073709551615' }, { ...none, revision: '18446744073709551615' }],
  ])('is read from %j', async (state, result) => {
    const { getInviteExpiry } = createGroupGateway(scriptedStore({ state }).store)
    expect(await getInviteExpiry(GROUP, OWN_DID)).toEqual(result)
  })

  // A missing field has a default, but a field of the wrong type or range is refused: `{}` is
  // read, `{ ver: '1' }` is not. The long numbers are 2 ** 53 and 2 ** 64, each one past its
  // limit.
  it.each([
    [undefined],
    [null],
    [[]],
    [{ ver: '1' }],
    [{ ver: 2 ** 32 }],
    [{ found: 1 }],
    [{ expiry: 5 }],
    [{ expiry: '9007199254740992' }],
    [{ revision: '1e3' }],
    [{ revision: '18446744073709551616' }],
  ])('is not made up from %j', async (state) => {
    const { getInviteExpiry } = createGroupGateway(scriptedStore({ state }).store)
    // Whatever was wrong, the caller gets this one code and message. The detail goes only to the
    // warning in the log.
    await expect(getInviteExpiry(GROUP, OWN_DID)).rejects.toMatchObject({
      code: 'ERR_INVITE_EXPIRY_RESPONSE',
      message: 'group.inviteExpiryGet: invalid invite expiry response',
    })
  })

  // The expiry '7' and the time `NOW` must equal those inside `signed`, because the check rebuilds
  // the signed bytes from these fields.
  const proofOf = (signed: Uint8Array, more: JsonRecord = {}) => ({
    originalExpiry: '7',
    timestamp: String(NOW),
    sigOwnerAnon: bytesToB64(anonSign(gk.sign.secretKey, signed)),
    ...more,
  })
  // Both proofs issue version 5. A creation signs that version itself, a rotation signs the one it
  // replaces, 4.
  const created = proofOf(privacyCanon.create(GROUP, gk.sign.publicKey, 5, 7, NOW))
  const rotated = proofOf(privacyCanon.inviteRotate(GROUP, 4, 7, NOW))
  const next = (digit: string) => String.fromCharCode(digit.charCodeAt(0) + 1)
  // A signature of 64 bytes takes 86 base64 digits, and the last digit carries 2 bits of data and
  // 4 spare ones. The next digit, such as B for A, therefore decodes to the same bytes from a
  // different text.
  const spareBits = rotated.sigOwnerAnon.replace(/(.)==$/, (_, last) => `${next(last)}==`)

  // A number is the expiry that must be proven, a text is the last word of the error. The row 'a
  // creation that was none' lacks `fromCreation`, so its signature is checked against the bytes of
  // a rotation and fails.
  it.each<[string, unknown, number | string]>([
    ['the rotation that issued it', rotated, 7],
    ['the creation of the group', { ...created, fromCreation: true }, 7],
    ['another rotation', { ...rotated, originalExpiry: '8' }, 'signature'],
    ['a creation that was none', created, 'signature'],
    ['a signature in another writing', { ...rotated, sigOwnerAnon: spareBits }, 'signature'],
    ['nothing', null, 'proof'],
    ['a longer signature', { ...rotated, sigOwnerAnon: `A${rotated.sigOwnerAnon}` }, 'proof'],
    ['an unclear origin', { ...rotated, fromCreation: 'no' }, 'proof'],
  ])('in a privacy group is proven by %s', async (_, issuance, outcome) => {
    const { store } = scriptedStore({ state: { ver: 5 }, issuance })
    // Not awaited yet, since some rows expect a value and the others a rejection.
    const state = createPrivacyGroupGateway(store).getPrivacyInviteExpiry(GROUP, gk)
    if (typeof outcome === 'number') {
      expect(await state).toMatchObject({ ver: 5, originalExpiry: outcome })
    } else {
      const message = `privacyGroup.inviteExpiryGet: invalid issuance ${outcome}`
      await expect(state).rejects.toThrow(message)
    }
  })
})

// Each read asks the store again. The revision in the reply decides whether the list already held
// is handed back, replaced, or defended against an older one.
describe('a roster', () => {
  const member = { memberDid: b64('0c'.repeat(16)), signPub: b64('0c'.repeat(32)) }
  const page = (membersRevision: unknown, more: JsonRecord = {}) => ({
    members: [{ ...member, ...more }],
    membersRevision,
  })

  /** A device that reads one roster again and again. */
  function reader(...pages: JsonRecord[]) {
    const { store, session } = scriptedStore(...pages)
    // Tests change this object between reads. The two functions below look at it on each call, so
    // a new time or key takes effect at once.
    const device = { signerPub: session.signerPub, now: NOW }
    const requireSession = async () => ({ ...session, signerPub: device.signerPub })
    const serverTimeNow = () => device.now
    const groups = gatewaysOver({ ...store, requireSession, serverTimeNow })
    return { ...groups, device }
  }

  it('stays the same list until somebody changes it', async () => {
    // `toBe` compares identity: the second '9' must return the very same array, and '10' a new
    // one.
    const { listMembers, cachedGroupMembers } = reader(page('9'), page('9'), page('10'), {})
    const first = await listMembers(GROUP)
    expect(await listMembers(GROUP)).toBe(first)
    const second = await listMembers(GROUP)
    expect(second).not.toBe(first)
    // The DID is passed with its hex in capitals and must still find the entry.
    expect(cachedGroupMembers(GROUP, OWN_DID.toUpperCase().replace('DID:VQ', 'did:vq'))).toBe(
      second,
    )
    // The elements are evaluated in order, so the cache is looked at after the empty reply was
    // read. That reply empties the cached list too.
    expect([await listMembers(GROUP), cachedGroupMembers(GROUP, OWN_DID)]).toEqual([[], []])
  })

  // The revision stays '9' throughout, so only the clock can cause the change. The mute ends at
  // NOW + 5: one millisecond earlier the old list still holds, and at that moment it no longer
  // does.
  it('is read anew once a mute in it has ended', async () => {
    const { listMembers, device } = reader(page('9', { muteUntil: String(NOW + 5) }))
    const muted = await listMembers(GROUP)
    device.now = NOW + 4
    expect(await listMembers(GROUP)).toBe(muted)
    device.now = NOW + 5
    expect(await listMembers(GROUP)).not.toBe(muted)
  })

  // Zero, 21 digits, 2 ** 64, a number instead of text, and nothing at all: with none of these may
  // two equal replies share one array.
  it.each([['0'], ['1'.repeat(21)], ['18446744073709551616'], [9], [undefined]])(
    'is read anew when the store counts no changes: %j',
    async (revision) => {
      const { listMembers } = reader(page(revision))
      expect(await listMembers(GROUP)).not.toBe(await listMembers(GROUP))
    },
  )

  it('never goes back, except for another device key', async () => {
    // Revisions compare as numbers. As texts, '9' would sort after '10' and pass for newer.
    const { listMembers, cachedGroupMembers, device } = reader(page('10'), page('9'))
    const known = await listMembers(GROUP)
    await expect(listMembers(GROUP)).rejects.toThrow('group.memberList: stale member revision')
    expect(cachedGroupMembers(GROUP, OWN_DID)).toBe(known)
    // With another signer key the account starts afresh, so revision '9' is accepted, although
    // '10' was known before.
    device.signerPub = '0d'.repeat(32)
    expect(await listMembers(GROUP)).toEqual(known)
  })

  // All pages must carry one revision, and the pages must come to an end. In the second row the
  // only page names a next one.
  it.each([
    ['inconsistent paginated revision', [{ ...page('9'), nextCursor: 'a' }, page('10')]],
    ['incomplete paginated roster', [{ ...page('9'), nextCursor: 'a' }]],
  ])('is whole or refused: %s', async (fault, pages) => {
    const { listMembers } = reader(...pages)
    await expect(listMembers(GROUP)).rejects.toThrow(`group.memberList: ${fault}`)
  })

  it('is forgotten when 128 others have been read since', async () => {
    const { listMembers, cachedGroupMembers } = reader(page('9'))
    // The ids are the numbers 0 to 128, padded to 32 digits. The 129th read pushes out the first
    // group and no other.
    const groups = Array.from({ length: 129 }, (_, place) => `${place}`.padStart(32, '0'))
    for (const group of groups) await listMembers(group)
    const forgotten = groups.filter((group) => cachedGroupMembers(group, OWN_DID).length === 0)
    expect(forgotten).toEqual([groups[0]])
  })

  it('of a privacy group is remembered for each of its members', async () => {
    const { getPrivacyRoster, cachedPrivacyRoster } = reader(page('10'), page('10'), page('9'))
    const { members } = await getPrivacyRoster(GROUP, gk)
    expect((await getPrivacyRoster(GROUP, gk)).members).toBe(members)
    await expect(getPrivacyRoster(GROUP, gk)).rejects.toThrow('stale member revision')
    expect(cachedPrivacyRoster(GROUP, gk)).toBe(members)
    // The same group under other keys finds nothing, so the identity is part of what an entry is
    // found by.
    expect(cachedPrivacyRoster(GROUP, generateGroupIdentity())).toEqual([])
  })
})

// The expected bytes are put together from hex and Node's own hash, independently of the code
// under test, so a change in field order or width shows up here.
it('writes what members of a privacy group sign for each other', () => {
  const [id, key, box, wrap] = [GROUP, '01'.repeat(32), '02'.repeat(32), '0304']
  const [signPub, boxPub, wrapped] = [key, box, wrap].map((hex) => Buffer.from(hex, 'hex'))
  // Hashes the bytes that the hex stands for, not its characters.
  const hash = (hex: string) => createHash('sha256').update(hex, 'hex').digest('hex')
  const tag = (name: string) => Buffer.from(`kestro:privacy-group-${name}:v1`).toString('hex')
  const nonce = Buffer.alloc(24, 5)

  const written = [
    privacyCanon.msg(GROUP, 3, signPub, nonce, wrapped),
    privacyCanon.keyUpdate(GROUP, 3, [{ boxPub, wrap: wrapped }]),
    privacyCanon.keyUpdate(GROUP, 3, []),
  ].map((bytes) => Buffer.from(bytes).toString('hex'))
  // Epoch 3 as eight bytes, the highest first.
  const epoch = '0000000000000003'
  // The wrapped bytes enter only as a SHA-256 hash, so the length of the whole does not depend on
  // them. An update without recipients still ends in a hash, that of no bytes.
  expect(written).toEqual([
    tag('msg') + id + epoch + key + '05'.repeat(24) + hash(wrap),
    tag('keyupdate') + id + epoch + hash(box + wrap),
    tag('keyupdate') + id + epoch + hash(''),
  ])
})

/*
 * Runs the group gateways of two signed-in users against a test network and checks, for most
 * calls, both the result and which request values the signature leaves open. Every test builds its
 * own network, but inside a test the calls depend on their order: key epochs, invite versions and
 * revisions carry on from one call to the next, so a call added in the middle can shift the
 * numbers expected after it.
 */
import { generateGroupIdentity } from '@quorl/crypto-app-sdk'
import { expect, it } from 'vitest'
import { bytesToHex, groupAddr, hexToBytes } from '../../lib/index.ts'
import { gatewaysOver } from '../testing/gateways.ts'
import { testNetwork } from '../testing/network.ts'
import { watchProofs } from '../testing/proofs.ts'
import { accountAt, signIn } from '../testing/signed-in.ts'

/** Two groups on the first store, whose ids differ in the one bit that a forger changes. */
const groupId = '10'.repeat(16)
/**
 * Sixteen bytes like the other id; only the last is 0x11 instead of 0x10, which differs in the
 * lowest bit.
 */
const twinId = `${'10'.repeat(15)}11`
const address = bytesToHex(groupAddr(hexToBytes(groupId)))
const about = { groupId, name: 'Ants', avatarUrl: 'avatar/1', metaVersion: 1 }
/**
 * Two different texts, so that a mix-up of the two fields would show.
 */
const sealed = { descriptionEnc: 'YQ==', announcementEnc: 'Yg==' }
/**
 * Serves as invite expiry and as mute limit. It is a whole number, so a fraction added to it can
 * be seen to vanish.
 */
const END = 4_000_000_000_000
const done = { ok: true }

const PATIENT = { timeout: 60_000 }

/** The accounts live on the other store, which refuses what is asked about the groups. */
async function twoOnNetwork() {
  const net = await testNetwork({ routed: true })
  const checkProof = watchProofs(net)
  const user = () => {
    // Placed on the store with index 1, while the groups belong to the first: a group call sent to
    // the account's own store would be refused.
    const { store, account } = signIn(net, accountAt(net, 1))
    return { ...gatewaysOver(store), did: account.did }
  }
  /** Whether a call has this result, and its signature leaves only these values open. */
  async function check(call: Promise<unknown>, result: unknown, open?: string): Promise<void> {
    // `toEqual` passes over keys whose value is undefined, so optional fields need not be listed
    // in the expected results.
    expect(await checkProof(call, open)).toEqual(result)
  }
  // `checkProof` is also given out bare, for calls that need a list of error codes or whose result
  // is used further on.
  return { owner: user(), guest: user(), check, checkProof }
}

it('signs what the owner and the members of a group ask for', PATIENT, async () => {
  const { owner, guest, check, checkProof } = await twoOnNetwork()
  const group = { ...about, ownerDid: owner.did, memberCap: 5, initialMemberDids: [owner.did] }
  // The last argument names the open fields, separated by spaces; without it none may be open.
  await check(
    owner.createGroup(group),
    { groupId, groupAddr: address },
    'type name memberCap avatarUrl initialMembers',
  )
  await check(
    owner.updateGroup({ ...about, ...sealed, confirmJoin: false }),
    done,
    'name avatarUrl descriptionEnc announcementEnc metaVersion',
  )

  await check(owner.putInviteToken(groupId, 1, 0, owner.did), done)
  await check(guest.getInviteToken(groupId, 1), { ver: 1, valid: true })
  const invite = { ver: 1, found: true, expiry: 0, revision: '0' }
  await check(owner.getInviteExpiry(groupId, owner.did), invite)
  const limited = { ...invite, expiry: END, revision: '1' }
  // The '0' is the revision read just before. The write is made against it and moves it on to '1'.
  await check(owner.updateInviteExpiry(groupId, 1, '0', END, owner.did), limited)

  await check(guest.submitJoinApplication(groupId, 1, 'hello'), done, 'source memo')
  // The guest gave no source; 'invite' is what the listing shows for an application made this way.
  const application = { groupId, applicantDid: guest.did, memo: 'hello', source: 'invite' }
  await check(owner.listJoinApplications(groupId), [expect.objectContaining(application)])
  // An application resolved with false does not keep the guest out: it joins below with invite
  // version 1.
  await check(owner.resolveJoinApplication(groupId, guest.did, false), done)

  const member = { groupId, memberRef: guest.did, role: 'member', status: 'active', muteUntil: 0 }
  // The guest joins in epoch 1, while the founding owner is listed with epoch 0.
  const joined = { ...member, joinedEpoch: 1, source: 'invite-v2' }
  expect(await checkProof(guest.joinGroup(groupId, 1), '', ['ERR_INVITE_INVALID'])).toEqual(joined)
  await check(guest.getMembership(groupId, guest.did), joined)
  // Epoch 1 is the expected present one, 2 the result.
  await check(owner.rekeyGroup(groupId, 1), { newEpoch: 2 }, 'op keyEpoch')
  // The roster below shows exactly END, so the fraction is dropped on the way.
  await check(owner.setGroupMute(groupId, guest.did, END + 0.7), done)
  // Null addresses the whole group instead of one member. The negative time ends up as
  // `muteAllUntil` 0 in the record read at the end.
  await check(owner.setGroupMute(groupId, null, -5), done)
  const first = { ...member, memberRef: owner.did, role: 'owner', joinedEpoch: 0, source: 'create' }
  const roster = [first, { ...joined, muteUntil: END }]
  // `arrayContaining` leaves the order open.
  await check(owner.listMembers(groupId), expect.arrayContaining(roster))

  await check(guest.leaveGroup(groupId, guest.did), done)
  expect(await guest.checkGroupMember(groupId, guest.did)).toEqual({
    isMember: false,
    status: 'left',
  })
  // Adding raises the epoch to 3, setting a role leaves it at 3, and removing raises it to 4: the
  // epoch moves when the set of members does.
  await check(owner.updateMembership(groupId, guest.did, 'add', 'member'), { updatedEpoch: 3 })
  await check(owner.updateMembership(groupId, guest.did, 'set_role', 'member'), { updatedEpoch: 3 })
  await check(owner.updateMembership(groupId, guest.did, 'remove'), { updatedEpoch: 4 })
  await check(owner.dissolveGroup(groupId), done)

  // Dissolving does not delete: the group still exists and keeps its last epoch.
  expect(await guest.checkGroupExists(groupId)).toEqual({
    exists: true,
    keyEpoch: 4,
    dissolved: true,
  })
  // What was written as `avatarUrl` is read as `avatarRef`, and the sealed texts come back as they
  // were sent.
  expect(await guest.getGroup(groupId, { foreground: true })).toEqual({
    ...sealed,
    ...{ groupId, ownerDid: owner.did, name: 'Ants', avatarRef: 'avatar/1', memberCap: 5 },
    ...{ keyEpoch: 4, inviteVer: 1, metaVersion: 1, muteAllUntil: 0, dissolved: true },
  })
  expect(await guest.getGroup('0b'.repeat(16))).toBeNull()
})

it('signs what a privacy group is asked for with its own keys', PATIENT, async () => {
  const { owner, guest, check, checkProof } = await twoOnNetwork()
  const [ownerGk, gk] = [generateGroupIdentity(), generateGroupIdentity()]
  const [ownerAnon, signPub, boxPub] = [
    ownerGk.sign.publicKey,
    gk.sign.publicKey,
    gk.box.publicKey,
  ].map(bytesToHex)

  // The twin has the same owner key and stands at invite version 2, which the main group reaches
  // later. A call whose id is changed by that one bit thus meets a real group in a like state, not
  // a missing one.
  await owner.createPrivacyGroup({ ...about, groupId: twinId, ownerGk, memberCap: 5 })
  await owner.rotatePrivacyInvite(twinId, 1, ownerGk)
  await check(
    owner.createPrivacyGroup({ ...about, ownerGk, memberCap: 5 }),
    { groupId, groupAddr: address },
    'name memberCap avatarUrl',
  )
  await check(
    owner.updatePrivacyGroup({ ...about, ...sealed }, ownerGk),
    done,
    'name avatarUrl descriptionEnc announcementEnc metaVersion',
  )
  // `found` is false while no expiry has been set for the present version. Rotating to version 2
  // starts from this state again.
  const issued = { ver: 1, found: false, expiry: 0, revision: '0', originalExpiry: 0 }
  await check(owner.getPrivacyInviteExpiry(groupId, ownerGk), issued)
  await check(owner.rotatePrivacyInvite(groupId, 1, ownerGk), { newVer: 2 })
  await check(owner.getPrivacyInviteExpiry(groupId, ownerGk), { ...issued, ver: 2 })
  const limited = { ver: 2, found: true, expiry: END, revision: '1' }
  await check(owner.updatePrivacyInviteExpiry(groupId, 2, '0', END, ownerGk), limited)

  // Made without asking the store, from version 2 and END, the values set just before.
  const token = owner.makeInviteToken(ownerGk, groupId, 2, END)
  const entering = guest.registerAnonMember(groupId, gk, token)
  // The pseudonym cannot be known beforehand, so it is taken from the reply and then looked for in
  // the roster.
  const { pseudonym } = await checkProof(entering, 'signPub boxPub', ['ERR_INVITE_INVALID'])
  // The owner's row has epoch 1 and the newcomer's has 2, so entering raised the epoch.
  const member = { groupId, signPub, boxPub, pseudonym, joinedEpoch: 2, status: 'active' }
  // The order counts here, with the owner first.
  await check(guest.getPrivacyRoster(groupId, gk), {
    count: 2,
    members: [expect.objectContaining({ signPub: ownerAnon, joinedEpoch: 1 }), member],
  })
  await check(owner.rekeyPrivacyGroup(groupId, 2, ownerGk), { updatedEpoch: 3 }, 'op keyEpoch')
  await check(guest.leavePrivacyGroup(groupId, gk), { updatedEpoch: 3 })
  // The same token admits the same keys a second time. This return and the removal after it take
  // the epoch from 3 to 5.
  await guest.registerAnonMember(groupId, gk, token)
  const removed = owner.removePrivacyMember(groupId, gk.sign.publicKey, ownerGk)
  await check(removed, { updatedEpoch: 5 })
  // A removed key no longer exists as a member, yet its status still tells how it went.
  const gone = { exists: false, status: 'removed', keyEpoch: 5 }
  expect(await guest.checkPrivacyMember(groupId, gk.sign.publicKey)).toEqual(gone)
  await check(owner.dissolvePrivacyGroup(groupId, ownerGk), undefined)

  expect(await guest.getPrivacyGroup(groupId)).toEqual({
    ...sealed,
    ...{ name: 'Ants', avatarRef: 'avatar/1', ownerAnon, dissolved: true },
    ...{ keyEpoch: 5, inviteVer: 2, metaVersion: 1, muteAllUntil: 0 },
  })
  expect(await guest.getPrivacyGroup('0b'.repeat(16))).toBeNull()
})

it('signs the index by which the devices of an account find its groups', PATIENT, async () => {
  const { owner, check } = await twoOnNetwork()
  const { did } = owner
  const gk = generateGroupIdentity()
  const entry = { ownerDid: did, groupId, role: 'owner', joinedAt: 7 } as const
  await check(owner.upsertMyGroupRef({ ...entry, muted: true }), done, 'role joinedAt muted')
  await check(owner.listMyGroups(did), [
    { groupId, role: 'owner', joinedAt: 7, muted: true, rev: '1' },
  ])

  // A byte below 0x10 shows that the hex keeps its leading zero.
  const myGkEnc = new Uint8Array([0x0f])
  await check(
    owner.upsertMyPrivacyGroupRef({ groupId, gk, myGkEnc }),
    done,
    'signPub boxPub joinedAt myGkEnc',
  )
  const [signPub, boxPub] = [gk.sign.publicKey, gk.box.publicKey].map(bytesToHex)
  await check(owner.listMyPrivacyGroups(did), [
    { groupId, signPub, boxPub, myGkEnc: '0f', rev: '1', joinedAt: expect.any(Number) },
  ])

  // The entry stands at revision '1', so expecting '2' deletes nothing and gives false. The next
  // call, with the right revision, succeeds.
  const stale = { ownerDid: did, groupId, groupType: 'privacy', expectRev: '2' } as const
  await check(owner.deleteMyGroupRef(stale), false)
  await check(owner.deleteMyGroupRef({ ...stale, expectRev: '1' }), true)
  // Both entries have the same group id. Only the privacy one is gone, so the group type is part
  // of what is deleted.
  expect([await owner.listMyPrivacyGroups(did), await owner.listMyGroups(did)]).toMatchObject([
    [],
    [{ groupId }],
  ])
})

it('lists a large group whole, each member once', PATIENT, async () => {
  const { owner } = await twoOnNetwork()
  // Padded to 32 digits: place 7 becomes 31 zeros and a 7.
  const others = Array.from({ length: 250 }, (_, place) => `did:vq:${`${place}`.padStart(32, '0')}`)
  const group = { ...about, ownerDid: owner.did, memberCap: 500 }
  await owner.createGroup({ ...group, initialMemberDids: [owner.did, ...others] })
  const members = (await owner.listMembers(groupId)).map(({ memberRef }) => memberRef)
  // Both sides are sorted because the order is not promised. The lists must also have equal
  // length, 251, so a member listed twice or left out would fail.
  expect(members.toSorted()).toEqual([owner.did, ...others].toSorted())
})

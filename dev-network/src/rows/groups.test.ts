/*
 * Drives the group operations through a started store whose clock is fixed at NOW, so the signed
 * timestamps match it on every run. The tests cover ordinary groups signed for by accounts,
 * privacy groups signed for by bare keys, and a person's own index of groups. Small helpers sign a
 * body by a layout and post it. The steps depend on their order, as versions, epochs and revisions
 * count up from one request to the next.
 */
import { generateSignerKey, type KeyPair, signPayload } from '@quorl/crypto-app-sdk'
import { expect, it, onTestFinished } from 'vitest'
import { signedBytes } from '../http/signed-bytes.ts'
import { base64 } from '../lib/bytes.ts'
import type { Json } from '../lib/json.ts'
import { startServiceNetwork } from '../network.ts'
import type { PhoneAccount } from '../state.ts'
import { post, signedBody, wire } from '../testing/store-client.ts'

const NOW = 1_700_000_000_000
const groupId = base64(new Uint8Array(16).fill(0x77))
const timestamp = String(NOW)

async function network() {
  const net = await startServiceNetwork({ now: () => NOW })
  onTestFinished(net.close)
  // Gives the body on success and the bare error code otherwise, so that one expect can compare
  // either.
  const send = async (path: string, body: Json) => {
    const reply = await post(net.services.storeSwarm0Url, path, body)
    return reply.status === 200 ? reply.body : reply.body.code
  }
  return { net, send }
}

it('lets people into a group by its invite, and one device of the owner change the key', async () => {
  const { net, send } = await network()
  const [owner, guest, late] = [
    net.phone.createAccount(),
    net.phone.createAccount(),
    net.phone.createAccount(),
  ]
  // The layout names the signed fields. The timestamp is added to both layout and body here, so
  // callers leave it out.
  const as = (account: PhoneAccount, path: string, layout: string, fields: Json = {}) =>
    send(
      `/v1/groups/${path}`,
      signedBody(account, `${layout} timestamp`, { groupId, ...fields, timestamp }),
    )
  const invite = (ver: number, expiry = '0') =>
    as(owner, 'invite/put', 'group-invite-put:v1 token.groupId token.ver', {
      token: { groupId, ver, expiry },
    })
  const join = (account: PhoneAccount, ver: number) =>
    as(account, 'join', 'group-join:v1 groupId grant.did inviteToken.ver', {
      inviteToken: { groupId, ver },
    })
  const rekey = (account: PhoneAccount, keyEpoch: number) =>
    as(account, 'members/update', 'group-rekey:v1 groupId', { op: 'MEMBERSHIP_OP_REKEY', keyEpoch })
  const roster = (account: PhoneAccount) =>
    as(account, 'members/list', 'group-members-list:v1 groupId')

  // A cap of 2 leaves room for one guest beside the owner, which is why the third account is
  // refused below.
  const group = { groupId, ownerDid: wire(owner.did), name: 'walks', memberCap: 2 }
  await as(owner, 'create', 'group-create-req:v1 group.groupId group.ownerDid', {
    group,
    initialMembers: [],
  })
  // The group starts at invite version 0, so 2 skips one and is refused, while 1 is next in line.
  expect(await invite(2)).toBe('ERR_STALE_VERSION')
  expect(await invite(1)).toEqual({})
  expect(await join(guest, 2)).toBe('ERR_INVITE_INVALID')
  // The group starts at epoch 0 and this join moves it to 1, the epoch that the first rekey of the
  // owner must name.
  expect(await join(guest, 1)).toMatchObject({
    membership: { joinedEpoch: 1, source: 'invite-v2' },
  })
  expect(await join(late, 1)).toBe('ERR_MEMBER_CAP_EXCEEDED')

  expect(await rekey(guest, 1)).toBe('ERR_NOT_OWNER')
  expect(await rekey(owner, 1)).toEqual({ updatedEpoch: 2 })
  // The epoch is 2 by now, so a change that names 3 does not fit.
  expect(await rekey(owner, 3)).toBe('FAILED_PRECONDITION')

  expect(await roster(late)).toBe('ERR_NOT_MEMBER')
  expect(await roster(guest)).toMatchObject({ membersRevision: '2', members: { length: 2 } })
  await as(guest, 'leave', 'group-leave:v1 groupId grant.did')
  const check = { groupId, memberDid: wire(guest.did) }
  expect(await send('/v1/groups/members/check', check)).toEqual({
    isMember: false,
    status: 'MEMBER_STATUS_LEFT',
  })
  // Leaving has not moved the epoch, which is still the 2 that the rekey made.
  expect(await send('/v1/groups/check', { groupId })).toMatchObject({ exists: true, keyEpoch: 2 })

  await as(owner, 'dissolve', 'group-dissolve:v1 groupId')
  expect(await join(late, 1)).toBe('ERR_GROUP_DISSOLVED')
  // Reading stays possible, because this row does not go through the test for dissolved groups.
  expect(await send('/v1/groups/get', { groupId })).toMatchObject({
    found: true,
    group: { name: 'walks' },
  })
})

it('knows the members of a privacy group by their keys alone', async () => {
  const { send } = await network()
  const [owner, guest] = [generateSignerKey(), generateSignerKey()]
  const sign = (key: KeyPair, layout: string, body: Json) =>
    base64(signPayload(key, signedBytes(layout, body)))
  // The field that carries the signature differs between operations, so proof names it. It is
  // added after signing and is not part of what was signed.
  const as = (key: KeyPair, proof: string, path: string, layout: string, fields: Json = {}) => {
    const body = { groupId, ...fields, timestamp }
    const signature = sign(key, `${layout} timestamp`, body)
    return send(`/v1/privacy-groups/${path}`, { ...body, [proof]: signature })
  }
  const byOwner = (path: string, layout: string, fields?: Json) =>
    as(owner, 'sigOwnerAnon', path, layout, fields)
  const register = (ver: number, signer = owner) => {
    const token = { groupId, ver }
    // The owner's signature stands inside the token, so a token signed by the guest names the
    // right version and is refused all the same.
    const ownerSig = sign(signer, 'privacy-group-invite:v1 groupId ver expiry', token)
    const signPub = base64(guest.publicKey)
    const inviteToken = { ...token, ownerSig }
    return send('/v1/privacy-groups/members/register', {
      groupId,
      signPub,
      boxPub: signPub,
      inviteToken,
    })
  }

  const ownerAnon = base64(owner.publicKey)
  const group = { groupId, ownerAnon, name: 'choir', memberCap: 5, inviteVer: 1 }
  const creation =
    'privacy-group-create:v2 group.groupId group.ownerAnon group.inviteVer originalExpiry'
  await byOwner('create', creation, { group, originalExpiry: '0' })

  expect(await register(1, guest)).toBe('ERR_INVITE_INVALID')
  expect(await register(1)).toEqual({ pseudonym: expect.any(String) })
  const reader = { requesterSignPub: base64(guest.publicKey) }
  const roster = await as(guest, 'anonSig', 'roster', 'privacy-group-roster:v1 groupId', reader)
  // The owner stands at epoch 1, and the registration of the guest moved the group to 2.
  expect(roster).toMatchObject({
    count: 2,
    members: [
      { signPub: ownerAnon, joinedEpoch: 1 },
      { signPub: base64(guest.publicKey), joinedEpoch: 2 },
    ],
  })

  const expiryLayout = 'privacy-group-invite-expiry-get:v1 groupId'
  expect(await byOwner('invite/expiry/get', expiryLayout)).toMatchObject({
    state: { ver: 1, found: false },
    issuance: { fromCreation: true, timestamp, sigOwnerAnon: expect.any(String) },
  })
  const rotation = 'privacy-group-invite-rotate:v2 groupId expectedVer originalExpiry'
  const rotate = (expectedVer: number) =>
    byOwner('invite/rotate', rotation, { expectedVer, originalExpiry: '0' })
  // Version 1 came with the creation, so expecting 2 fails, and expecting 1 moves it on to 2.
  expect(await rotate(2)).toBe('ERR_STALE_VERSION')
  expect(await rotate(1)).toEqual({ newVer: 2 })

  const update = 'privacy-group-invite-expiry-update:v1 groupId expectedVer expectedRevision expiry'
  const change = (expectedRevision: string) =>
    byOwner('invite/expiry/update', update, {
      expectedVer: 2,
      expectedRevision,
      expiry: String(NOW - 1),
    })
  // The first change must name revision 0 and makes it 1, so 5 does not match afterwards. An
  // expiry already past is accepted.
  expect(await change('0')).toMatchObject({ state: { ver: 2, found: true, revision: '1' } })
  expect(await change('5')).toBe('ERR_STALE_VERSION')
  expect(await as(guest, 'sigOwnerAnon', 'dissolve', 'privacy-group-dissolve:v1 groupId')).toBe(
    'ERR_SIGNATURE_INVALID',
  )
})

it('deletes an entry of the group index only as it was read', async () => {
  const { net, send } = await network()
  const alice = net.phone.createAccount()
  const as = (path: string, layout: string, fields: Json) =>
    send(
      `/v1/my-groups/${path}`,
      signedBody(alice, `${layout} timestamp`, { ...fields, timestamp }),
    )
  const ownerDid = wire(alice.did)
  const write = (role: string) =>
    as('upsert', 'my-group-upsert:v1 grant.did normal.groupId', {
      normal: { ownerDid, groupId, role },
    })
  const remove = (expectRev: string) =>
    as('delete', 'my-group-delete:v1 ownerDid groupId groupType expectRev', {
      ownerDid,
      groupId,
      groupType: 'GROUP_TYPE_NORMAL',
      expectRev,
    })

  await write('MEMBER_ROLE_MEMBER')
  await write('MEMBER_ROLE_OWNER')
  expect(await as('list', 'my-group-list:v1 ownerDid', { ownerDid })).toMatchObject({
    normal: [{ role: 'MEMBER_ROLE_OWNER', rev: '2' }],
    privacy: [],
  })
  // The second upsert replaced the entry and raised its revision to 2. The outdated delete goes
  // first, as the other one leaves no entry to try it on.
  expect([await remove('1'), await remove('2')]).toEqual([{ deleted: false }, { deleted: true }])
})

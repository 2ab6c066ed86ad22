import { beforeEach, expect, it } from 'vitest'
import { genGk } from '../../../../crypto/index.ts'
import {
  bytesToHex,
  encodePrivacyInvite,
  hexToBytes,
  parsePrivacyInvite,
} from '../../../../lib/index.ts'
import { quiet } from '../../../message/chat/receive/testing/scenes.ts'
import { privacyAdmissionId } from '../../records/index.ts'
import { type Device, groupServices } from '../testing/members.ts'

beforeEach(quiet)

const signPubOf = async (device: Device, groupId: string): Promise<string | undefined> => {
  const gk = await device.loadGk(device.did, groupId)
  return gk && bytesToHex(gk.sign.publicKey)
}

/** A group of Alice's, and a link into it. */
async function quietGroup() {
  const { net, start } = await groupServices()
  const [alice, bob] = [start(), start()]
  await Promise.all([alice.shareAccountKey(), bob.shareAccountKey()])
  const { groupId } = await alice.privacy.createPrivacyGroup(alice.did, 'quiet')
  const request = { groupId, selfDid: alice.did, privacy: true, name: 'quiet' }
  const { link } = await alice.loadGroupInvite(request)
  return { net, start, alice, bob, groupId, link }
}

it('makes the owner and a member the same ones on their other devices', async () => {
  const { start, alice, bob, groupId, link } = await quietGroup()
  const [first, second] = await Promise.all([
    bob.privacy.joinPrivacyByInvite(bob.did, link),
    bob.privacy.joinPrivacyByInvite(bob.did, link),
  ])
  expect(first).toBe(second)
  for (const { did, getMySignPubHex } of [alice, bob]) {
    expect(getMySignPubHex(did, groupId)).toBeDefined()
  }

  for (const [device, role] of [
    [alice, 'owner'],
    [bob, 'member'],
  ] as const) {
    const other = start(device.account)
    await other.shareAccountKey()
    await other.restoreAll()
    expect(other.getMyGroup(groupId)?.role).toBe(role)
    expect(await signPubOf(other, groupId)).toBe(await signPubOf(device, groupId))
    await expect.poll(() => other.chatOf(groupId)?.name).toBe('quiet')

    const known = other.getMyGroup(groupId)
    await other.restoreAll()
    expect(other.getMyGroup(groupId)).toBe(known)
    expect(await other.gateway.listMyPrivacyGroups(other.did)).toHaveLength(1)
  }
})

it('becomes whoever the account came back as, before what was said earlier is read', async () => {
  const { start, alice, bob, groupId, link } = await quietGroup()
  await bob.privacy.joinPrivacyByInvite(bob.did, link)
  const other = start(bob.account)
  await other.shareAccountKey()
  await other.restoreAll()
  await other.putGroupKey(other.did, groupId, 2, new Uint8Array(32))

  const [own, before] = [await alice.loadGk(alice.did, groupId), await signPubOf(bob, groupId)]
  if (!own || !before) throw new Error('nobody is there')
  await alice.gateway.removePrivacyMember(groupId, hexToBytes(before), own)
  await bob.privacy.joinPrivacyByInvite(bob.did, link)
  await other.restore.syncGroupsFromIndex(bob.did)
  expect(await signPubOf(bob, groupId)).not.toBe(before)
  expect(await signPubOf(other, groupId)).toBe(await signPubOf(bob, groupId))
  expect(await other.readGroupKeys(other.did, groupId)).toEqual([])
})

it('keeps the identity of an owner who opens the own link', async () => {
  const { alice, groupId, link } = await quietGroup()
  const before = await signPubOf(alice, groupId)
  await alice.privacy.joinPrivacyByInvite(alice.did, link)
  expect([await signPubOf(alice, groupId), alice.getMyGroup(groupId)?.role]).toEqual([
    before,
    'owner',
  ])
})

it('reports no success for a join that was cut off, until the store has confirmed it', async () => {
  const { net, bob, groupId, link } = await quietGroup()
  net.faults.on({ path: '/v1/my-groups/upsert', times: 3 }, 'cut')
  const join = () => bob.privacy.joinPrivacyByInvite(bob.did, link)
  await expect(join()).rejects.toThrow()
  const identity = await signPubOf(bob, groupId)
  const fault = net.faults.on({ path: '/v1/privacy-groups/members/check', times: 3 }, 'cut')
  await expect(join()).rejects.toThrow()
  expect([fault.hits > 0, bob.getMyGroup(groupId)]).toEqual([true, undefined])

  await expect
    .poll(() =>
      join().then(
        () => 'joined',
        () => 'refused',
      ),
    )
    .toBe('joined')
  expect(await signPubOf(bob, groupId)).toBe(identity)
  expect(await bob.gateway.listMyPrivacyGroups(bob.did)).toHaveLength(1)
})

it('keeps what was said before a removal although the first try to come back fails', async () => {
  const { net, bob, groupId, link } = await quietGroup()
  const join = () => bob.privacy.joinPrivacyByInvite(bob.did, link)
  await join()
  bob.removeMyGroup(groupId)
  await bob.clearGk(bob.did, groupId)

  const fault = net.faults.on({ path: '/v1/privacy-groups/members/register' }, 'cut')
  await expect(join()).rejects.toThrow()
  fault.lift()
  await join()
  expect(bob.chatOf(groupId)?.notices).toHaveLength(2)
})

it.each(['by the link', 'on another device'])(
  'comes back %s without a key of its earlier stay, though it died as it forgot that',
  async (way) => {
    const { start, alice, bob, groupId, link } = await quietGroup()
    await bob.privacy.joinPrivacyByInvite(bob.did, link)
    const first = await bob.loadGk(bob.did, groupId)
    const owner = await alice.loadGk(alice.did, groupId)
    if (!first || !owner) throw new Error('no identity')
    await bob.putGroupKey(bob.did, groupId, 2, new Uint8Array(32))
    await alice.gateway.removePrivacyMember(groupId, first.sign.publicKey, owner)
    bob.removeMyGroup(groupId)
    await bob.clearGk(bob.did, groupId)

    const other = way === 'by the link' ? bob : start(bob.account)
    await other.shareAccountKey()
    await other.privacy.joinPrivacyByInvite(bob.did, link)
    await bob.restore.syncGroupsFromIndex(bob.did)
    expect(await signPubOf(bob, groupId)).toBe(await signPubOf(other, groupId))
    expect(await bob.readGroupKeys(bob.did, groupId)).toEqual([])
  },
)

it('refuses links that name a false owner, and those into a group of the other kind', async () => {
  const { bob, groupId, link } = await quietGroup()
  const invite = parsePrivacyInvite(link)
  if (!invite) throw new Error('no link')
  const ownerAnon = bytesToHex(genGk().sign.publicKey)
  const forged = encodePrivacyInvite({ ...invite, ownerAnon })
  await expect(bob.privacy.joinPrivacyByInvite(bob.did, forged)).rejects.toThrow('邀请链接无效')

  bob.upsertMyGroup({ groupId, role: 'member', joinedAt: 0 })
  bob.addGroupConversation(groupId, 'walks')
  await expect(bob.privacy.joinPrivacyByInvite(bob.did, link)).rejects.toThrow('ERR_INVITE_INVALID')
  expect(await bob.readGkState(bob.did, groupId)).toBe('absent')
})

/** A group that Bob has joined, as two of his devices know it. */
async function joinedOnTwoDevices() {
  const group = await quietGroup()
  const { start, bob, link } = group
  await bob.privacy.joinPrivacyByInvite(bob.did, link)
  const other = start(bob.account)
  await other.shareAccountKey()
  await other.restoreAll()
  return { ...group, other }
}

it('leaves on all devices, but not a membership that came later', async () => {
  const { net, bob, other, groupId, link } = await joinedOnTwoDevices()
  const gk = await bob.loadGk(bob.did, groupId)
  if (!gk) throw new Error('no identity')
  const admission = privacyAdmissionId(gk)

  net.faults.on({ path: '/v1/privacy-groups/leave' }, 'cut-after-applying')
  await bob.privacy.leavePrivacyGroupFlow(bob.did, groupId)
  expect([bob.getMyGroup(groupId), bob.chatOf(groupId)]).toEqual([undefined, undefined])
  await expect.poll(() => bob.notices).toEqual([`${groupId}/${admission}`])

  await bob.privacy.joinPrivacyByInvite(bob.did, link)
  await bob.privacy.applyPrivacyLeave(bob.did, groupId, admission)
  expect(bob.getMyGroup(groupId)).toBeDefined()
  await other.privacy.applyPrivacyLeave(bob.did, groupId, admission)
  expect([other.getMyGroup(groupId), other.chatOf(groupId)]).toEqual([undefined, undefined])
})

it.each(['noticed', 'not yet noticed'])(
  'leaves on a device too that has heard of none but the first stay, whose end it has %s',
  async (notice) => {
    const { alice, bob, other, groupId, link } = await joinedOnTwoDevices()
    const owner = await alice.loadGk(alice.did, groupId)
    const first = await bob.loadGk(bob.did, groupId)
    if (!owner || !first) throw new Error('no identity')
    await alice.gateway.removePrivacyMember(groupId, first.sign.publicKey, owner)
    if (notice === 'noticed') {
      other.removeMyGroup(groupId)
      await other.clearGk(bob.did, groupId)
    }

    await bob.privacy.joinPrivacyByInvite(bob.did, link)
    const second = await bob.loadGk(bob.did, groupId)
    if (!second) throw new Error('no identity')
    await bob.privacy.leavePrivacyGroupFlow(bob.did, groupId)
    await other.privacy.applyPrivacyLeave(bob.did, groupId, privacyAdmissionId(second))
    expect([other.getMyGroup(groupId), other.chatOf(groupId)]).toEqual([undefined, undefined])
  },
)

it.each([
  ['was removed', ['before']],
  ['has left on another device', []],
] as const)('joins again, unaware that it %s, and still has %j', async (end, said) => {
  const { alice, bob, other, groupId, link } = await joinedOnTwoDevices()
  other.appendSystemMessage(other.conversationIdForGroup(groupId) ?? '', 'before')
  const owner = await alice.loadGk(alice.did, groupId)
  const first = await bob.loadGk(bob.did, groupId)
  if (!owner || !first) throw new Error('no identity')
  if (end === 'was removed') {
    await alice.gateway.removePrivacyMember(groupId, first.sign.publicKey, owner)
  } else await bob.privacy.leavePrivacyGroupFlow(bob.did, groupId)

  await other.privacy.joinPrivacyByInvite(bob.did, link)
  expect(other.chatOf(groupId)?.notices).toEqual([...said, expect.any(String)])
  const second = await signPubOf(other, groupId)
  expect(second).not.toBe(bytesToHex(first.sign.publicKey))
  expect(other.getMySignPubHex(bob.did, groupId)).toBe(second)
})

it('stays who it is although the index still has the identity of an earlier stay', async () => {
  const { bob, groupId, link } = await quietGroup()
  await bob.privacy.joinPrivacyByInvite(bob.did, link)
  const [earlier] = await bob.gateway.listMyPrivacyGroups(bob.did)
  await bob.privacy.leavePrivacyGroupFlow(bob.did, groupId)
  await bob.privacy.joinPrivacyByInvite(bob.did, link)
  const identity = await signPubOf(bob, groupId)
  await bob.privacy.restorePrivacyGroupRef(bob.did, earlier)
  expect(await signPubOf(bob, groupId)).toBe(identity)
})

it('has been there since it joined, whatever the index says of the same stay', async () => {
  const { bob, groupId, link } = await quietGroup()
  await bob.privacy.joinPrivacyByInvite(bob.did, link)
  const membership = bob.getMyGroup(groupId)
  const [ref] = await bob.gateway.listMyPrivacyGroups(bob.did)
  await bob.privacy.restorePrivacyGroupRef(bob.did, { ...ref, joinedAt: ref.joinedAt + 5 })
  expect(bob.getMyGroup(groupId)).toBe(membership)
})

it('sends back what an update does not change, and nothing where that cannot be read', async () => {
  const { net, alice, groupId } = await quietGroup()
  const place = { selfDid: alice.did, groupId, isPrivacy: true }
  await alice.writeAnnouncement({ ...place, text: 'at 8' })
  const before = await alice.gateway.getPrivacyGroup(groupId)
  await alice.privacy.updatePrivacyGroupMeta(alice.did, groupId, { name: 'quieter' })
  const after = await alice.gateway.getPrivacyGroup(groupId)
  expect(after).toEqual({ ...before, name: 'quieter', metaVersion: 2 })
  expect(alice.getAnnouncement(groupId).plain).toMatchObject({ text: 'at 8', by: '' })

  net.faults.on({ path: '/v1/privacy-groups/get' }, 'cut')
  const rename = alice.privacy.updatePrivacyGroupMeta(alice.did, groupId, { name: 'loud' })
  await expect(rename).rejects.toThrow()
})

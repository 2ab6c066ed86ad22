import { beforeEach, expect, it } from 'vitest'
import { quiet } from '../../../message/chat/receive/testing/scenes.ts'
import { createGroupInviteJoin, type GroupInvitePreview, isMemberForInviteCard } from '../index.ts'
import { type Device, groupServices } from '../testing/members.ts'

beforeEach(quiet)

function joinsOf(device: Device) {
  const previews: GroupInvitePreview[] = []
  const events: string[] = []
  const join = createGroupInviteJoin({
    ...device,
    ...device.gateway,
    joinGroupByInvite: device.normal.joinGroupByInvite,
    joinPrivacyByInvite: device.privacy.joinPrivacyByInvite,
    showPreview: (preview) => void previews.push(preview),
    relayService: {
      onGroupJoined: (_, ownerDid) => events.push(`joined ${ownerDid}`),
      onPrivacyGroupJoined: () => events.push('joined'),
      sendMyGroupsSyncNotice: () => events.push('notice'),
    },
  })
  return { ...join, previews, events }
}

async function invitedGroup() {
  const { net, start } = await groupServices()
  const [alice, bob] = [start(), start()]
  const group = { ownerDid: alice.did, name: 'walks', memberDids: [] }
  const { groupId: gid } = await alice.normal.createGroup(group)
  const ver = await alice.normal.ensureInvite(gid, alice.did)
  const card = { gid, ver, name: 'then', count: 1 }
  return { net, start, alice, bob, gid, card, ...joinsOf(bob) }
}

it('offers what a card leads to, as long as it leads there', async () => {
  const { alice, gid, card, previews, prepareGroupInviteCard } = await invitedGroup()
  expect(await prepareGroupInviteCard(card, 'c1')).toBe('preview')
  expect(previews).toEqual([{ groupId: gid, name: 'walks', count: 1, ver: 1, cardId: 'c1' }])

  await alice.normal.updateGroupMeta(gid, { confirmJoin: true })
  expect(await prepareGroupInviteCard(card)).toBe('approval')
  await alice.normal.regenerateInvite(gid, 1, alice.did)
  expect(await prepareGroupInviteCard(card)).toBe('invalid')
  expect(previews).toHaveLength(1)
})

it('joins although the account cannot tell its other devices', async () => {
  const { net, alice, bob, gid, card, events, completeGroupInviteJoin } = await invitedGroup()
  const fault = net.faults.on({ path: '/v1/my-groups/upsert' }, 'cut')
  const input = { groupId: gid, ver: card.ver, selfDid: bob.did, cardId: 'c1' }
  const convId = await completeGroupInviteJoin(input)
  expect(convId).toBe(bob.conversationIdForGroup(gid))
  expect(bob.chatOf(gid)?.notices).toEqual(['你加入了群聊'])
  await expect.poll(() => fault.hits).toBeGreaterThan(0)
  expect(events).toEqual([`joined ${alice.did}`])
  const ports = { ...bob, ...bob.gateway, ...bob.privacy }
  expect(await isMemberForInviteCard(card, bob.did, ports)).toBe(true)
})

it('shows a privacy card by itself while its store cannot be asked', async () => {
  const { net, alice, previews, prepareGroupInviteCard } = await invitedGroup()
  const { groupId: gid } = await alice.privacy.createPrivacyGroup(alice.did, 'quiet')
  const request = { groupId: gid, selfDid: alice.did, privacy: true, name: 'quiet' }
  const { link } = await alice.loadGroupInvite(request)
  const card = { gid, ver: 1, name: '', count: 2, link }
  expect(await prepareGroupInviteCard({ ...card, gid: '0'.repeat(32) })).toBe('invalid')

  net.faults.on({ path: '/v1/privacy-groups/get' }, 'cut')
  expect(await prepareGroupInviteCard(card)).toBe('preview')
  expect(previews).toEqual([{ groupId: gid, name: 'quiet', count: 2, ver: 1, link }])
})

it('has not joined where the account was left meanwhile, and may try again', async () => {
  const { net, bob, gid, card, completeGroupInviteJoin } = await invitedGroup()
  const input = { groupId: gid, ver: card.ver, selfDid: bob.did, cardId: 'c1' }
  const signOut = () => void bob.auth.gen++
  net.faults.on({ path: '/v1/groups/join', times: 1 }, { before: signOut })
  await expect(completeGroupInviteJoin(input)).rejects.toThrow('ERR_STALE_SESSION')
  expect([bob.getMyGroup(gid), bob.inviteCardUsed('c1')]).toEqual([undefined, false])
  await completeGroupInviteJoin(input)
  expect(bob.getMyGroup(gid)).toBeDefined()
})

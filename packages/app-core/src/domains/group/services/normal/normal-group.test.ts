import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { quiet } from '../../../message/chat/receive/testing/scenes.ts'
import { createMemberLabel } from '../index.ts'
import { type Device, groupServices } from '../testing/members.ts'

beforeEach(quiet)

async function makeGroup(owner: Device, ...members: Device[]): Promise<string> {
  const memberDids = members.map(({ did }) => did)
  const group = { ownerDid: owner.did, name: 'walks', memberDids }
  const { groupId } = await owner.normal.createGroup(group)
  for (const member of members) {
    member.upsertMyGroup({ groupId, role: 'member', joinedAt: 0 })
    member.addGroupConversation(groupId, 'walks')
  }
  return groupId
}

it('tells members of a new name, and those who were removed that they are out', async () => {
  const { start } = await groupServices()
  const [alice, bob, carol] = [start(), start(), start()]
  const groupId = await makeGroup(alice, bob, carol)
  await alice.writeAnnouncement({ selfDid: alice.did, groupId, isPrivacy: false, text: 'at 8' })
  await alice.normal.updateGroupMeta(groupId, { name: 'hikes' })
  const epoch = await alice.normal.removeGroupMember(groupId, carol.did)

  expect(await bob.normal.refreshGroupState(groupId, bob.did)).toEqual({
    verdict: 'member',
    name: 'hikes',
  })
  expect(bob.chatOf(groupId)?.name).toBe('hikes')
  expect(bob.getGroupMembers(groupId)).toHaveLength(2)
  await expect.poll(() => bob.getAnnouncement(groupId).hasEnc).toBe(true)

  const known = bob.getMyGroup(groupId)
  await bob.normal.refreshGroupState(groupId, bob.did)
  expect(bob.getMyGroup(groupId)).toBe(known)

  expect(epoch).toBeGreaterThan(0)
  expect(await carol.normal.refreshGroupState(groupId, carol.did)).toEqual({ verdict: 'gone' })
  expect([carol.getMyGroup(groupId), carol.chatOf(groupId)?.name]).toEqual([undefined, 'walks'])
})

it.each([
  ['leave', '/v1/groups/leave'],
  ['dissolve', '/v1/groups/dissolve'],
] as const)('can %s although the answer is lost', async (exit, path) => {
  const { net, start } = await groupServices()
  const [alice, bob] = [start(), start()]
  const groupId = await makeGroup(alice, bob)
  const who = exit === 'leave' ? bob : alice
  const fault = net.faults.on({ path }, 'cut-after-applying')

  await who.normal[`${exit}Group`](groupId, who.did)

  expect(fault.hits).toBeGreaterThan(0)
  expect([who.getMyGroup(groupId), who.chatOf(groupId)]).toEqual([undefined, undefined])
})

it('keeps a group while its store cannot be asked', async () => {
  const { net, start } = await groupServices()
  const [alice, bob] = [start(), start()]
  const groupId = await makeGroup(alice, bob)
  await alice.normal.removeGroupMember(groupId, bob.did)
  net.faults.on({ path: '/v1/groups/members/check' }, 'cut')

  expect(await bob.normal.refreshGroupState(groupId, bob.did)).toEqual({ verdict: 'unknown' })
  expect(bob.getMyGroup(groupId)).toBeDefined()
})

it('takes a group that the account has left from its other devices, with what was said', async () => {
  const { start } = await groupServices()
  const [alice, bob] = [start(), start()]
  const other = start(bob.account)
  const groupId = await makeGroup(alice, bob, other)
  await bob.normal.leaveGroup(groupId, bob.did)
  expect(await other.normal.refreshGroupState(groupId, bob.did)).toEqual({ verdict: 'gone' })
  expect([other.getMyGroup(groupId), other.chatOf(groupId)]).toEqual([undefined, undefined])
})

it('keeps a group that the account joins again while its store is being asked', async () => {
  const { start } = await groupServices()
  const [alice, bob] = [start(), start()]
  const groupId = await makeGroup(alice, bob)
  await alice.normal.removeGroupMember(groupId, bob.did)
  const refresh = bob.normal.refreshGroupState(groupId, bob.did)
  bob.upsertMyGroup({ groupId, role: 'member', joinedAt: 5 })
  expect(await refresh).toEqual({ verdict: 'unknown' })
  expect(bob.getMyGroup(groupId)?.joinedAt).toBe(5)
})

it('remembers a dissolved group as such, and sends nothing for a name that is the same', async () => {
  const { start } = await groupServices()
  const [alice, bob] = [start(), start()]
  const groupId = await makeGroup(alice, bob)
  await alice.normal.updateGroupMeta(groupId, { name: 'walks' })
  expect(alice.told).toEqual([])
  await alice.normal.dissolveGroup(groupId)

  expect(await bob.normal.refreshGroupState(groupId, bob.did)).toEqual({ verdict: 'gone' })
  expect([bob.isGroupDissolved(groupId), bob.chatOf(groupId)?.name]).toEqual([true, 'walks'])
})

it.each(['removal', 'dissolution'] as const)(
  'looks again after a %s once all is read that was said before',
  async (end) => {
    const { start } = await groupServices()
    const [alice, bob] = [start(), start()]
    const groupId = await makeGroup(alice, bob)
    if (end === 'removal') await alice.normal.removeGroupMember(groupId, bob.did)
    else await alice.normal.dissolveGroup(groupId)
    bob.unread.set(groupId, () => {})
    await bob.normal.refreshGroupState(groupId, bob.did)
    expect(bob.getMyGroup(groupId)).toBeDefined()

    // Bob is added once more, or a key comes that the last texts need.
    if (end === 'removal') await alice.normal.addGroupMembers(groupId, [bob.did])
    bob.upsertMyGroup({ groupId, role: 'member', joinedAt: 0 })
    const lookAgain = bob.unread.get(groupId)
    bob.unread.delete(groupId)
    lookAgain?.()
    await expect.poll(() => bob.getGroupMembers(groupId).length > 0).toBe(end === 'removal')
    await expect.poll(() => bob.getMyGroup(groupId) !== undefined).toBe(end === 'removal')
    expect(bob.isGroupDissolved(groupId)).toBe(end === 'dissolution')
  },
)

const ANN = { did: `did:vq:${'a'.repeat(32)}`, state: 'single', addedAt: 0 } as const

it.each([
  ['themselves', { ...ANN, remark: 'the bore', nickname: 'Ann' }, async () => ({}), 'Ann'],
  ['themselves, though never met', undefined, async () => ({ nickname: 'Ann' }), 'Ann'],
  ['nothing', { ...ANN, remark: 'the bore' }, async () => ({}), 'aaa…aaa'],
  ['nobody knows what', undefined, () => new Promise<never>(() => {}), 'aaa…aaa'],
])('names members to a group as they call %s', async (_, contact, resolvePeerCard, name) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const label = createMemberLabel({ getContact: () => contact, resolvePeerCard })(ANN.did)
  await vi.advanceTimersByTimeAsync(5_000)
  expect(await label).toBe(name)
})

import { createGroupDao } from '@quorl/persistence/dao'
import { expect, it, onTestFinished, vi } from 'vitest'
import { ALICE, BOB } from '../../message/testing/account.ts'
import { temporaryInstallation } from '../../message/testing/temporary.ts'
import type { GroupMember } from '../membership.ts'
import { createGroupsStore } from './groups-store.ts'

const [G1, G2, G3] = ['1', '2', '3'].map((digit) => digit.repeat(32))

const member = (memberRef: string, more: Partial<GroupMember> = {}): GroupMember => ({
  groupId: G1,
  memberRef,
  role: 'member',
  joinedEpoch: 0,
  status: 'active',
  ...more,
})

/** Alice's groups. The writes can be watched, and made to fail. */
async function groupsOf(installation = temporaryInstallation()) {
  const { accounts, clock, stop } = installation.start()
  onTestFinished(stop)
  const dao = createGroupDao(accounts.dbWrite)
  const repository = {
    ...dao,
    getAccountDb: () => accounts.getAccountDb(),
    openAccountDb: accounts.openAccountDb,
    upsertMyGroup: vi.fn(dao.upsertMyGroup),
    replaceGroupMembers: vi.fn(dao.replaceGroupMembers),
  }
  const groups = createGroupsStore({ repository, serverTimeNow: () => clock.now })
  await groups.loadGroupsForDid(ALICE)
  const changes = vi.fn()
  groups.subscribeMyGroups(changes)
  return { groups, repository, changes, clock, stop, installation }
}

it('finds everything again, and of a dissolved group only that it was one', async () => {
  const { groups, stop, installation } = await groupsOf()
  groups.upsertMyGroup({ groupId: G1, role: 'owner', joinedAt: 5, muted: true })
  groups.upsertMyGroup({ groupId: G2, role: 'member', joinedAt: 6 })
  groups.upsertMyGroup({ groupId: G3, role: 'member', joinedAt: 7 })
  groups.setGroupMembers(G1, [member(ALICE, { role: 'owner' }), member(BOB)])
  groups.removeGroupMember(G1, BOB)
  groups.setGroupDissolved(G2, true)
  groups.removeMyGroup(G2)
  groups.removeMyGroup(G3)
  await stop()

  const { groups: next } = await groupsOf(installation)
  expect(next.allMyGroups()).toEqual([{ groupId: G1, role: 'owner', joinedAt: 5, muted: true }])
  expect(next.getGroupMembers(G1)).toMatchObject([{ memberRef: ALICE, role: 'owner' }])
  expect([G1, G2, G3].map(next.isGroupDissolved)).toEqual([false, true, false])
})

it('keeps what a refresh brings again as the same object, and writes nothing', async () => {
  const first = await groupsOf()
  first.groups.upsertMyGroup({ groupId: G1, role: 'member', joinedAt: 0 })
  first.groups.upsertMyGroup({ groupId: G2, role: 'member', joinedAt: 7 })
  first.groups.setGroupMembers(G1, [member(ALICE), member(BOB)])
  await first.stop()

  const { groups, repository, changes, clock } = await groupsOf(first.installation)
  clock.now = 9000
  const [known, roster] = [groups.getMyGroup(G1), groups.getGroupMembers(G1)]
  expect(known?.joinedAt).toBe(1000)
  groups.upsertMyGroup({ groupId: G1, role: 'member', joinedAt: 0 })
  groups.setGroupMembers(G1, [member(BOB, { muteUntil: 0 }), member(ALICE)])
  expect(groups.getMyGroup(G1)).toBe(known)
  expect(groups.getGroupMembers(G1)).toBe(roster)
  expect(changes).not.toHaveBeenCalled()
  expect(repository.upsertMyGroup).not.toHaveBeenCalled()
  expect(repository.replaceGroupMembers).not.toHaveBeenCalled()

  groups.upsertMyGroup({ groupId: G1, role: 'owner', joinedAt: 0 })
  expect(groups.allMyGroups()).toMatchObject([
    { groupId: G2 },
    { groupId: G1, role: 'owner', joinedAt: 1000 },
  ])
  expect(changes).toHaveBeenCalledTimes(1)
})

it('looks at the same roster only once, and writes again what could not be written', async () => {
  const { groups, repository } = await groupsOf()
  const failure = new Error('disk full')
  repository.replaceGroupMembers.mockRejectedValueOnce(failure)
  repository.upsertMyGroup.mockRejectedValueOnce(failure)
  const source = {}
  const read = vi.fn(() => [member(ALICE)])
  const refresh = async () => {
    groups.upsertMyGroup({ groupId: G1, role: 'member', joinedAt: 5 })
    groups.setGroupMembers(G1, read, source)
    await Promise.allSettled([
      ...repository.upsertMyGroup.mock.results.map(({ value }) => value),
      ...repository.replaceGroupMembers.mock.results.map(({ value }) => value),
    ])
  }
  for (let round = 0; round < 4; round++) await refresh()
  expect(read).toHaveBeenCalledTimes(2)
  expect(repository.upsertMyGroup).toHaveBeenCalledTimes(2)
  expect(repository.replaceGroupMembers).toHaveBeenCalledTimes(2)
})

it('takes nothing from an account that was left meanwhile', async () => {
  const { groups, repository } = await groupsOf()
  groups.upsertMyGroup({ groupId: G1, role: 'member', joinedAt: 5 })
  const late = groups.loadGroupsForDid(ALICE)
  groups.clearGroupsInMemory()
  await late
  expect([groups.allMyGroups(), groups.isMyGroupsReady()]).toEqual([[], false])
  groups.upsertMyGroup({ groupId: G2, role: 'member', joinedAt: 5 })
  expect(repository.upsertMyGroup).toHaveBeenCalledTimes(1)
})

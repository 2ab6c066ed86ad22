/*
 * Runs the group DAO against a real test database and checks what ends up stored. The first test
 * follows one group through being joined, dissolved, joined again and left. The roster tests
 * replace the members of g1 and count the rows that the statements touch, then feed in rosters
 * that must be refused. The roster helper builds members whose refs differ by index, so a shorter
 * roster is a prefix of a longer one.
 */
import type { GroupMember } from '@quorl/app-core/domains/group'
import { expect, it, vi } from 'vitest'
import { currentDatabase, dbWrite } from '../testing/database.ts'
import { createGroupDao } from './group.ts'

const groups = createGroupDao(dbWrite)

const roster = (count: number): Required<GroupMember>[] =>
  Array.from({ length: count }, (_, i) => ({
    groupId: 'g1',
    memberRef: `did:vq:${100 + i}`,
    role: 'member',
    joinedEpoch: 1,
    status: 'active',
    muteUntil: 0,
  }))

it('remembers a group either as its own or as dissolved', async () => {
  const db = await currentDatabase()
  const state = async () => [
    (await groups.loadMyGroups(db)).map(({ groupId }) => groupId),
    await groups.loadDissolvedGroupIds(db),
  ]
  const group = { groupId: 'g1', role: 'owner', joinedAt: 5 } as const
  // Nothing is stored yet, so there is no row to mark: a group that was not the account's own does
  // not become a dissolved one.
  await groups.removeMyGroup(db, 'g1', true)
  expect(await state()).toEqual([[], []])
  await groups.upsertMyGroup(db, group)
  await groups.removeMyGroup(db, 'g1', true)
  expect(await state()).toEqual([[], ['g1']])
  await groups.upsertMyGroup(db, group)
  expect(await groups.loadMyGroups(db)).toEqual([{ ...group, muted: false }])
  expect(await state()).toEqual([['g1'], []])
  await groups.removeMyGroup(db, 'g1')
  expect(await state()).toEqual([[], []])
})

it('writes of a new roster only what differs, a hundred rows at a time', async () => {
  const db = await currentDatabase()
  // The spy still calls the real runAsync, so rows are written while the results are recorded.
  const writes = vi.fn(db.runAsync)
  const watched = { ...db, runAsync: writes }
  const rowsWritten = async (members: GroupMember[]) => {
    writes.mockClear()
    await groups.replaceGroupMembers(watched, 'g1', members)
    return Promise.all(writes.mock.results.map(async ({ value }) => (await value).changes))
  }
  expect(await rowsWritten(roster(250))).toEqual([100, 100, 50])
  // NULL role and status read back as 'member' and 'active', which is what the roster holds, so no
  // row counts as different.
  await db.execAsync('UPDATE group_member SET role = NULL, status = NULL')
  expect(await rowsWritten(roster(250))).toEqual([])

  const changed = roster(230)
  changed[7] = { ...changed[7], muteUntil: 99 }
  // Members 230 to 249 are gone and one has a new mute time. Deletes run before writes, hence 20
  // and then 1.
  expect(await rowsWritten(changed)).toEqual([20, 1])
  expect(await groups.loadGroupMembers(db, 'g1')).toEqual(changed)
  await groups.removeGroupMember(db, 'g1', changed[0].memberRef)
  await groups.upsertGroupMember(db, { ...changed[1], role: 'owner' })
  expect((await groups.loadGroupMembers(db, 'g1')).length).toBe(229)
})

// The first roster has two different members, so it fails on the group alone; the second stays in
// g1 and fails on the repeated ref.
it.each([
  ['names another group', [...roster(1), { ...roster(2)[1], groupId: 'g2' }]],
  ['names a member twice', [...roster(1), ...roster(1)]],
])('refuses a roster that %s', async (_, members) => {
  const db = await currentDatabase()
  await groups.replaceGroupMembers(db, 'g1', roster(3))
  await expect(groups.replaceGroupMembers(db, 'g1', members)).rejects.toThrow(
    'Invalid complete group roster',
  )
  expect(await groups.loadGroupMembers(db, 'g1')).toEqual(roster(3))
})

/*
 * Checks how a device settles the groups of an account's index that it lacks, and which empty
 * chats count as leftovers. The first tests run the index and the ghost rules alone, with mocked
 * steps or plain values. The last two start several devices over one simulated network, where a
 * second device of the same account has to end up with the groups of the first despite cut
 * requests or an outdated answer.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { quiet } from '../../../message/chat/receive/testing/scenes.ts'
import { groupServices } from '../testing/members.ts'
import { ghostPrivacyVerdict, selectGhostCandidates } from './ghosts.ts'
import { createGroupIndex, type GroupIndexEntry, type GroupVerdict } from './index-entries.ts'

beforeEach(quiet)

const GROUP = '1'.repeat(32)
const entry: GroupIndexEntry = {
  kind: 'normal',
  ref: { groupId: GROUP, role: 'member', joinedAt: 0, rev: '1' },
}

function steps(verdict: GroupVerdict['verdict']) {
  return {
    isLocalGroup: () => false,
    verify: vi.fn(async () => ({ verdict })),
    adopt: vi.fn(async () => {
      // Adopting fails on purpose: an entry whose verdict is known counts as done even then.
      throw new Error('full')
    }),
    deleteRef: vi.fn(async () => true),
    removeEmptyConversation: vi.fn(async () => false),
  }
}

it('asks ever more rarely for a group of which nobody can tell', async () => {
  const index = createGroupIndex()
  const unknown = steps('unknown')
  await index.reconcileIndexEntries('alice', [entry], unknown)
  const asked: number[] = []
  for (let round = 1; round <= 91; round++) {
    // Cleared so that the calls counted below belong to this round alone.
    unknown.verify.mockClear()
    await index.retryPendingIndexEntries('alice', unknown)
    if (unknown.verify.mock.calls.length > 0) asked.push(round)
  }
  // After the nth failure 2^n - 1 rounds are skipped, at most 29. Asked in round 1, it skips one
  // and asks in 3, then skips three and asks in 7. The fifth failure would skip 31, but the cap
  // makes it 29, so 31 is followed by 61 and 91.
  expect(asked).toEqual([1, 3, 7, 15, 31, 61, 91])

  await index.reconcileIndexEntries('alice', [entry], steps('member'))
  expect(index.isPendingIndexEntry('alice', entry)).toBe(false)
})

it('looks only at conversations that are known to be empty', () => {
  const chat = { kind: 'group', groupId: GROUP, messages: [], hasMore: false } as const
  const select = (...args: [isLocal?: boolean, decided?: string[]]) => {
    const others = [
      { ...chat, hasMore: true },
      { ...chat, hasMore: undefined },
    ] as const
    // Only the first may come through: the next two may have unloaded messages, and the last is no
    // group chat.
    const listed = [chat, ...others, { ...chat, kind: 'direct' as never }]
    const [isLocal = false, decided = []] = args
    return selectGhostCandidates(listed, () => isLocal, new Set(decided))
  }
  expect(select()).toEqual([{ groupId: GROUP, kind: 'normal' }])
  expect([select(true), select(false, [GROUP])]).toEqual([[], []])
})

// Each of the middle rows spoils one condition of the last, which alone gives 'gone'.
it.each([
  ['present', true, false, 'verify'],
  ['error', true, false, 'unknown'],
  ['absent', false, false, 'unknown'],
  ['absent', true, true, 'unknown'],
  ['absent', true, false, 'gone'],
] as const)('takes a privacy group for gone only when all say so: %s %s %s', (...known) => {
  const [gkState, indexComplete, inIndex, verdict] = known
  expect(ghostPrivacyVerdict({ gkState, indexComplete, inIndex })).toBe(verdict)
})

it('brings a second device in line with the first', async () => {
  const { net, start } = await groupServices()
  const [alice, bob] = [start(), start()]
  await bob.shareAccountKey()
  const make = (name: string) =>
    alice.normal.createGroup({ ownerDid: alice.did, name, memberDids: [bob.did] })
  const [walks, hikes, swims] = [await make('walks'), await make('hikes'), await make('swims')]
  for (const { groupId } of [walks, hikes, swims]) {
    bob.upsertMyGroup({ groupId, role: 'member', joinedAt: 0, muted: groupId === walks.groupId })
    await bob.normal.refreshGroupState(groupId, bob.did)
  }
  // The removal below must find all three in the index, or the second device would have no
  // outdated entry to clear.
  await expect.poll(() => bob.gateway.listMyGroups(bob.did)).toHaveLength(3)
  await alice.normal.removeGroupMember(hikes.groupId, bob.did)

  const other = start(bob.account)
  const fault = net.faults.on({ path: '/v1/groups/get', times: 3 }, 'cut')
  await other.restoreAll()
  // Guards against passing without a single request having been cut.
  expect(fault.hits).toBeGreaterThan(0)
  await other.restore.syncGroupsFromIndex(bob.did)
  // An entry left pending is passed over by the sync and asked about in rounds 1, 3 and 7, so
  // eight rounds give it three tries.
  for (let round = 0; round < 8; round++) await other.restore.retryPendingGroupIndex(bob.did)

  const names = [walks, hikes, swims].map(({ groupId }) => other.chatOf(groupId)?.name)
  expect(names).toEqual(['walks', undefined, 'swims'])
  expect(other.getMyGroupIds().toSorted()).toEqual([walks.groupId, swims.groupId].toSorted())

  const known = other.allMyGroups()
  await other.restoreAll()
  // The same object, not just an equal one: restoring again with nothing new must not replace the
  // list.
  expect(other.allMyGroups()).toBe(known)
  const index = await other.gateway.listMyGroups(bob.did)
  const muted = (groups: readonly { groupId: string; muted?: boolean }[]) =>
    groups.filter((group) => group.muted).map(({ groupId }) => groupId)
  expect([index.length, muted(index), muted(known)]).toEqual([2, [walks.groupId], [walks.groupId]])
})

it('reads the index again for a notice that comes while an answer is on its way', async () => {
  const { net, start } = await groupServices()
  const bob = start()
  const other = start(bob.account)
  const walks = { ownerDid: bob.did, name: 'walks', memberDids: [] }
  const { groupId } = await bob.normal.createGroup(walks)
  await expect.poll(() => bob.gateway.listMyGroups(bob.did)).toHaveLength(1)
  let second: Promise<void> | undefined
  const late = net.faults.on(
    { path: '/v1/my-groups/list', times: 2 }, // of both kinds
    {
      reply(reply) {
        // This call puts a new notice in place of the one the running sync had read. That sync
        // therefore does not delete it, and reads the index once more after the emptied answer.
        second = other.restore.syncGroupsFromIndex(bob.did)
        return { ...reply, normal: [] }
      },
    },
  )
  await other.restore.syncGroupsFromIndex(bob.did)
  await second
  expect([late.hits, other.getMyGroupIds()]).toEqual([2, [groupId]])
})

/*
 * Checks which messages the store is asked about for reactions, and when a question is repeated.
 * `screen` builds the reconciliation on fake ports with a clock and switches that a test can flip,
 * and `show` turns the recorded requests back into message numbers. The tests then compare the
 * numbers of successive looks at the same conversation.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { b64ToHex } from '../../../../lib/index.ts'
import type { DecryptorDeps } from '../receive/index.ts'
import { quiet } from '../receive/testing/scenes.ts'
import { createReactionReconciliation, type ReactionPorts } from './reactions.ts'
import type { Route } from './route.ts'

beforeEach(quiet)

const DEVICE = 'd1'.repeat(16)
const GROUP = '9c'.repeat(16)
const CHAT: Route = { peerDid: `did:vq:${'ab'.repeat(16)}` }
const MINUTE = 60_000

const ids = (...numbers: number[]): string[] => numbers.map((seq) => `${DEVICE}:${seq}`)

function screen() {
  const state = { now: 0, isCurrent: true, isAdmitted: true }
  const leave = { cancelled: false }
  const deps = { self16: new Uint8Array(16) } as DecryptorDeps
  const ports = {
    deps: () => deps,
    sameAccount: () => state.isCurrent,
    waitForBlockList: async () => state.isAdmitted,
    serverTimeNow: () => state.now,
    resolveStoreForSession: async () => 'https://store.example',
    listReactions: vi.fn<ReactionPorts['listReactions']>(async () => ({ reactions: [{}] })),
    parsePulled: vi.fn(),
    ingestStored: vi.fn(async () => {}),
    mergeStoredGroupReaction: vi.fn(async () => true),
  } satisfies ReactionPorts
  const { reconcileReactions, reactionCheckedAt } = createReactionReconciliation(ports)

  /** Answers the numbers of the messages that the store was asked about. */
  async function show(targetIds: string[], route = CHAT): Promise<number[]> {
    const before = ports.listReactions.mock.calls.length
    await reconcileReactions(route, targetIds, leave)
    const requests = ports.listReactions.mock.calls.slice(before)
    // The first 32 hex digits of the wire id are the device; the 16 after them are the message
    // number.
    return requests.map(([, { targetMsgId }]) => Number(`0x${b64ToHex(targetMsgId).slice(32)}`))
  }
  return { state, leave, ports, reactionCheckedAt, show }
}

it('asks about the last forty messages, once in ten minutes, and then forgets them', async () => {
  const { state, reactionCheckedAt, show } = screen()
  const numbers = Array.from({ length: 100 }, (_, i) => i + 1)
  // Of 100 ids the last 40 are asked about, which are 61 to 100.
  expect(await show(ids(...numbers))).toEqual(numbers.slice(60))
  // At 599,999 ms the check of 100, made at 0, still holds, while 101 is new. One millisecond
  // later 100 has reached the ten minutes and is asked about again, but 101 is only 1 ms old.
  state.now = 10 * MINUTE - 1
  expect(await show(ids(100, 101))).toEqual([101])
  state.now++
  expect(await show(ids(100, 101))).toEqual([100])
  // The other 39 checks from time 0 were dropped as well, which keeps the map from growing.
  expect(reactionCheckedAt.size).toBe(2)
})

it('asks again where the store did not answer, and never about what it cannot name', async () => {
  const { ports, show } = screen()
  // None of these yields a 16-byte device and a usable number, so no request is made for them.
  const unnamed = ['m1-1', ':1', `${DEVICE}:0`, `${DEVICE.slice(2)}:1`, `${'zz'.repeat(16)}:1`]
  // The failure hits message 1 alone: its check is taken back and the loop goes on to 2, so the
  // next look asks only about 1.
  ports.listReactions.mockRejectedValueOnce(new Error('ERR_NETWORK'))
  expect(await show([...unnamed, ...ids(1, 2)])).toEqual([1, 2])
  expect(await show(ids(1, 2))).toEqual([1])
})

it('asks again about a reaction of a group that nobody here can open yet', async () => {
  const { ports, show } = screen()
  // False means that the reaction waits for a key, so message 1 loses its check while 2 keeps its
  // own.
  ports.mergeStoredGroupReaction.mockResolvedValueOnce(false)
  expect(await show(ids(1, 2), { groupId: GROUP })).toEqual([1, 2])
  expect(await show(ids(1, 2), { groupId: GROUP })).toEqual([1])
})

// The last value is how often the answer is still merged. Leaving is looked at only before the
// next message, so the answer in hand is kept; a changed account is noticed before merging, so it
// is dropped.
it.each([
  ['the user leaves', ({ leave }) => Object.assign(leave, { cancelled: true }), 1],
  ['another account comes', ({ state }) => Object.assign(state, { isCurrent: false }), 0],
] satisfies [string, (scene: ReturnType<typeof screen>) => void, number][])(
  'stops after the request during which %s',
  async (_, interrupt, merged) => {
    const scene = screen()
    scene.ports.listReactions.mockImplementation(async () => {
      interrupt(scene)
      return { reactions: [{}] }
    })
    expect(await scene.show(ids(1, 2))).toEqual([1])
    expect(scene.ports.ingestStored).toHaveBeenCalledTimes(merged)
  },
)

it('asks for nothing while the block list is not known', async () => {
  const { state, show } = screen()
  state.isAdmitted = false
  expect(await show(ids(1))).toEqual([])
})

it('names a message of a privacy group by the start of its signing key', async () => {
  const { ports, show } = screen()
  const route = { privacyGroupId: GROUP }
  // The id carries 32 bytes of key, of which the first 16 serve as the device, and 258 becomes
  // 0x0102 in the last eight bytes.
  await show([`${DEVICE}${'00'.repeat(16)}:258`], route)
  const [[, { targetMsgId, scope }]] = ports.listReactions.mock.calls
  expect([b64ToHex(targetMsgId), scope]).toEqual([`${DEVICE}0000000000000102`, 'g'])
  expect(ports.mergeStoredGroupReaction.mock.calls).toEqual([[route, {}]])
})

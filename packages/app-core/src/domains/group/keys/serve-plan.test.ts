import { expect, it } from 'vitest'
import { adoptByProof, stepChain } from '../key-chain.ts'
import type { GroupKey, GroupKind } from '../membership.ts'
import { planServe } from './serve-plan.ts'

const GROUP = '0a'.repeat(16)
const keyOf = (epoch: number): GroupKey => ({ epoch, key: new Uint8Array(32).fill(epoch + 1) })

interface Case {
  readonly kind?: GroupKind
  readonly held: readonly number[]
  readonly joined: number
  readonly source?: string
  readonly joins?: readonly number[]
  readonly sameAccount?: boolean
  readonly active?: boolean
  readonly only?: number
}

it.each<[string, Case, give: number[], derived: number[]]>([
  ['the first key for the first change', { held: [0], joined: 1, joins: [1] }, [0], []],
  ['a key two joins away', { held: [0], joined: 3, joins: [2, 3] }, [3], [2, 3]],
  ['nothing beyond a removal', { held: [0], joined: 3, joins: [3] }, [], []],
  ['the newest for a first member', { held: [0, 2, 3], joined: 0, source: 'create' }, [3], []],
  ['the newest and that of the join', { held: [2, 3, 4, 5], joined: 3 }, [3, 5], []],
  ['one that is asked for', { held: [2, 3, 4, 5], joined: 3, only: 4 }, [4], []],
  ['none from before the join', { held: [2, 3, 4, 5], joined: 3, only: 2 }, [], []],
  [
    'the newest for another own device',
    { held: [0, 2, 5], joined: 2, sameAccount: true },
    [2, 5],
    [],
  ],
  ['nothing for who is gone', { held: [0, 2], joined: 0, active: false }, [], []],
  [
    'all that a privacy member may have',
    { kind: 'privacy', held: [1, 2, 3], joined: 2 },
    [2, 3],
    [],
  ],
])('gives %s', (_, { kind = 'normal', held, joined, joins = [], ...more }, give, derived) => {
  const { source = 'owner-add', sameAccount = false, active = true, only } = more
  const plan = planServe({
    kind,
    groupId: GROUP,
    held: held.map(keyOf),
    requester: { active, joinedEpoch: joined, source, sameAccount },
    isJoinEpoch: (epoch) => joins.includes(epoch),
    onlyEpoch: only,
  })
  expect(plan.give.map(({ epoch }) => epoch)).toEqual(give)
  expect(plan.derived.map(({ epoch }) => epoch)).toEqual(derived)
})

it.each([
  ['from the newest key', [0, 3], 3, 5, true],
  ['from an older one, where a removal was taken back', [2, 4], 2, 6, true],
  ['as far as it goes', [2], 2, 66, true],
  ['no farther', [2], 2, 67, false],
  ['not back', [2, 6], 2, 5, false],
])('steps to the key that opens a message: %s', (_, held, from, target, isFound) => {
  const chain = stepChain(keyOf(from).key, from, target, GROUP)
  const opens = (key: Uint8Array) => `${key}` === `${chain.at(-1)?.key}`
  const adopted = adoptByProof(held.map(keyOf), target, 'normal', GROUP, opens)
  expect(adopted).toEqual(isFound ? chain : null)
})

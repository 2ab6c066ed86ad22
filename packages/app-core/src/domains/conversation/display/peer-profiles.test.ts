import { expect, it, onTestFinished, vi } from 'vitest'
import type { Contact, PeerCard } from '../contacts/index.ts'
import { createPeerProfiles } from './peer-profiles.ts'

const [BOB, EVE] = ['b', 'e'].map((digit) => digit.repeat(32))

/** Peers who present themselves so, by their hex. */
function open(cards: Record<string, PeerCard>, record?: Contact) {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const fetchPeerCardsMany = vi.fn(
    async (_dids: readonly string[]) => new Map(Object.entries(cards)),
  )
  const profiles = createPeerProfiles({
    getContact: () => record,
    resolvePeerCard: async () => ({}),
    fetchPeerCardsMany,
    takeCards() {},
    serverTimeNow: Date.now,
  })
  return { ...profiles, fetchPeerCardsMany }
}

it('asks for all who are missed at once, and for nobody twice within half a minute', async () => {
  const { personDisplayName, getVersion, fetchPeerCardsMany } = open({ [BOB]: { username: 'bob' } })
  const names = () => [BOB, `did:vq:${EVE.toUpperCase()}`].map((did) => personDisplayName(did))
  expect(names()).toEqual(['bbb…bbb', 'EEE…EEE'])
  await vi.advanceTimersByTimeAsync(0)
  expect(names()).toEqual(['@bob', 'EEE…EEE'])
  await vi.advanceTimersByTimeAsync(29_999)
  names()
  expect(fetchPeerCardsMany.mock.calls).toEqual([
    [[`did:vq:${BOB}`, `did:vq:${EVE.toUpperCase()}`]],
  ])
  await vi.advanceTimersByTimeAsync(1)
  names()
  await vi.advanceTimersByTimeAsync(0)
  expect(fetchPeerCardsMany).toHaveBeenCalledTimes(2)
  expect(getVersion()).toBe(1)
})

it.each<[string, PeerCard, PeerCard]>([
  ['without a nickname', { username: 'bob' }, { nickname: 'Bob', username: 'bob' }],
  ['whose nickname was cleared', { nickname: '' }, { nickname: '' }],
  ['that could not be read', {}, { nickname: 'Bob', avatarRef: 'builtin:clay-01' }],
])('takes over a later card: %s', async (_, later, taken) => {
  const cards: Record<string, PeerCard> = {
    [BOB]: { nickname: 'Bob', avatarRef: 'builtin:clay-01' },
  }
  const { warmPeerCards, getPeerCard } = open(cards)
  await warmPeerCards([BOB])
  cards[BOB] = later
  await vi.advanceTimersByTimeAsync(30_000)
  await warmPeerCards([BOB])
  expect(getPeerCard(BOB)).toEqual(taken)
})

it('still calls somebody by their name whom another device has blocked', async () => {
  const { warmPeerCards, personDisplayName } = open(
    { [BOB]: { nickname: 'Bob' } },
    { did: `did:vq:${BOB}`, state: 'blocked', addedAt: 0 },
  )
  await warmPeerCards([BOB])
  expect(personDisplayName(BOB)).toBe('Bob')
})

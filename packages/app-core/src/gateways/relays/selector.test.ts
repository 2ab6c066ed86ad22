/*
 * Tests how relays are probed, scored, ordered and chosen. selectorOver builds a selector whose
 * relays answer after 10 ms of fake time, so the scores are exact. The tests then compare the
 * order and the preferred relay before and after a probe; the last two tables check pickWeighted
 * and scoreRelay alone.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RelayRecord } from './records.ts'
import { createRelaySelector, pickWeighted, type RelayProbe, scoreRelay } from './selector.ts'

const NOW = Date.parse('2026-03-01T12:00:00Z')
const MINUTE = 60_000

beforeEach(() => {
  // performance is faked as well, because round trips are measured on it.
  vi.useFakeTimers({ now: NOW, toFake: ['Date', 'performance', 'setTimeout'] })
})
afterEach(() => {
  vi.useRealTimers()
})

const recordOf = (peerId: string): RelayRecord => ({
  peerId,
  wakuMultiaddrs: [],
  rest: { host: peerId || 'unnamed', port: 443, scheme: 'https' },
  clusterId: 57180,
  shards: [0],
})

/** Relays by name, with what each says of itself after 10 ms. */
async function selectorOver(stats: Record<string, object>, serverTimeNow = Date.now) {
  const records = Object.keys(stats).map(recordOf)
  const httpGetJson = vi.fn(async (base: string) => {
    await new Promise((resolve) => setTimeout(resolve, 10))
    const peerId = base.replace('https://', '')
    const idle = { peerId, clients: 0, maxClients: 10, cpu: 0, accepting: true, sampledAt: NOW }
    // The given stats come last, so a test can override even the peer id a relay claims.
    return { ...idle, ...stats[peerId] }
  })
  const selector = createRelaySelector({ httpGetJson, serverTimeNow })
  const prewarm = async () => {
    // Two calls at once must share one pass; the count of requests shows it. Time is advanced
    // before awaiting, or the answers would never arrive.
    const pass = Promise.all([selector.prewarm(records), selector.prewarm(records)])
    await vi.advanceTimersByTimeAsync(10)
    await pass
  }
  const order = () =>
    selector
      .orderByScore(records)
      .map(({ peerId }) => peerId || '?')
      .join(' ')
  // With a random number of 0 the first of the nearly best is taken.
  const preferred = (currentPeerId?: string) =>
    selector.preferredPeerId(records, { currentPeerId, rng: () => 0 })
  return { ...selector, prewarm, order, preferred, requests: httpGetJson.mock.calls }
}

it('ranks relays by what they say of themselves, and leaves none out', async () => {
  const { prewarm, order, preferred, requests } = await selectorOver({
    '': {},
    full: { clients: 10 },
    closed: { accepting: undefined },
    other: { peerId: 'full' },
    past: { sampledAt: NOW - 30_001 },
    busy: { cpu: 0.5 },
    idle: {},
  })
  // Before any probe the given order stands, and the current choice is returned untouched.
  expect([order(), preferred(), preferred('busy')]).toEqual([
    '? full closed other past busy idle',
    '',
    'busy',
  ])
  await prewarm()
  // The scores are 10 for idle, 10 + 50 = 60 for busy and 10 + 100 = 110 for full. The other four
  // have no usable score and keep their given order at the end.
  expect(order()).toBe('idle busy full ? closed other past')
  // A full relay that still accepts stays the choice; a closed one is replaced by the best.
  expect([preferred(), preferred('full'), preferred('closed')]).toEqual(['idle', 'full', 'idle'])
  // Seven relays but six requests: the one without a peer id is not asked.
  expect(requests).toHaveLength(6)
})

it('puts a relay that failed behind the others for five minutes', async () => {
  const { prewarm, order, preferred, reportFailure } = await selectorOver({ a: {}, b: { cpu: 1 } })
  await prewarm()
  reportFailure('a')
  expect([order(), preferred('a')]).toEqual(['b a', 'b'])
  // At exactly five minutes the failure no longer counts, and the old score of a applies again.
  vi.setSystemTime(Date.now() + 5 * MINUTE)
  expect([order(), preferred('a')]).toEqual(['a b', 'a'])
  // Now the probe itself is ten minutes old and has expired, so no relay is preferred.
  vi.setSystemTime(Date.now() + 5 * MINUTE)
  expect([order(), preferred()]).toEqual(['a b', ''])
})

it('measures the way to a relay although its answer sets the clock back', async () => {
  let ahead = 20_000
  const { prewarm, preferred, order } = await selectorOver({ a: {}, b: { cpu: 1 } }, () => {
    return Date.now() + ahead
  })
  // The clock falls back by 20 seconds halfway through the answer. Measured on it, the round trip
  // would be 10 - 20,000 = -19,990 ms.
  setTimeout(() => {
    ahead = 0
  }, 5)
  await prewarm()
  expect([order(), preferred()]).toEqual(['a b', 'a'])
})

it('asks the relays anew once it has forgotten what they said', async () => {
  const { prewarm, order, invalidate } = await selectorOver({ a: { cpu: 1 }, b: {} })
  await prewarm()
  invalidate()
  expect(order()).toBe('a b')
  await prewarm()
  expect(order()).toBe('b a')
})

/**
 * Only the fields that pickWeighted reads are filled in.
 */
const probe = (name: string, score: number) => ({ record: recordOf(name), score }) as RelayProbe

// With 100 and 115 both lie within 1.2 times the best, and the first has (1/100) / (1/100 + 1/115)
// = 0.535 of the weight, so 0.53 and 0.54 fall on either side. A score of 130 exceeds 120 and
// drops out. Zeros must not divide by zero.
it.each([
  [[100, 115], 0.53, 0],
  [[100, 115], 0.54, 1],
  [[100, 115], 1, 1],
  [[130, 100], 0.99, 1],
  [[0, 0], 0.6, 1],
])('picks among the scores %j with %d number %d', (scores, random, index) => {
  const probes = scores.map((score, i) => probe(String(i), score))
  expect(pickWeighted(probes, () => random).record.peerId).toBe(String(index))
})

// Unknown figures count as full: 10 + 100 + 100 = 210. The second case is 10 + 20 + 25 = 55. The
// third limits cpu to 1, treats zero places as full and adds 80 for the other region: 290.
it.each([
  [{}, 210],
  [{ cpu: 0.2, clients: 1, maxClients: 4 }, 55],
  [{ cpu: 7, clients: 1, maxClients: 0, region: 'us' }, 290],
])('scores %j with %d', (stat, score) => {
  const full = { peerId: 'a', clients: Number.NaN, maxClients: 4, cpu: Number.NaN }
  const known = { accepting: true, sampledAt: NOW, ...full, ...stat }
  expect(scoreRelay({ record: recordOf('a'), rttMs: 10, stat: known }, 'eu')).toBeCloseTo(score)
})

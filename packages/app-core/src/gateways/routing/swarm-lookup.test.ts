import { setImmediate } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createSwarmLookup } from './swarm-lookup.ts'

const NOW = Date.parse('2026-03-01T12:00:00Z')
const DAY = 24 * 3_600_000

beforeEach(() => vi.useFakeTimers({ now: NOW, toFake: ['Date'] }))
afterEach(() => vi.useRealTimers())

const routeTo = (host: string) => ({ endpoints: [{ host, http_port: 443 }], ttl_seconds: 60 })

function lookupWith(stored: Record<string, unknown> = {}, answer: object = routeTo('new')) {
  const counts: string[] = []
  const postProto = vi.fn(async () => ({ ...answer }))
  const kv = {
    get: async (key: string) => stored[key],
    async set(key: string, value: unknown) {
      stored[key] = value
    },
    async remove(key: string) {
      delete stored[key]
    },
  }
  const { swarmLookup, invalidateSwarmCache } = createSwarmLookup({
    kv,
    postProto,
    restUrls: async () => ['https://relay'],
    serverTimeNow: Date.now,
    bumpSync: (outcome) => counts.push(outcome.replace('swarm', '')),
  })
  const find = async (type: 'receiver' | 'backup' = 'receiver') => {
    const route = await swarmLookup(type, 'ab', { requireRoutableEndpoint: true })
    return JSON.stringify(route).includes('new') ? 'new' : 'old'
  }
  return { invalidateSwarmCache, find, counts, stored, requests: postProto.mock.calls }
}

it('asks the relays once for callers that come together, and remembers', async () => {
  const { find, counts, stored, requests } = lookupWith()
  await Promise.all([find(), find()])
  vi.setSystemTime(NOW + 59_999)
  await find()
  expect(counts).toEqual(['Shared', 'Miss', 'Hit'])
  expect(requests).toEqual([
    ['https://relay', '/v1/swarm-lookup', { type: 'receiver', addr: '0xab' }, expect.anything()],
  ])
  expect(stored).toEqual({
    'swarm.route.v1.receiver|0xab|1': { resp: routeTo('new'), at: NOW, ttlMs: 60_000 },
  })
})

it.each([
  ['fresh', 59_999, 'old', 'DiskHit', 0],
  ['stale', 60_000, 'old', 'DiskSwr', 1],
  ['too old', 7 * DAY, 'new', 'Miss', 1],
  ['from a clock that was ahead', -60_000, 'old', 'DiskSwr', 1],
  ['from a clock that was far ahead', -7 * DAY, 'new', 'Miss', 1],
])('takes a route of an earlier run: %s', async (_, age, route, outcome, requests) => {
  const entry = { resp: routeTo('old'), at: NOW - age, ttlMs: 60_000 }
  const lookup = lookupWith({ 'swarm.route.v1.receiver|0xab|1': entry })
  expect(await lookup.find()).toBe(route)
  expect(lookup.counts).toEqual([outcome])
  await setImmediate()
  expect(lookup.requests).toHaveLength(requests)
})

it('trusts no answer for longer than it said, even when the clock is set back', async () => {
  const { find, counts } = lookupWith()
  await find('backup')
  vi.setSystemTime(NOW - 1)
  await find('backup')
  expect(counts).toEqual(['Miss', 'Miss'])
})

it('keeps neither routes to backups nor useless answers', async () => {
  const backup = lookupWith()
  await backup.find('backup')
  expect(backup.stored).toEqual({})

  const useless = lookupWith({}, routeTo('127.0.0.1'))
  await useless.find()
  await useless.find()
  expect([useless.counts, useless.stored]).toEqual([['Miss', 'Miss'], {}])
})

it('forgets a route on demand', async () => {
  const { find, invalidateSwarmCache, requests, stored } = lookupWith()
  await find()
  await invalidateSwarmCache('receiver', '0xab')
  expect(stored).toEqual({})
  await find()
  expect(requests).toHaveLength(2)
})

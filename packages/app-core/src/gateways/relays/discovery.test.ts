/*
 * Runs relay discovery against a stubbed fetch, an in-memory cache and a fixed clock. Each test
 * describes the network and the cache through directory, asks for relays, and then compares both
 * the answer and the list of requested addresses. That list shows whether the memory, the cache or
 * the network was used.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { until } from '../testing/time.ts'
import { createRelayDiscovery } from './discovery.ts'

const NOW = Date.parse('2026-03-01T12:00:00Z')
const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

// Only Date is faked: real timers keep running, so until can wait for work in the background.
beforeEach(() => {
  vi.useFakeTimers({ now: NOW, toFake: ['Date'] })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/**
 * A record that passes every check by default; each test spoils one property through the second
 * argument.
 */
const record = (peerId: string, more: object = {}) => ({
  peerId,
  wakuMultiaddrs: [`/dns4/${peerId}/tcp/1/p2p/${peerId}`],
  rest: { host: peerId, port: 443, scheme: 'https' },
  clusterId: 57180,
  shards: [0, 1],
  sig: 'good',
  ...more,
})

/** A directory in a network where only these addresses answer. */
function directory(answers: Record<string, object>, stored?: object, seedUrl = 'https://seed/') {
  const requests: string[] = []
  vi.stubGlobal('fetch', async (url: string) => {
    requests.push(url)
    return answers[url] ? Response.json(answers[url]) : new Response('', { status: 503 })
  })
  // Without stored content the cache holds the text "null", not a missing entry, so that the
  // parsing path is taken too.
  const cache = new Map([['relay.records.cache.v2', JSON.stringify(stored ?? null)]])
  const discovery = createRelayDiscovery({
    config: {
      RELAY_SEED_URL: seedUrl,
      RELAY_REST_URLS: ['http://own:80/x', 'https://other'],
      RELAY_WAKU_TCP_MULTIADDRS: ['/ip4/1.2.3.4/tcp/1/p2p/own'],
      WAKU_CLUSTER_ID: 57180,
      WAKU_SHARD: 0,
      WAKU_SHARDS: [0],
    },
    cache: {
      getItem: async (key) => cache.get(key) ?? null,
      setItem: async (key, text) => void cache.set(key, text),
    },
    now: Date.now,
    verifyRecord: ({ sig }) => sig === 'good',
  })
  const urls = discovery.getRelayRestUrls
  return { urls, getRelays: discovery.getRelays, requests, cache }
}

/**
 * The blank host must be skipped, and the missing port of r1 must become 443.
 */
const seed = { relays: [{ host: 'r1' }, { host: ' ' }, { host: 'r2', port: 8443 }] }
const reachable = {
  'https://seed/': seed,
  'https://r1/v1/relays': { relays: [] },
  'https://r2:8443/v1/relays': {
    relays: [
      record('new'),
      record('http', { rest: { host: 'http', scheme: 'http' } }),
      record('forged', { sig: 'bad' }),
      record('elsewhere', { clusterId: 1 }),
      record('othershard', { shards: [1] }),
      record('nowhere', { wakuMultiaddrs: [''] }),
    ],
  },
}
/**
 * The second relay names no port and gets 443. That is not the default of http, so it stays
 * visible in the address.
 */
const found = ['https://new', 'http://http:443']

// Two calls at once cause only three requests, so they share one fetch. The empty answer of r1
// counts as a failure, and r2 supplies the records.
it('asks the relays of the seed, and keeps those of its own network that prove themselves', async () => {
  const { urls, requests, cache } = directory(reachable)
  expect(await Promise.all([urls(), urls()])).toEqual([found, found])
  expect(requests).toEqual(['https://seed/', 'https://r1/v1/relays', 'https://r2:8443/v1/relays'])
  const stored = JSON.parse(cache.get('relay.records.cache.v2') ?? '')
  expect(stored).toMatchObject({ at: NOW, ttlMs: 5 * MINUTE, records: [{ peerId: 'new' }, {}] })
})

// The last number counts requests: 0 when the cache suffices, 3 for the seed and both relays. With
// a lifetime of five minutes, four minutes is fresh; six days is stale but still served while a
// fetch runs; seven days is too old.
it.each([
  ['fresh', { at: NOW - 4 * MINUTE }, ['https://old'], 0],
  ['stale', { at: NOW - 6 * DAY }, ['https://old'], 3],
  ['from a clock that was ahead', { at: NOW + MINUTE }, ['https://old'], 3],
  ['too old', { at: NOW - 7 * DAY }, found, 3],
  ['without a date', {}, found, 3],
  ['forged', { at: NOW, records: [record('old', { sig: 'bad' })] }, found, 3],
])('takes the relays of an earlier run: %s', async (_, entry, expected, requested) => {
  const { urls, requests } = directory(reachable, { records: [record('old')], ...entry })
  expect(await urls()).toEqual(expected)
  // A stale answer returns before its background fetch is done, so the requests have to be
  // awaited.
  await until(() => requests.length >= requested)
  expect(requests).toHaveLength(requested)
})

it.each([
  ['the last known relays, however old', { records: [record('old')] }, ['https://old']],
  ['the configured ones', undefined, ['http://own', 'https://other']],
])('falls back on %s, for half a minute', async (_, stored, expected) => {
  const { urls, requests } = directory({}, stored)
  expect(await urls()).toEqual(expected)
  // One millisecond before the half minute ends memory still answers; at exactly 30,000 ms the
  // seed is asked again.
  vi.setSystemTime(NOW + 29_999)
  await urls()
  expect(requests).toHaveLength(1)
  vi.setSystemTime(NOW + 30_000)
  await urls()
  expect(requests).toHaveLength(2)
})

// Even a fresh cache is ignored here. The second REST address has no Waku address beside it, hence
// the empty peer id.
it('uses the configured relays alone without a seed', async () => {
  const { getRelays, requests } = directory(reachable, { records: [record('old')], at: NOW }, '')
  expect(await getRelays()).toMatchObject([
    { peerId: 'own', rest: { host: 'own', port: 80, scheme: 'http' }, clusterId: 57180 },
    { peerId: '', wakuMultiaddrs: [], rest: { host: 'other', port: 443 } },
  ])
  expect(requests).toEqual([])
})

/*
 * Finds relays in two steps: the seed names some relays, and those are asked for the records of
 * all they know. getRelays tries the cheapest source first: memory, then the cache, then the
 * network. Outdated but usable cache entries are served at once while ensureFetch renews them.
 * Whatever is chosen there goes through memory, whose lifetime decides when the next lookup
 * happens. Without a seed address none of this runs and the configuration alone answers.
 */
import { asList, asNumber, asRecord, asText, messageOf, singleFlight } from '../../lib/index.ts'
import { type Dated, isFresh, isUsable } from '../freshness.ts'
import { baseUrl, fetchText } from '../http/index.ts'
import { parseRecord, parseRestUrl, peerIdOf, type RelayRecord, restToUrl } from './records.ts'

const CACHE_KEY = 'relay.records.cache.v2'
const REQUEST_TIMEOUT_MS = 8_000
/**
 * Given to every fetched list, and to cache entries whose own lifetime is not positive.
 */
const DEFAULT_TTL_MS = 300_000
/** How long the fallback serves before the directory is tried again. */
const NEG_TTL_MS = 30_000
/** How long outdated records serve while fresh ones are fetched. */
const SWR_MEM_MS = 30_000

export interface RelayDiscoveryPorts {
  config: {
    /** Empty where only the configured relays serve. */
    RELAY_SEED_URL: string
    RELAY_REST_URLS: readonly string[]
    /** The i-th belongs to the i-th of the REST addresses. */
    RELAY_WAKU_TCP_MULTIADDRS: readonly string[]
    WAKU_CLUSTER_ID: number
    /**
     * A fetched record must list this shard to be kept; WAKU_SHARDS only fills the records made
     * from the configuration.
     */
    WAKU_SHARD: number
    WAKU_SHARDS: readonly number[]
  }
  cache: {
    getItem(key: string): Promise<string | null>
    setItem(key: string, text: string): Promise<void>
  }
  now(): number
  /** Any relay may speak of the others: only records that prove themselves are used. */
  verifyRecord(record: RelayRecord): boolean
}

interface Known extends Dated {
  readonly records: readonly RelayRecord[]
}

/**
 * Throws on a refusal, a timeout or text that is not JSON, so callers treat all of these as one
 * kind of failure.
 */
async function fetchJson(url: string): Promise<unknown> {
  const init = { headers: { Accept: 'application/json' } }
  const { ok, status, text } = await fetchText(url, init, { timeoutMs: REQUEST_TIMEOUT_MS })
  if (!ok) throw new Error(`HTTP ${status} @ ${url}`)
  return JSON.parse(text)
}

function seedBases(answer: unknown): string[] {
  const { relays } = asRecord(answer)
  if (!Array.isArray(relays)) throw new Error('seed 响应缺 relays 数组')
  const bases = relays.flatMap((relay) => {
    const { host, port } = asRecord(relay)
    const name = asText(host).trim()
    return name ? [baseUrl('https', name, asNumber(port) || 443)] : []
  })
  if (bases.length === 0) throw new Error('seed relays 为空或全部非法')
  return bases
}

/** The relays of the program's network. Whatever fails, the last known or configured ones serve. */
export function createRelayDiscovery(ports: RelayDiscoveryPorts) {
  const { config, cache, now, verifyRecord } = ports
  let memory: Known | undefined

  // Replaces what memory holds and starts its lifetime now, so the same records can be kept
  // briefly or long depending on where they came from.
  const hold = (records: readonly RelayRecord[], ttlMs: number) => {
    memory = { records, at: now(), ttlMs }
    return records
  }

  // Used for network answers and for the cache alike: stored records have to prove themselves
  // again on each read.
  const parseRecords = (list: unknown): RelayRecord[] =>
    asList(list).flatMap((raw) => {
      const record = parseRecord(raw)
      return record && verifyRecord(record) ? [record] : []
    })

  const staticRecords = (): RelayRecord[] =>
    config.RELAY_REST_URLS.map((url, i) => {
      const address = config.RELAY_WAKU_TCP_MULTIADDRS[i]
      return {
        peerId: peerIdOf(address ?? ''),
        wakuMultiaddrs: address ? [address] : [],
        rest: parseRestUrl(url),
        clusterId: config.WAKU_CLUSTER_ID,
        shards: config.WAKU_SHARDS,
      }
    })

  // Gives undefined for an absent, unreadable or empty entry and never throws, since the fallback
  // in ensureFetch relies on it. Age is left to the caller, because the fallback accepts entries
  // of any age.
  async function readCache(): Promise<Known | undefined> {
    try {
      const text = await cache.getItem(CACHE_KEY)
      if (!text) return
      const { records: stored, at, ttlMs } = asRecord(JSON.parse(text))
      const records = parseRecords(stored)
      if (records.length === 0) return
      const lifetime = asNumber(ttlMs)
      return { records, at: asNumber(at), ttlMs: lifetime > 0 ? lifetime : DEFAULT_TTL_MS }
    } catch (error) {
      console.warn('[relay-2hop] 读缓存失败:', messageOf(error))
    }
  }

  async function askDirectory(base: string): Promise<RelayRecord[]> {
    const records = parseRecords(asRecord(await fetchJson(`${base}/v1/relays`)).relays)
    // An empty list must reject, or the relay that answers first with nothing would win the race
    // in twoHopFetch.
    if (records.length === 0) throw new Error(`${base}/v1/relays 解析后为空`)
    return records
  }

  async function twoHopFetch(): Promise<readonly RelayRecord[]> {
    const bases = seedBases(await fetchJson(config.RELAY_SEED_URL))
    // The first relay with a non-empty list wins. The race rejects only when every relay has
    // failed, and then the separate messages are joined into one.
    const all = await Promise.any(bases.map(askDirectory)).catch(({ errors }: AggregateError) => {
      throw new Error(errors.map(messageOf).join('; '))
    })
    const records = all.filter(
      ({ clusterId, shards }) =>
        clusterId === config.WAKU_CLUSTER_ID && shards.includes(config.WAKU_SHARD),
    )
    if (records.length === 0) throw new Error('全量 relay 经 cluster/shards 过滤后为空')
    // Has to come before the write below, which stores memory itself with its date and lifetime.
    hold(records, DEFAULT_TTL_MS)
    try {
      await cache.setItem(CACHE_KEY, JSON.stringify(memory))
    } catch (error) {
      // A failed write costs only the next start its cache; the fetched records still serve.
      console.warn('[relay-2hop] cache_write_failed', messageOf(error))
    }
    return records
  }

  // Calls that overlap share one run. It also resolves when the fetch fails, which is why
  // getRelays may start it without waiting or catching.
  const ensureFetch = singleFlight<void, readonly RelayRecord[]>(async () => {
    try {
      return await twoHopFetch()
    } catch (error) {
      console.warn('[relay-2hop] 两跳拉取失败,回退缓存/静态锚:', messageOf(error))
      // The short lifetime applies to memory alone. Nothing is written to the cache, so a fallback
      // never replaces fetched records there.
      return hold((await readCache())?.records ?? staticRecords(), NEG_TTL_MS)
    }
  })

  async function getRelays(): Promise<readonly RelayRecord[]> {
    if (!config.RELAY_SEED_URL) return staticRecords()
    if (memory && isFresh(memory, now())) return memory.records

    const stored = await readCache()
    if (stored && isFresh(stored, now())) {
      memory = stored
      return stored.records
    }
    if (stored && isUsable(stored, now())) {
      // Held before the fetch starts, so calls in the meantime are answered from memory; the fetch
      // then overwrites it.
      hold(stored.records, SWR_MEM_MS)
      void ensureFetch()
      return stored.records
    }
    return ensureFetch()
  }

  return {
    getRelays,

    getRelayRestUrls: async (): Promise<string[]> =>
      (await getRelays()).map(({ rest }) => restToUrl(rest)),

    /** Looks the relays up before anybody waits for them. */
    prewarmRelaySeed(): void {
      if (!config.RELAY_SEED_URL) return
      getRelays().catch((error) => console.warn('[relay-2hop] prewarm_failed', messageOf(error)))
    },
  }
}

import { asRecord, messageOf, singleFlight } from '../../lib/index.ts'
import { type Dated, isFresh, isUsable } from '../freshness.ts'
import type { StoreTransport } from '../store/index.ts'
import { lookupTtlMs, type SwarmRoute, storeBaseFrom } from './endpoints.ts'
import { hedgedRace } from './hedged-race.ts'

const ROUTE_DISK_PREFIX = 'swarm.route.v1.'
const ROUTE_SWR_MEM_MS = 30_000

/** An account; a one-to-one conversation or a group; a sealed backup. */
export type AddressType = 'receiver' | 'session' | 'backup'

type Outcome = 'swarmHit' | 'swarmShared' | 'swarmDiskHit' | 'swarmDiskSwr' | 'swarmMiss'

export interface SwarmPorts extends Pick<StoreTransport, 'postProto'> {
  serverTimeNow(): number
  /** The relays' addresses, best first. It fails rather than give none. */
  restUrls(): Promise<readonly string[]>
  kv: {
    get(key: string): Promise<unknown>
    set(key: string, value: unknown): Promise<void>
    remove(key: string): Promise<void>
  }
  /** Counts how the lookups of a synchronisation went. */
  bumpSync(outcome: Outcome): void
}

interface Entry extends Dated {
  readonly resp: SwarmRoute
}

/** It says all there is to ask, so that equal questions share their answer. */
const routeKey = (type: AddressType, addressHex: string, routable: boolean): string =>
  `${type}|0x${addressHex.replace(/^0x/, '')}|${routable ? 1 : 0}`

const isPersistable = (key: string): boolean => !key.startsWith('backup|')

const serves = (key: string, route: SwarmRoute): boolean =>
  key.endsWith('|0') || storeBaseFrom(route) !== undefined

export type SwarmLookup = ReturnType<typeof createSwarmLookup>

/** Finds the stores of an address. What is known serves at once, in this run and in later ones. */
export function createSwarmLookup(ports: SwarmPorts) {
  const { kv, postProto, serverTimeNow, restUrls, bumpSync } = ports
  const memory = new Map<string, Entry>()
  const searches = new Map<string, Promise<SwarmRoute>>()

  const askRelays = singleFlight(async (key: string): Promise<SwarmRoute> => {
    const [type, addr] = key.split('|')
    const resp = await hedgedRace<SwarmRoute>({
      relays: await restUrls(),
      ask: (relay, signal) => postProto(relay, '/v1/swarm-lookup', { type, addr }, { signal }),
      wins(route, relay) {
        if (serves(key, route)) return true
        const endpoints = JSON.stringify(route.endpoints)
        console.warn('[swarm] relay', relay, 'swarm-lookup 端点不可路由,换下一台:', endpoints)
        return false
      },
    })
    if (serves(key, resp)) {
      const entry = { resp, at: serverTimeNow(), ttlMs: lookupTtlMs(resp) }
      memory.set(key, entry)
      if (isPersistable(key)) kv.set(ROUTE_DISK_PREFIX + key, entry).catch(() => {})
    }
    return resp
  })

  async function readRoute(key: string): Promise<Entry | undefined> {
    if (!isPersistable(key)) return
    try {
      const { resp, at, ttlMs } = asRecord(await kv.get(ROUTE_DISK_PREFIX + key))
      if (resp && typeof at === 'number' && typeof ttlMs === 'number') {
        return { resp: asRecord(resp), at, ttlMs }
      }
    } catch (error) {
      console.warn('[swarm] 读路由盘缓存失败:', messageOf(error))
    }
  }

  async function search(key: string): Promise<SwarmRoute> {
    const stored = await readRoute(key)
    const now = serverTimeNow()
    if (stored && isFresh(stored, now)) {
      bumpSync('swarmDiskHit')
      memory.set(key, stored)
      return stored.resp
    }
    if (stored && isUsable(stored, now)) {
      bumpSync('swarmDiskSwr')
      memory.set(key, { resp: stored.resp, at: now, ttlMs: ROUTE_SWR_MEM_MS })
      askRelays(key).catch(() => {})
      return stored.resp
    }
    bumpSync('swarmMiss')
    return askRelays(key)
  }

  return {
    async swarmLookup(
      type: AddressType,
      addressHex: string,
      { requireRoutableEndpoint = false } = {},
    ): Promise<SwarmRoute> {
      const key = routeKey(type, addressHex, requireRoutableEndpoint)
      const known = memory.get(key)
      if (known && isFresh(known, serverTimeNow())) {
        bumpSync('swarmHit')
        return known.resp
      }
      const running = searches.get(key)
      if (running !== undefined) {
        bumpSync('swarmShared')
        return running
      }
      const searched = search(key).finally(() => searches.delete(key))
      searches.set(key, searched)
      return searched
    },

    async invalidateSwarmCache(
      type: AddressType,
      addressHex: string,
      requireRoutable = true,
    ): Promise<void> {
      const key = routeKey(type, addressHex, requireRoutable)
      memory.delete(key)
      await kv.remove(ROUTE_DISK_PREFIX + key).catch(() => {})
    },
  }
}

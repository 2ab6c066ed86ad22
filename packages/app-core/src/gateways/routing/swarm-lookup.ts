import { asRecord, messageOf } from '../../lib/index.ts'
import { type Dated, isFresh, isUsable } from '../freshness.ts'
import type { StoreTransport } from '../store/index.ts'
import { lookupTtlMs, pickRoutableEndpoint, type SwarmRoute } from './endpoints.ts'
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

/** Equal questions have the same key, and share their answer. */
interface Question {
  readonly key: string
  readonly type: AddressType
  readonly addr: string
  /** Only an answer that names a store which can be reached from here will do. */
  readonly routable: boolean
}

function questionFor(type: AddressType, addressHex: string, routable: boolean): Question {
  const addr = `0x${addressHex.replace(/^0x/, '')}`
  return { key: `${type}|${addr}|${routable ? 1 : 0}`, type, addr, routable }
}

const isPersistableType = (type: AddressType): boolean => type !== 'backup'

export type SwarmLookup = ReturnType<typeof createSwarmLookup>

/** Finds the stores of an address. What is known serves at once, in this run and in later ones. */
export function createSwarmLookup(ports: SwarmPorts) {
  const { kv, postProto, serverTimeNow, restUrls, bumpSync } = ports
  const memory = new Map<string, Entry>()
  /** What callers are waiting for, be it the disk or the relays. */
  const searches = new Map<string, Promise<SwarmRoute>>()
  /** What the relays are being asked, also where nobody waits for it. */
  const runs = new Map<string, Promise<SwarmRoute>>()

  async function raceSwarmLookup({ key, type, addr, routable }: Question): Promise<SwarmRoute> {
    const serves = ({ endpoints }: SwarmRoute) => !routable || !!pickRoutableEndpoint(endpoints)
    const resp = await hedgedRace<SwarmRoute>({
      relays: await restUrls(),
      ask: (relay, signal) => postProto(relay, '/v1/swarm-lookup', { type, addr }, { signal }),
      wins(route, relay) {
        if (serves(route)) return true
        const endpoints = JSON.stringify(route.endpoints)
        console.warn('[swarm] relay', relay, 'swarm-lookup 端点不可路由,换下一台:', endpoints)
        return false
      },
    })
    if (serves(resp)) {
      const entry = { resp, at: serverTimeNow(), ttlMs: lookupTtlMs(resp) }
      memory.set(key, entry)
      // A route that could not be saved is merely looked up again in the next run.
      if (isPersistableType(type)) kv.set(ROUTE_DISK_PREFIX + key, entry).catch(() => {})
    }
    return resp
  }

  const startLookupRun = (question: Question) => shared(runs, question, raceSwarmLookup)

  async function readRoute({ key, type }: Question): Promise<Entry | undefined> {
    if (!isPersistableType(type)) return
    try {
      const { resp, at, ttlMs } = asRecord(await kv.get(ROUTE_DISK_PREFIX + key))
      if (resp && typeof at === 'number' && typeof ttlMs === 'number') {
        return { resp: asRecord(resp), at, ttlMs }
      }
    } catch (error) {
      console.warn('[swarm] 读路由盘缓存失败:', messageOf(error))
    }
  }

  async function search(question: Question): Promise<SwarmRoute> {
    const stored = await readRoute(question)
    const now = serverTimeNow()
    if (stored && isFresh(stored, now)) {
      bumpSync('swarmDiskHit')
      memory.set(question.key, stored)
      return stored.resp
    }
    if (stored && isUsable(stored, now)) {
      bumpSync('swarmDiskSwr')
      memory.set(question.key, { resp: stored.resp, at: now, ttlMs: ROUTE_SWR_MEM_MS })
      // If the relays fail, the old route serves on and they are asked again in a while.
      startLookupRun(question).catch(() => {})
      return stored.resp
    }
    bumpSync('swarmMiss')
    return startLookupRun(question)
  }

  return {
    async swarmLookup(
      type: AddressType,
      addressHex: string,
      { requireRoutableEndpoint = false } = {},
    ): Promise<SwarmRoute> {
      const question = questionFor(type, addressHex, requireRoutableEndpoint)
      const known = memory.get(question.key)
      if (known && isFresh(known, serverTimeNow())) {
        bumpSync('swarmHit')
        return known.resp
      }
      memory.delete(question.key)
      if (searches.has(question.key)) bumpSync('swarmShared')
      return shared(searches, question, search)
    },

    /** The next lookup of the address asks the relays. One that is under way goes on. */
    async invalidateSwarmCache(
      type: AddressType,
      addressHex: string,
      requireRoutable = true,
    ): Promise<void> {
      const { key } = questionFor(type, addressHex, requireRoutable)
      memory.delete(key)
      await kv.remove(ROUTE_DISK_PREFIX + key).catch(() => {})
    },
  }
}

/** Joins the work on this question that is under way, or starts it. */
function shared(
  underWay: Map<string, Promise<SwarmRoute>>,
  question: Question,
  work: (question: Question) => Promise<SwarmRoute>,
): Promise<SwarmRoute> {
  const { key } = question
  const answer = underWay.get(key) ?? work(question).finally(() => underWay.delete(key))
  underWay.set(key, answer)
  return answer
}

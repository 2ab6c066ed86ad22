import { asList, asNumber, asRecord, asText, type JsonRecord } from '../../lib/index.ts'
import { baseUrl } from '../http/index.ts'

const LOOKUP_TTL_MIN_MS = 30_000
const LOOKUP_TTL_MAX_MS = 300_000
const LOOKUP_TTL_FALLBACK_MS = 60_000

/**
 * What the relays know of an address: `endpoints` (each with `host` and `http_port`), `ttl_seconds`
 * and `shard_id`, kept as received.
 */
export type SwarmRoute = JsonRecord

interface Endpoint {
  readonly host: string
  readonly port: number
}

/** Relays name their own loopback address when they run on somebody's machine. */
function isRoutableHost(host: string): boolean {
  const name = host.trim().toLowerCase()
  const local = ['', 'localhost', '0.0.0.0', '::', '[::]', '::1', '[::1]']
  return !local.includes(name) && !name.startsWith('127.')
}

/** The first store that can be reached from here. */
export const pickRoutableEndpoint = (endpoints: unknown): Endpoint | undefined =>
  asList(endpoints)
    .map(asRecord)
    .map(({ host, http_port }) => ({ host: asText(host), port: asNumber(http_port) }))
    .find(({ host, port }) => isRoutableHost(host) && port > 0)

export const storeBaseFrom = ({ host, port }: Endpoint): string => baseUrl('https', host, port)

export function lookupTtlMs({ ttl_seconds }: SwarmRoute): number {
  const seconds = asNumber(ttl_seconds)
  const wanted = seconds > 0 ? seconds * 1_000 : LOOKUP_TTL_FALLBACK_MS
  return Math.min(Math.max(wanted, LOOKUP_TTL_MIN_MS), LOOKUP_TTL_MAX_MS)
}

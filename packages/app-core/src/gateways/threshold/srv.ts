/*
 * Turns a DNS name into a numbered list of threshold nodes. Resolvers are asked one after another
 * over HTTPS until one gives usable SRV records; these are sorted, kept for five minutes and
 * numbered by rank. When no name is set or no resolver helps, the caller's own list is returned
 * instead, so a failed lookup does not surface as an error.
 */
import { asRecord, coreConfig, messageOf } from '../../lib/index.ts'
import { type Dated, isFresh } from '../freshness.ts'
import { baseUrl, fetchText } from '../http/index.ts'
import type { ThresholdNode } from './client.ts'

/**
 * Applies to each resolver separately, so two silent ones can hold up the fallback for about eight
 * seconds.
 */
const QUERY_TIMEOUT_MS = 4_000
const SRV_TTL_MS = 300_000
const SRV_TYPE = 33

export interface SrvTarget {
  readonly host: string
  readonly port: number
  readonly priority: number
  readonly weight: number
}

/** Reads "priority weight port target." as it stands in the record. */
export function parseSrvData(data: string): SrvTarget | null {
  const parts = data.trim().split(/\s+/)
  const [priority, weight, port] = parts.slice(0, 3).map(Number)
  // DNS writes a full name with a closing dot. A target of just "." becomes empty and is refused
  // below.
  const host = (parts[3] ?? '').replace(/\.$/, '')
  const valid = parts.length === 4 && host && port >= 1 && port <= 65_535
  // If either number is NaN the sum is too, so one test covers both. A port that is missing or NaN
  // has already failed its comparisons.
  return valid && Number.isFinite(priority + weight) ? { host, port, priority, weight } : null
}

/**
 * Lower priority first, then higher weight, then host name. The rank becomes the share index, so
 * the order must not depend on how a resolver happens to list its records.
 */
const byPreference = (a: SrvTarget, b: SrvTarget): number =>
  a.priority - b.priority || b.weight - a.weight || (a.host < b.host ? -1 : 1)

/**
 * Every failure ends as an empty list, which tells resolveSrv to try the next resolver.
 */
async function query(resolver: string, name: string): Promise<SrvTarget[]> {
  try {
    const { ok, status, text } = await fetchText(
      `${resolver}?name=${encodeURIComponent(name)}&type=SRV`,
      { headers: { accept: 'application/dns-json' } },
      { timeoutMs: QUERY_TIMEOUT_MS },
    )
    if (!ok) {
      console.warn('[threshold/srv] DoH 非 2xx:', resolver, status)
      return []
    }
    const { Status, Answer } = asRecord(JSON.parse(text))
    if (Status !== 0 || !Array.isArray(Answer)) {
      console.warn('[threshold/srv] DoH 无可用应答:', resolver, `Status=${Status}`)
      return []
    }
    // An answer may also hold records of other types, such as aliases; they are skipped, as is any
    // entry that cannot be read.
    return Answer.flatMap((answer) => {
      const { type, data } = asRecord(answer)
      const target = type === SRV_TYPE && typeof data === 'string' ? parseSrvData(data) : null
      return target ? [target] : []
    })
  } catch (error) {
    console.warn('[threshold/srv] DoH 查询失败:', resolver, messageOf(error))
    return []
  }
}

export interface ThresholdDiscoveryPorts {
  /** Addresses of resolvers that answer over HTTPS in JSON, asked in this order. */
  resolvers: readonly string[]
  serverTimeNow(): number
}

/** Finds the threshold nodes by name. Where that fails, the configured ones serve. */
export function createThresholdDiscovery({ resolvers, serverTimeNow }: ThresholdDiscoveryPorts) {
  let known: (Dated & { targets: readonly SrvTarget[] }) | undefined

  async function resolveSrv(name: string): Promise<readonly SrvTarget[] | null> {
    if (known && isFresh(known, serverTimeNow())) return known.targets
    for (const resolver of resolvers) {
      const targets = (await query(resolver, name)).sort(byPreference)
      if (targets.length === 0) continue
      // Stored only after a success, so a failed search is repeated on the next call.
      known = { targets, at: serverTimeNow(), ttlMs: SRV_TTL_MS }
      return targets
    }
    return null
  }

  return {
    resolveSrv,

    // The default name is read at call time, so leaving it out before a core has started rejects
    // with ERR_CORE_NOT_STARTED. Passing null skips the lookup.
    async resolveThresholdNodes(
      fallback: readonly ThresholdNode[],
      srvName: string | null = coreConfig().thresholdSrvName,
    ): Promise<ThresholdNode[]> {
      if (!srvName) return [...fallback]
      const targets = await resolveSrv(srvName)
      if (!targets) {
        console.warn('[threshold/srv] SRV 未解析到节点,可用节点数', fallback.length)
        return [...fallback]
      }
      return targets.map(({ host, port }, i) => ({
        baseUrl: baseUrl('https', host, port),
        shareIndex: i + 1,
      }))
    },
  }
}

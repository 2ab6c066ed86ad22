import { asRecord, messageOf } from '../../lib/index.ts'
import { isFresh } from '../freshness.ts'
import { type JsonClient, ServiceError } from '../http/index.ts'
import { type RelayRecord, restToUrl } from './records.ts'

const PROBE_TTL_MS = 600_000
const DEPRIORITIZE_MS = 300_000
const PROBE_TIMEOUT_MS = 1_500
const STALE_MS = 30_000
const BAND = 1.2
const OTHER_REGION_PENALTY = 80

export interface RelayStat {
  readonly peerId: string
  readonly clients: number
  readonly maxClients: number
  readonly cpu: number
  readonly accepting: boolean
  readonly region?: string
  readonly sampledAt: number
}

export interface RelayProbe {
  readonly record: RelayRecord
  readonly rttMs: number
  readonly stat: RelayStat
  /** Lower is better. */
  readonly score: number
}

const numberOr = (value: unknown, other: number) => (typeof value === 'number' ? value : other)

export function parseStat(raw: unknown): RelayStat | undefined {
  const { peerId, sampledAt, clients, maxClients, cpu, accepting, region } = asRecord(raw)
  if (typeof peerId !== 'string' || !peerId || typeof sampledAt !== 'number') return
  return {
    peerId,
    sampledAt,
    clients: numberOr(clients, Number.NaN),
    maxClients: numberOr(maxClients, Number.NaN),
    cpu: numberOr(cpu, Number.NaN),
    accepting: accepting === true,
    ...(typeof region === 'string' && { region }),
  }
}

/** From 0 to 1; a load that is not told counts as a full one. */
const share = (load: number) => (Number.isFinite(load) ? Math.min(Math.max(load, 0), 1) : 1)

export function scoreRelay(
  { rttMs, stat, record }: Omit<RelayProbe, 'score'>,
  preferRegion?: string,
): number {
  const region = stat.region ?? record.region
  const elsewhere = preferRegion && region && region !== preferRegion
  const load = stat.maxClients > 0 ? share(stat.clients / stat.maxClients) : 1
  return rttMs + (elsewhere ? OTHER_REGION_PENALTY : 0) + share(stat.cpu) * 100 + load * 100
}

/** Takes one of the nearly best, so that the clients do not all crowd onto one relay. */
export function pickWeighted(usable: readonly RelayProbe[], random: () => number): RelayProbe {
  const best = Math.min(...usable.map(({ score }) => score))
  const band = usable.filter(({ score }) => score <= best * BAND)
  const weights = band.map(({ score }) => 1 / Math.max(score, 1e-6))
  let left = random() * weights.reduce((sum, weight) => sum + weight, 0)
  const chosen = weights.findIndex((weight) => {
    left -= weight
    return left <= 0
  })
  return band.at(chosen) ?? band[0]
}

export interface RelaySelectorPorts extends Pick<JsonClient, 'httpGetJson'> {
  serverTimeNow(): number
}

export type RelaySelector = ReturnType<typeof createRelaySelector>

/** Knows which relays are near, light and healthy. Only `prewarm` uses the network. */
export function createRelaySelector({ httpGetJson, serverTimeNow }: RelaySelectorPorts) {
  const failures = new Map<string, number>()
  let probed: readonly RelayProbe[] = []
  let probedAt = 0
  let pass: Promise<void> | undefined
  let generation = 0

  const fresh = () => isFresh({ at: probedAt, ttlMs: PROBE_TTL_MS }, serverTimeNow())

  function isServing({ record: { peerId }, stat }: RelayProbe): boolean {
    const at = failures.get(peerId)
    const failed = at !== undefined && isFresh({ at, ttlMs: DEPRIORITIZE_MS }, serverTimeNow())
    return stat.accepting && !failed
  }

  async function probeOne(
    record: RelayRecord,
    preferRegion?: string,
  ): Promise<RelayProbe | undefined> {
    const { peerId, rest } = record
    const base = restToUrl(rest)
    // Not the server clock: these very answers correct it meanwhile.
    const sentAt = performance.now()
    let raw: unknown
    try {
      raw = await httpGetJson(base, '/v1/relay-stat', { timeoutMs: PROBE_TIMEOUT_MS })
    } catch (error) {
      const code = error instanceof ServiceError ? error.code : 'UNKNOWN'
      console.warn(`[relay-select] 探测失败(${code}),跳过该候选:`, peerId, base, messageOf(error))
      return
    }
    const rttMs = performance.now() - sentAt
    const stat = parseStat(raw)
    if (!stat) {
      console.warn('[relay-select] /v1/relay-stat 响应解析失败,跳过:', peerId, base)
      return
    }
    if (stat.peerId !== peerId) {
      const both = [`记录=${peerId}`, `响应=${stat.peerId}`]
      console.warn('[relay-select] peerId 不匹配(串台),丢弃:', ...both, base)
      return
    }
    const age = serverTimeNow() - rttMs - stat.sampledAt
    if (age > STALE_MS) {
      console.warn('[relay-select] 快照陈旧,丢弃:', peerId, `age=${Math.round(age)}`)
      return
    }
    return { record, rttMs, stat, score: scoreRelay({ record, rttMs, stat }, preferRegion) }
  }

  async function probeAll(records: readonly RelayRecord[], preferRegion?: string): Promise<void> {
    const current = generation
    const named = records.filter(({ peerId }) => peerId)
    const results = await Promise.all(named.map((record) => probeOne(record, preferRegion)))
    if (current !== generation) return
    pass = undefined
    const successes = results.filter((probe) => probe !== undefined)
    if (successes.length === 0) return
    probed = successes
    probedAt = serverTimeNow()
  }

  return {
    /** Probes all relays, unless that was done a short while ago. */
    async prewarm(
      records: readonly RelayRecord[],
      { preferRegion }: { preferRegion?: string } = {},
    ): Promise<void> {
      if (fresh()) return
      pass ??= probeAll(records, preferRegion)
      await pass
    },

    /** The best first; nobody is left out, for this is the order in which to try them. */
    orderByScore(records: readonly RelayRecord[]): readonly RelayRecord[] {
      if (!fresh()) return records
      const scores = new Map(
        probed.filter(isServing).map(({ record, score }) => [record.peerId, score]),
      )
      const scoreOf = ({ peerId }: RelayRecord) => scores.get(peerId) ?? Number.MAX_VALUE
      return records.toSorted((a, b) => scoreOf(a) - scoreOf(b))
    },

    /** A relay that works stays the choice. An empty text leaves the choice to the caller. */
    preferredPeerId(
      records: readonly RelayRecord[],
      { currentPeerId = '', rng = Math.random } = {},
    ): string {
      if (!fresh()) return currentPeerId
      const known = new Set(records.map(({ peerId }) => peerId))
      const usable = probed.filter((probe) => known.has(probe.record.peerId) && isServing(probe))
      const stays = usable.some(({ record }) => record.peerId === currentPeerId)
      if (usable.length === 0 || stays) return currentPeerId
      return pickWeighted(usable, rng).record.peerId
    },

    reportFailure(peerId: string): void {
      if (peerId) failures.set(peerId, serverTimeNow())
    },

    /** Forgets what the relays said, also what they are about to say; not which of them failed. */
    invalidate(): void {
      generation++
      probed = []
      pass = undefined
    },

    snapshot: (): readonly RelayProbe[] => probed,
  }
}

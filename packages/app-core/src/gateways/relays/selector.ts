import { asRecord, messageOf, singleFlight } from '../../lib/index.ts'
import { isFresh } from '../freshness.ts'
import { type JsonClient, ServiceError } from '../http/index.ts'
import { type RelayRecord, restToUrl } from './records.ts'

const PROBE_TTL_MS = 600_000
const DEPRIORITIZE_MS = 300_000
const PROBE_TIMEOUT_MS = 1_500
const STALE_MS = 30_000
/** Scores up to this multiple of the best count as nearly the best. */
const BAND = 1.2
const OTHER_REGION_PENALTY = 80

interface RelayStat {
  readonly peerId: string
  readonly clients: number
  readonly maxClients: number
  readonly cpu: number
  readonly accepting: boolean
  readonly region?: string
  readonly version?: string
  readonly sampledAt: number
}

/** What a relay said of itself, and how long that took. */
interface Sample {
  readonly record: RelayRecord
  readonly rttMs: number
  readonly stat: RelayStat
}

export interface RelayProbe extends Sample {
  /** Lower is better. */
  readonly score: number
}

const numberOrNaN = (value: unknown) => (typeof value === 'number' ? value : Number.NaN)

function parseStat(raw: unknown): RelayStat | undefined {
  const { peerId, sampledAt, clients, maxClients, cpu, accepting, region, version } = asRecord(raw)
  if (typeof peerId !== 'string' || !peerId || typeof sampledAt !== 'number') return
  return {
    peerId,
    sampledAt,
    clients: numberOrNaN(clients),
    maxClients: numberOrNaN(maxClients),
    cpu: numberOrNaN(cpu),
    accepting: accepting === true,
    ...(typeof region === 'string' && { region }),
    ...(typeof version === 'string' && { version }),
  }
}

function isRecent({ record, stat }: Sample, askedAt: number): boolean {
  const age = Math.round(askedAt - stat.sampledAt)
  if (age > STALE_MS) console.warn('[relay-select] 快照陈旧,丢弃:', record.peerId, `age=${age}`)
  return age <= STALE_MS
}

/** From 0 to 1; a load that is not told counts as a full one. */
const share = (load: number) => (Number.isFinite(load) ? Math.min(Math.max(load, 0), 1) : 1)

export function scoreRelay({ rttMs, stat, record }: Sample, preferRegion?: string): number {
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
  // Rounding may leave a little over.
  return band[chosen] ?? band[band.length - 1]
}

export interface RelaySelectorPorts extends Pick<JsonClient, 'httpGetJson'> {
  serverTimeNow(): number
}

/** Knows which relays are near, light and healthy. Only `prewarm` uses the network. */
export function createRelaySelector({ httpGetJson, serverTimeNow }: RelaySelectorPorts) {
  /** When each relay failed last. */
  const blacklist = new Map<string, number>()
  let probed: readonly RelayProbe[] = []
  let probedAt = 0
  let inflight: Promise<void> | undefined
  let generation = 0

  const fresh = () =>
    probed.length > 0 && isFresh({ at: probedAt, ttlMs: PROBE_TTL_MS }, serverTimeNow())

  function isServing({ record: { peerId }, stat }: RelayProbe): boolean {
    const at = blacklist.get(peerId)
    const failed = at !== undefined && isFresh({ at, ttlMs: DEPRIORITIZE_MS }, serverTimeNow())
    return stat.accepting && !failed
  }

  /** Any relay can name others by the hundred, all at one address: that is asked once. */
  const askStat = singleFlight((base: string) =>
    httpGetJson(base, '/v1/relay-stat', { timeoutMs: PROBE_TIMEOUT_MS }),
  )

  async function probeOne(record: RelayRecord): Promise<Sample | undefined> {
    const { peerId, rest } = record
    const base = restToUrl(rest)
    const sentAt = performance.now()
    let raw: unknown
    try {
      raw = await askStat(base)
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
    return { record, rttMs, stat }
  }

  /**
   * The relays' answers correct the server clock while they come in. So durations are measured on
   * the monotonic clock, and the age of a relay's figures is judged only once all have answered.
   */
  async function probeAll(records: readonly RelayRecord[], preferRegion?: string): Promise<void> {
    const current = generation
    const began = performance.now()
    const samples = await Promise.all(records.filter(({ peerId }) => peerId).map(probeOne))
    if (current !== generation) return
    inflight = undefined

    const askedAt = serverTimeNow() - (performance.now() - began)
    const recent = samples
      .filter((sample) => sample !== undefined)
      .filter((sample) => isRecent(sample, askedAt))
    if (recent.length === 0) return
    probed = recent.map((sample) => ({ ...sample, score: scoreRelay(sample, preferRegion) }))
    probedAt = serverTimeNow()
  }

  return {
    /** Probes all relays, unless that was done a short while ago. */
    async prewarm(
      records: readonly RelayRecord[],
      { preferRegion }: { preferRegion?: string } = {},
    ): Promise<void> {
      if (fresh()) return
      inflight ??= probeAll(records, preferRegion)
      await inflight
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
      if (peerId) blacklist.set(peerId, serverTimeNow())
    },

    /** Forgets what the relays said, also what they are about to say; not which of them failed. */
    invalidate(): void {
      generation++
      probed = []
      inflight = undefined
    },

    snapshot: (): readonly RelayProbe[] => probed,
  }
}

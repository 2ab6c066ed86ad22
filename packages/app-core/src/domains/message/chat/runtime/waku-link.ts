import { messageOf, sleep, subscribeTopic } from '../../../../lib/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import type { DiagnosticLevel, MessagePorts } from '../dependencies.ts'
import type { PublishPort } from '../send/index.ts'
import { releaseAll } from './release-all.ts'

export type RefreshReason = 'relay-failover' | 'filter-lost' | 'foreground'

/** The installation's one connection, which pairing and meetings use too. */
export interface RealtimeTransport extends PublishPort {
  connect(): Promise<void>
  /** Drops all subscriptions as well. */
  disconnect(): Promise<void>
  subscribe(topic: string, callback: (payload: Uint8Array) => void): () => void
  /** Tells at once, and from then on, whether every topic is subscribed. */
  onFilterHealth(callback: (isHealthy: boolean) => void): () => void
  /** Tells of each topic that was subscribed. */
  onRealtimeRecovered(callback: () => void): () => void
  setRealtimeNeeded(check: () => boolean): void
  refreshSubscriptions(reason: RefreshReason): Promise<void>
  refreshIfLost(reason: RefreshReason): Promise<void>
}

export interface WakuLinkPorts {
  onIncoming(payload: Uint8Array): Promise<void>
  onConnected(): void
  /** One look at all stores, unless one is under way. */
  syncOffline(): void
  /** A look that is never skipped: the one under way may have looked before the message came. */
  pullAfterIdle(reason: string): void
  addNetMs(ms: number): void
  markColdStart(step: 'waku'): void
  noteNetStep(step: 'waku', result: 'ok' | 'fail'): void
  diag: MessagePorts['diag']
  noise(
    kind: string,
    level: DiagnosticLevel,
    message: string,
    detail?: Readonly<Record<string, unknown>>,
  ): void
}

const WAKU_RETRY_MS = 20_000
const WAKU_ENSURE_MS = 15_000
const FILTER_DOWN_SYNC_MS = 30_000
const POLL_MS = 200

/**
 * What one account hears live. While it may hear nothing, its messages are fetched from the stores;
 * and the stores never wait for this connection.
 */
export function createWakuLink(ports: WakuLinkPorts) {
  let transport: RealtimeTransport | undefined
  let session: DeviceSession | undefined
  /** Raised when an account leaves: what began before that is stale. */
  let epoch = 0
  let isConnected = false
  let isConnecting = false
  let isNeeded: (() => boolean) | undefined
  let releases: (() => void)[] = []
  let retry: ReturnType<typeof setTimeout> | undefined
  let downSync: ReturnType<typeof setInterval> | undefined

  function fetchMeanwhile(): void {
    if (downSync) return
    const seconds = FILTER_DOWN_SYNC_MS / 1000
    console.warn(`[relay-service] 实时收不到(filter 订阅失效)→ 每 ${seconds}s 补拉一次,直到恢复`)
    const detail = { everyMs: FILTER_DOWN_SYNC_MS }
    ports.noise('filter-down-pull', 'warn', 'filter-down pull started', detail)
    ports.syncOffline()
    downSync = setInterval(() => {
      ports.syncOffline()
      // In a window that stays in front, nothing else tries a topic again that a relay has refused.
      transport?.refreshIfLost('filter-lost').catch(() => {}) // which has logged each topic's reason
    }, FILTER_DOWN_SYNC_MS)
  }

  function stopFilterDownSync(): void {
    if (!downSync) return
    clearInterval(downSync)
    downSync = undefined
    console.log('[relay-service] filter 恢复 → 停止补拉')
    ports.noise('filter-down-pull', 'info', 'filter-down pull stopped')
  }

  /**
   * What came before a topic was subscribed was missed. The account's own topic is the first; all
   * others, however many, share one more look at the stores.
   */
  function listen(current: RealtimeTransport, self: DeviceSession): void {
    let isHealthy = false
    let hasCaughtUp = false
    const onHealth = (healthy: boolean) => {
      isHealthy = healthy
      hasCaughtUp = false
      if (!healthy) return fetchMeanwhile()
      stopFilterDownSync()
      ports.pullAfterIdle('realtime-recovered')
    }
    const onRecovered = () => {
      if (isHealthy || hasCaughtUp) return
      hasCaughtUp = true
      ports.pullAfterIdle('realtime-recovered')
    }
    releases = [
      current.subscribe(subscribeTopic(self.did), (payload) => void ports.onIncoming(payload)),
      current.onFilterHealth(onHealth),
      current.onRealtimeRecovered(onRecovered),
    ]
    if (isNeeded) current.setRealtimeNeeded(isNeeded)
  }

  async function connectWaku(): Promise<void> {
    const ticket = epoch
    if (!transport || !session || isConnecting) return
    clearTimeout(retry)
    isConnecting = true
    const start = performance.now()
    try {
      await transport.connect()
      if (ticket !== epoch) return
      isConnected = true
      const ms = Math.round(performance.now() - start)
      ports.addNetMs(ms)
      ports.markColdStart('waku')
      ports.noteNetStep('waku', 'ok')
      console.log('[relay-service] ✓ Waku 已连接,订阅', subscribeTopic(session.did))
      ports.diag('call', 'info', 'waku connected', { ctx: { ms } })
      ports.onConnected()
    } catch (error) {
      const err = messageOf(error)
      if (ticket !== epoch) {
        const ctx = { err: err.slice(0, 120) }
        ports.diag('call', 'info', 'waku connect superseded', { ctx })
        return
      }
      const seconds = WAKU_RETRY_MS / 1000
      console.warn(`[relay-service] ⚠️ Waku 连接失败,store 通道继续,${seconds}s 后重试:`, err)
      const detail = { err: err.slice(0, 200), retryMs: WAKU_RETRY_MS }
      ports.noise('waku-connect-fail', 'warn', 'waku connect failed', detail)
      ports.noteNetStep('waku', 'fail')
      retry = setTimeout(() => void connectWaku(), WAKU_RETRY_MS)
    } finally {
      if (ticket === epoch) isConnecting = false
    }
  }

  return {
    get transport() {
      return transport
    },
    get isConnected() {
      return isConnected
    },

    /** Connects for the account of this device, for as long as it takes. */
    open(given: RealtimeTransport, self: DeviceSession): void {
      transport = given
      session = self
      listen(given, self)
      void connectWaku()
    },

    /** The account leaves; the connection may stay for the next one. */
    async close(disconnectTransport: boolean): Promise<void> {
      epoch++
      session = undefined
      isConnected = isConnecting = false
      clearTimeout(retry)
      // The topic last: that it goes is no loss to make up for.
      releaseAll(releases.reverse())
      releases = []
      stopFilterDownSync()
      if (!disconnectTransport) return
      const last = transport
      transport = undefined
      await last?.disconnect().catch((error) => {
        console.warn('[relay-service] Waku 断开失败(忽略):', messageOf(error))
      })
    },

    /** For what can go no other way. */
    async ensureWakuConnected(timeoutMs = WAKU_ENSURE_MS): Promise<boolean> {
      const ticket = epoch
      if (!isConnected) void connectWaku()
      for (let waited = 0; waited < timeoutMs; waited += POLL_MS) {
        if (isConnected || !session || ticket !== epoch) break
        await sleep(POLL_MS)
      }
      return isConnected && ticket === epoch
    },

    /** While nobody looks, a subscription that is lost may stay so. */
    setRealtimeNeeded(check: () => boolean): void {
      isNeeded = check
      transport?.setRealtimeNeeded(check)
    },

    async refreshRealtime(reason: RefreshReason): Promise<void> {
      if (isConnected) await transport?.refreshSubscriptions(reason)
    },

    async refreshRealtimeIfLost(reason: RefreshReason): Promise<void> {
      if (isConnected) await transport?.refreshIfLost(reason)
    },
  }
}

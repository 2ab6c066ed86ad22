import { setMaxListeners } from 'node:events'
import { createListeners, createSerialQueue, type Listeners, messageOf } from '@quorl/app-core/lib'
import { DesktopTransportError } from './errors.ts'

export interface PublishOptions {
  readonly ephemeral?: boolean
  readonly version?: number
}

export interface WakuConnectionEvents {
  message(contentTopic: string, payload: Uint8Array): void
  /** `down`: the connection is gone. Otherwise the subscriptions are no longer to be trusted. */
  lost(down: boolean, switchedPeer: boolean): void
}

/** One attempt to be connected: started once, then stopped for good. */
export interface WakuConnection {
  start(signal: AbortSignal): Promise<void>
  stop(): Promise<void>
  publish(topic: string, payload: Uint8Array, options: PublishOptions): Promise<void>
  subscribe(topic: string, maySwitch: boolean): Promise<void>
  unsubscribe(topic: string): Promise<void>
}

export type WakuState = 'idle' | 'connecting' | 'connected' | 'reconnecting' | 'closed'
export type RefreshReason = 'relay-failover' | 'filter-lost' | 'foreground'
export type WakuTransport = ReturnType<typeof createWakuTransport>

interface Attempt {
  readonly connection: WakuConnection
  readonly controller: AbortController
}

const MAX_VERSION = 0xffff_ffff
const CANCELLED = 'ERR_WAKU_CANCELLED'

/** Not `slice`: that of a Buffer shares its memory. */
const copyOf = (bytes: Uint8Array): Uint8Array => new Uint8Array(bytes)

function warn(operation: string, error: unknown): void {
  const code = error instanceof DesktopTransportError ? error.code : 'ERR_WAKU'
  console.warn('[desktop-waku]', { operation, code, message: messageOf(error) })
}

/**
 * The one long-lived object over connections that come and go. It subscribes anew by itself, but
 * its callers decide when to connect again.
 */
export function createWakuTransport(
  create: (events: WakuConnectionEvents) => WakuConnection,
  timeoutMs = 15_000,
) {
  let state: WakuState = 'idle'
  /** Raised by every connect and disconnect: work that began before it is stale. */
  let epoch = 0
  let attempt: Attempt | undefined
  let connecting: Promise<void> | undefined
  let refreshing: Promise<void> | undefined
  /** The relay changed during the refresh under way, which therefore takes one more round. */
  let failOverPending = false
  let healthy = false
  /** The subscriptions were lost, and no refresh has restored them all since. */
  let lost = false
  let isNeeded = () => true
  const stopInTurn = createSerialQueue()
  const filterInTurn = createSerialQueue()
  const topics = new Map<string, Listeners<[payload: Uint8Array]>>()
  const confirmed = new Set<string>()
  const healthListeners = createListeners<[healthy: boolean]>((error) => warn('listener', error))
  const recoveryListeners = createListeners<[]>((error) => warn('listener', error))

  function updateHealth(): void {
    const now = state === 'connected' && topics.size > 0 && confirmed.size === topics.size
    if (now === healthy) return
    healthy = now
    healthListeners.emit(now)
  }

  function markLost(down: boolean): void {
    if (down && state === 'connected') {
      state = 'reconnecting'
      connecting = undefined // it may still be subscribing, and nobody should join it
    }
    confirmed.clear()
    lost = true
    if (down && !healthy) healthListeners.emit(false)
    else updateHealth()
  }

  /** Resolves once this connection and all before it have stopped. */
  async function stopConnection(operation = 'stop'): Promise<void> {
    const last = attempt
    attempt = undefined
    last?.controller.abort()
    await stopInTurn(() => last?.connection.stop()).catch((error) => warn(operation, error))
  }

  /** Fails when the connection is stopped or the time is up, however long the work hangs. */
  async function bounded(operation: string, signal: AbortSignal, work: Promise<void>) {
    const { promise: cut, reject } = Promise.withResolvers<never>()
    const cancel = () => reject(new DesktopTransportError(CANCELLED, operation))
    const timer = setTimeout(() => {
      reject(new DesktopTransportError('ERR_WAKU_TIMEOUT', operation))
      void stopConnection('timeout-stop')
      markLost(true)
    }, timeoutMs)
    signal.addEventListener('abort', cancel)
    try {
      await Promise.race([work, cut])
    } finally {
      clearTimeout(timer)
      signal.removeEventListener('abort', cancel)
    }
  }

  async function run(operation: string, ticket: number, work: (attempt: Attempt) => Promise<void>) {
    const active = ticket === epoch ? attempt : undefined
    try {
      if (active) await bounded(operation, active.controller.signal, work(active))
      // What a stopped connection answers is no longer worth anything, a success included.
      if (!active || active !== attempt) throw new DesktopTransportError(CANCELLED, operation)
    } catch (error) {
      warn(operation, error)
      throw error
    }
  }

  const queued = (work: () => Promise<void>, operation = 'filter'): Promise<void> =>
    filterInTurn(work).catch((error) => warn(operation, error))

  function open(ticket: number): Attempt {
    const controller = new AbortController()
    setMaxListeners(0, controller.signal) // one for each operation under way
    const isCurrent = () => ticket === epoch && !controller.signal.aborted
    const connection = create({
      message(topic, payload) {
        if (isCurrent() && state === 'connected') topics.get(topic)?.emit(payload)
      },
      lost(down, switchedPeer) {
        if (!isCurrent()) return
        markLost(down)
        if (down || topics.size === 0) return
        refreshIfLost(switchedPeer ? 'relay-failover' : 'filter-lost').catch((error) =>
          warn('filter-recovery', error),
        )
      },
    })
    return { connection, controller }
  }

  async function establish(): Promise<void> {
    const ticket = ++epoch
    state = state === 'idle' || state === 'closed' ? 'connecting' : 'reconnecting'
    confirmed.clear()
    updateHealth()
    await stopConnection()
    try {
      if (ticket === epoch) attempt = open(ticket)
      await run('connect', ticket, ({ connection, controller }) =>
        connection.start(controller.signal),
      )
      if (ticket !== epoch) throw new DesktopTransportError(CANCELLED, 'connect')
    } catch (error) {
      if (ticket === epoch) {
        state = 'closed'
        await stopConnection()
      }
      throw error
    }
    state = 'connected'
    await queued(async () => {
      for (const topic of [...topics.keys()]) {
        await subscribeOne(topic, ticket).catch((error) => warn('initial-topic', error))
      }
    }, 'initial-filter')
  }

  async function subscribeOne(topic: string, ticket: number, maySwitch = true): Promise<void> {
    const listeners = topics.get(topic)
    if (!listeners || confirmed.has(topic)) return
    try {
      await run('subscribe', ticket, ({ connection }) => connection.subscribe(topic, maySwitch))
    } catch (error) {
      if (ticket === epoch) markLost(false)
      throw error
    }
    if (topics.get(topic) !== listeners) return
    confirmed.add(topic)
    updateHealth()
    recoveryListeners.emit()
  }

  async function unsubscribeOne(topic: string, ticket: number): Promise<void> {
    if (ticket !== epoch || topics.has(topic)) return
    try {
      await run('unsubscribe', ticket, ({ connection }) => connection.unsubscribe(topic))
    } catch (error) {
      if (ticket === epoch) markLost(false)
      throw error
    }
  }

  async function subscribeAnew(why: RefreshReason, ticket: number): Promise<void> {
    if (state !== 'connected' || ticket !== epoch) {
      throw new DesktopTransportError('ERR_WAKU_NOT_CONNECTED', 'refresh')
    }
    confirmed.clear()
    updateHealth()
    let maySwitch = why !== 'relay-failover'
    let failures: unknown[]
    do {
      failOverPending = false
      failures = []
      for (const topic of [...topics.keys()]) {
        await subscribeOne(topic, ticket, maySwitch).catch((error) => {
          warn('refresh-topic', error)
          failures.push(error)
        })
      }
      maySwitch = false
    } while (failOverPending && ticket === epoch && isNeeded())
    if (failures.length > 0) throw new AggregateError(failures, 'ERR_WAKU_REFRESH')
    if (ticket === epoch) lost = topics.size > 0 && !healthy
  }

  function refreshSubscriptions(why: RefreshReason): Promise<void> {
    if (refreshing !== undefined) {
      if (why === 'relay-failover') failOverPending = true
      return refreshing
    }
    const ticket = epoch
    const refresh = filterInTurn(() => subscribeAnew(why, ticket)).finally(() => {
      if (refreshing === refresh) refreshing = undefined
    })
    refreshing = refresh
    return refresh
  }

  async function refreshIfLost(why: RefreshReason): Promise<void> {
    if (lost && isNeeded()) await refreshSubscriptions(why)
  }

  return {
    get state() {
      return state
    },

    /** Resolves once the connection stands and every topic has been tried. */
    async connect(): Promise<void> {
      if (connecting === undefined) {
        if (state === 'connected') return
        const started = establish().finally(() => {
          if (connecting === started) connecting = undefined
        })
        connecting = started
      }
      await connecting
    },

    /** Drops all subscriptions as well. */
    async disconnect(): Promise<void> {
      failOverPending = false
      epoch++
      state = 'closed'
      connecting = undefined
      refreshing = undefined
      for (const listeners of topics.values()) listeners.clear()
      topics.clear()
      confirmed.clear()
      lost = false
      updateHealth()
      await stopConnection()
      await filterInTurn(() => {})
    },

    /** Resolves when the relay has accepted the message; whoever sends it decides about retries. */
    async publish(topic: string, payload: Uint8Array, options: PublishOptions = {}): Promise<void> {
      if (state !== 'connected') {
        throw new DesktopTransportError('ERR_WAKU_NOT_CONNECTED', 'publish')
      }
      const { ephemeral = true, version = 0 } = options
      const isVersion = Number.isInteger(version) && version >= 0 && version <= MAX_VERSION
      if (!topic || payload.length === 0 || !isVersion) {
        throw new DesktopTransportError('ERR_WAKU_MESSAGE', 'publish')
      }
      const copy = copyOf(payload)
      await run('publish', epoch, ({ connection }) =>
        connection.publish(topic, copy, { ...options, ephemeral, version }),
      )
    },

    /** The topic is subscribed as soon as there is a connection, and until its last listener goes. */
    subscribe(topic: string, callback: (payload: Uint8Array) => void): () => void {
      if (!topic) throw new DesktopTransportError('ERR_WAKU_TOPIC', 'subscribe')
      const listeners =
        topics.get(topic) ?? createListeners((error) => warn('message-listener', error))
      topics.set(topic, listeners)
      const remove = listeners.add((payload) => callback(copyOf(payload)))
      updateHealth()
      const ticket = epoch
      if (state === 'connected') void queued(() => subscribeOne(topic, ticket))

      return () => {
        if (!remove() || listeners.size > 0 || topics.get(topic) !== listeners) return
        topics.delete(topic)
        confirmed.delete(topic)
        updateHealth()
        const ticket = epoch
        if (state === 'connected') void queued(() => unsubscribeOne(topic, ticket))
      }
    },

    /** Tells at once, and from then on, whether every topic can be relied on in real time. */
    onFilterHealth(callback: (healthy: boolean) => void): () => void {
      const remove = healthListeners.add(callback)
      callback(healthy)
      return remove
    },

    /** Tells each time that a topic was subscribed: what came in before it was missed. */
    onRealtimeRecovered: (callback: () => void): (() => void) => recoveryListeners.add(callback),

    setRealtimeNeeded(predicate: () => boolean): void {
      isNeeded = predicate
    },

    refreshSubscriptions,
    refreshIfLost,
  }
}

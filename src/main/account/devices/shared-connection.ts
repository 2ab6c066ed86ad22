import { DesktopTransportError, type WakuTransport } from '@quorl/platform-desktop/waku'

type Subscription = Parameters<WakuTransport['subscribe']>

interface Listener {
  readonly subscription: Subscription
  readonly isKept: boolean
  stop(): void
}

export type SharedConnection = ReturnType<typeof createSharedConnection>

const TRY_AGAIN_MS = 5_000

/**
 * One connection for all who need it at the same time, such as an account and the sign-in code of
 * another one. Each has a view of its own, and whoever disconnects ends only their own listening:
 * the connection goes, but the topics of the others are there again for the next one.
 */
export function createSharedConnection(transport: WakuTransport, prewarmRelays: () => void) {
  const listeners = new Set<Listener>()
  let isHealthy = false
  let nextTry: NodeJS.Timeout | undefined
  let isNeeded = () => true

  const isKept = (): boolean => [...listeners].some((listener) => listener.isKept)

  /** Until all is heard that somebody listens for and who never connects by themselves. */
  async function keepUp(): Promise<void> {
    clearTimeout(nextTry)
    if (isHealthy || !isKept()) return
    nextTry = setTimeout(keepUp, TRY_AGAIN_MS).unref()
    prewarmRelays() // a phone takes no code of a clock that is behind, and nothing else may ask
    const connected = transport.connect().then(() => transport.refreshIfLost('filter-lost'))
    await connected.catch(() => {}) // which has logged its reason
  }

  transport.setRealtimeNeeded(() => isKept() || isNeeded())
  transport.onFilterHealth((healthy) => {
    isHealthy = healthy
    if (!healthy) queueMicrotask(keepUp) // the transport is still busy with what it tells
  })

  function end(listener: Listener): void {
    if (listeners.delete(listener)) listener.stop()
  }

  async function drop(): Promise<void> {
    const dropped = transport.disconnect() // has forgotten all topics, and has still to hang up
    for (const listener of listeners) listener.stop = transport.subscribe(...listener.subscription)
    void keepUp()
    await dropped
  }

  function join(isKept: boolean): WakuTransport {
    const own = new Set<Listener>()
    let leaving: Promise<void> | undefined

    return {
      ...transport,
      get state() {
        return leaving === undefined ? transport.state : 'closed'
      },

      async connect() {
        leaving = undefined
        await transport.connect()
      },

      disconnect() {
        own.forEach(end)
        own.clear()
        leaving ??= drop()
        return leaving
      },

      async publish(...message) {
        if (leaving !== undefined) {
          throw new DesktopTransportError('ERR_WAKU_NOT_CONNECTED', 'publish')
        }
        await transport.publish(...message)
      },

      subscribe(...subscription) {
        const listener = { subscription, isKept, stop: transport.subscribe(...subscription) }
        own.add(listener)
        listeners.add(listener)
        if (isKept) void keepUp()
        return () => {
          own.delete(listener)
          end(listener)
        }
      },

      setRealtimeNeeded(check) {
        isNeeded = check
      },
    }
  }

  return {
    /** For an account, which decides by itself when to connect again. */
    forAccount: (): WakuTransport => join(false),
    /** For who only listens: connects, also again and again, until nobody does. */
    forListener: (): WakuTransport => join(true),

    async close(): Promise<void> {
      listeners.clear()
      await transport.disconnect()
    },
  }
}

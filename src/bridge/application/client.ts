/*
 * Keeps one connection over the transport and turns its replies and events into method results and
 * calls to listeners. Connecting stores a first snapshot, whose session the later requests name.
 * Snapshots that follow, from events or replies, pass one check that lets the revision only rise,
 * and go on to the listeners from there. An invalidation drops the link but keeps the listeners,
 * so the next connection subscribes for them again.
 */
import type { Transport } from '../clients/transport.ts'
import type { BridgeWorld } from '../clients/world.ts'
import { DesktopBridgeError } from '../contract/errors.ts'
import { sameSession } from '../contract/records.ts'
import type {
  ApplicationEvent,
  ApplicationReply,
  ApplicationRequest,
  ApplicationSnapshot,
  DesktopClient,
} from './application.ts'

type Operation = ApplicationRequest['operation']

/** The connection that the client believes in. Answers that belong to an earlier one are stale. */
interface Link {
  readonly token: string
  /**
   * Stays after it has resolved, so that callers of one link share a single `connect` request.
   */
  connecting?: Promise<ApplicationSnapshot>
  /** There once it is connected. Every request names its session. */
  latest?: ApplicationSnapshot
  subscribed?: Promise<void>
}

interface Listener {
  readonly hear: (event: ApplicationEvent) => void
  revision: number
}

const TIMEOUT_MS = 10_000

const warn = (event: string, code: unknown, message?: string) =>
  console.warn(`[desktop-bridge] ${event}`, { code, message })

/**
 * After revision 5, another 5 or a 4 is skipped. An invalidation sets the mark back to -1, so the
 * next connection may start again at 0. A listener that throws is logged and does not keep the
 * others from hearing.
 */
function tell(listener: Listener, event: ApplicationEvent): void {
  const revision = event.kind === 'snapshot' ? event.snapshot.revision : -1
  if (event.kind === 'snapshot' && revision <= listener.revision) return
  listener.revision = revision
  try {
    listener.hear(event)
  } catch (error) {
    warn('listener_failed', 'ERR_LISTENER', `${error}`)
  }
}

export function createDesktopClient(
  { invoke, listen }: Transport,
  timeoutMs = TIMEOUT_MS,
): DesktopClient {
  // The time and a random part keep apart the ids of different clients; the counter does so within
  // one. Connection tokens and request ids draw on the same counter.
  const prefix = `${Date.now().toString(36)}_${Math.random().toString(36).slice(2)}`
  const listeners = new Set<Listener>()
  let serial = 0
  let link: Link | undefined
  let stop: (() => void) | undefined

  const nextId = () => `${prefix}_${++serial}`

  function accept(snapshot: ApplicationSnapshot): void {
    // Until `connect` has been answered there is no session to compare with, so a snapshot that
    // comes earlier is dropped.
    if (!link?.latest || !sameSession(snapshot.session, link.latest.session)) return
    if (snapshot.revision <= link.latest.revision) return
    link.latest = snapshot
    const event = { kind: 'snapshot', connection: link.token, snapshot } as const
    for (const listener of [...listeners]) tell(listener, event)
  }

  function receive(event: ApplicationEvent): void {
    if (event.connection !== link?.token) return
    if (event.kind === 'snapshot') return void accept(event.snapshot)
    // Dropped before the listeners hear of it, so that one that calls back at once gets a new
    // connection.
    link = undefined
    for (const listener of [...listeners]) tell(listener, event)
  }

  async function send(operation: Operation, connection: string, fields?: object) {
    const id = nextId()
    const { promise: late, reject } = Promise.withResolvers<never>()
    // The timeout ends the waiting, not the request itself: an answer that comes later is ignored.
    const timer = setTimeout(() => reject(new DesktopBridgeError('ERR_IPC_TIMEOUT')), timeoutMs)
    try {
      const request = { version: 1, id, operation, connection, ...fields }
      const reply = await Promise.race([invoke(request), late])
      return { id, reply: reply as ApplicationReply }
    } finally {
      clearTimeout(timer)
    }
  }

  async function ask<T>(current: Link, operation: Operation, fields?: object): Promise<T> {
    const session = current.latest && { session: current.latest.session }
    const { id, reply } = await send(operation, current.token, { ...session, ...fields })
    // The link may have been dropped or replaced during the wait. This comes before the look at
    // the reply, so even a successful answer for an old link is refused.
    if (link !== current) throw new DesktopBridgeError('ERR_STALE_SESSION')
    if (!reply.ok) throw new DesktopBridgeError(reply.error.code)
    if (reply.id !== id) throw new DesktopBridgeError('ERR_IPC_RESPONSE')
    return reply.value as T
  }

  async function follow(current: Link): Promise<void> {
    // Listeners share one subscription. Its reply is a snapshot too, which covers changes made
    // since `connect` was answered.
    current.subscribed ??= ask<ApplicationSnapshot>(current, 'subscribe').then(accept)
    try {
      await current.subscribed
    } catch (error) {
      current.subscribed = undefined
      throw error
    }
  }

  async function begin(current: Link): Promise<ApplicationSnapshot> {
    try {
      // Stored before `follow`, whose request needs the session from it.
      current.latest = await ask<ApplicationSnapshot>(current, 'connect')
      if (listeners.size > 0) await follow(current)
      return current.latest
    } catch (error) {
      // Lets the next call start afresh, but must not remove a newer link that has taken this
      // one's place.
      if (link === current) link = undefined
      throw error
    }
  }

  async function connect(): Promise<ApplicationSnapshot> {
    // Listening starts before the first request, so that no event of the new connection is missed.
    stop ??= listen(receive)
    link ??= { token: nextId() }
    link.connecting ??= begin(link)
    return link.latest ?? link.connecting
  }

  async function connected(): Promise<Link> {
    await connect()
    if (!link) throw new DesktopBridgeError('ERR_STALE_SESSION')
    return link
  }

  async function call<T>(operation: Operation, fields?: object): Promise<T> {
    return ask(await connected(), operation, fields)
  }

  async function subscribe(hear: Listener['hear']): Promise<() => void> {
    if (typeof hear !== 'function') throw new DesktopBridgeError('ERR_IPC_ARGUMENT')
    const listener = { hear, revision: -1 }
    // Added before connecting, because `begin` subscribes only if there are listeners.
    listeners.add(listener)
    try {
      const current = await connected()
      await follow(current)
      const { token, latest } = current
      // The listener may have heard this snapshot while it waited; its revision then keeps it from
      // hearing it twice.
      if (latest) tell(listener, { kind: 'snapshot', connection: token, snapshot: latest })
    } catch (error) {
      listeners.delete(listener)
      throw error
    }
    return () => {
      // A second call finds nothing to delete and stops here. The subscription ends with the last
      // listener.
      if (!listeners.delete(listener) || listeners.size > 0 || !link?.subscribed) return
      link.subscribed = undefined
      ask(link, 'unsubscribe').catch(({ code }) => warn('unsubscribe_failed', code))
    }
  }

  return {
    connect,
    async getSnapshot() {
      // The reply may be older than what an event has brought meanwhile. If 8 is held when 7
      // arrives, 7 is dropped and the caller gets 8.
      accept(await call('getSnapshot'))
      return connect()
    },
    getIdentity: () => call('getIdentity'),
    getConversation: (conversationId) => call('getConversation', { conversationId }),
    syncMessages: () => call('syncMessages'),
    getSelfCheck: () => call('getSelfCheck'),
    writeSelfCheck: () => call('writeSelfCheck'),
    verifySelfCheck: () => call('verifySelfCheck'),
    clearSelfCheck: () => call('clearSelfCheck'),
    subscribe,

    async disconnect() {
      const token = link?.token
      link = undefined
      listeners.clear()
      stop?.()
      stop = undefined
      // Uses `send`, since `ask` would refuse the answer now that the link is gone. Without a link
      // there is nothing to send.
      if (token) await send('disconnect', token)
    },
  }
}

export const exposeApplication = ({ open }: BridgeWorld) => ({
  desktopApp: createDesktopClient(open('application')),
})

import { createListeners, createSerialQueue, messageOf } from '../../lib/index.ts'
import type { CallEvent, CallPorts } from '../message/chat/runtime/index.ts'
import { validTerminal } from './terminal.ts'
import type { CallTerminalStore } from './terminal-store.ts'

export const CALL_EVENT_BUFFER_CAPACITY = 512
export const CALL_EVENT_RETENTION_MS = 120_000
const INVITE_ID_LENGTH = 16

type Admission = Awaited<ReturnType<CallPorts['callEventIngress']['accept']>>

interface Consumer {
  /** Whether it takes the event now. One that is refused waits. */
  accepts?(event: CallEvent): boolean
  /** Where it fails, the event comes again. */
  consume(event: CallEvent): unknown
}

interface Waiting {
  readonly event: CallEvent
  readonly key: string
}

export interface CallEventIngressPorts {
  readonly terminals: CallTerminalStore
  linkCallRef(ref: string, meetingId: string): void
  serverTimeNow(): number
}

const ENDS: readonly string[] = [
  'call.cancel',
  'call.reject',
  'call.busy',
  'call.hangup',
  'call.missed',
]

/** Also when another device of the account has taken the call. */
const endsCall = ({ signal: { type, fromSelf } }: CallEvent): boolean =>
  ENDS.includes(type) || (type === 'call.accept' && fromSelf)

const isInvite = ({ signal: { type } }: CallEvent): boolean =>
  type === 'call.invite' || type === 'call.group_invite'

/** A meeting may begin anew under its id; groups look themselves whether that is true. */
const isNewWindow = ({ signal: { type, signal } }: CallEvent): boolean =>
  type === 'call.group_invite' && signal.inviteWindow?.inviteId.length === INVITE_ID_LENGTH

/**
 * Anybody can claim a device id, of which references are made: an event hides none of another peer's.
 * One message may carry several keys of a meeting.
 */
function keyOf({ ref, signal: { type, peerDid, fromSelf, signal } }: CallEvent): string {
  if (!ref) return ''
  const generation = type === 'call.group_rekey' ? `|rekey:${signal.generation ?? 0}` : ''
  return `${ref}|${fromSelf ? 'self' : peerDid}${generation}`
}

/** Lets each event of the account's calls in once, and hands them over in their order. */
export function createCallEventIngressModule(ports: CallEventIngressPorts) {
  const { terminals, linkCallRef, serverTimeNow } = ports
  const inTurn = createSerialQueue()
  /** When each event was let in. */
  const seen = new Map<string, number>()
  const underWay = new Map<string, Promise<Admission>>()
  const report = (error: unknown) =>
    console.warn('[call-ingress] listener failed:', messageOf(error))
  const handovers = createListeners<[]>(report)
  const suppressions = createListeners<[meetingId: string]>(report)
  let account: string | null = null
  /** Changes with the account: what began before it counts for nothing. */
  let epoch = 0
  let activation: Promise<void> = Promise.resolve()
  let consumer: Consumer | null = null
  let buffer: Waiting[] = []

  function begin(did: string | null): void {
    epoch++
    account = did
    buffer = []
    seen.clear()
    underWay.clear()
  }

  function drop({ event, key }: Waiting, why: string): void {
    seen.delete(key)
    console.warn(`[call-ingress] ${why} buffered event ref=${event.ref} source=${event.source}`)
  }

  function prune(now: number): void {
    for (const [key, at] of seen) if (now - at > CALL_EVENT_RETENTION_MS) seen.delete(key)
    while (buffer.length > 0 && now - buffer[0].event.receivedAt > CALL_EVENT_RETENTION_MS) {
      drop(buffer[0], 'expired')
      buffer.shift()
    }
  }

  const deliver = (event: CallEvent, by: Consumer, current: number): Promise<void> =>
    inTurn(async () => {
      if (current !== epoch) return
      // To take it for delivered would lose it.
      if (consumer !== by) throw new Error('[call-ingress] the consumer has changed')
      await by.consume(event)
    })

  const takes = (by: Consumer, event: CallEvent): boolean => by.accepts?.(event) !== false

  async function handOver(waiting: Waiting, did: string, current: number): Promise<Admission> {
    const { event } = waiting
    const { meetingId } = event.signal.signal
    if (endsCall(event)) {
      await terminals.note(did, meetingId)
      if (current !== epoch) return 'foreign'
    } else if (isInvite(event) && !isNewWindow(event) && terminals.has(did, meetingId)) {
      suppressions.emit(meetingId)
      return 'suppressed'
    }
    if (consumer && takes(consumer, event)) {
      await deliver(event, consumer, current)
      return current === epoch ? 'delivered' : 'foreign'
    }
    buffer.push(waiting)
    if (buffer.length > CALL_EVENT_BUFFER_CAPACITY) {
      drop(buffer[0], 'evicted')
      buffer.shift()
    }
    return 'buffered'
  }

  async function admit(waiting: Waiting, did: string): Promise<Admission> {
    const { key } = waiting
    const current = epoch
    if (!key || seen.has(key)) return 'duplicate'
    seen.set(key, serverTimeNow())
    try {
      return await handOver(waiting, did, current)
    } catch (error) {
      if (current === epoch) seen.delete(key)
      throw error
    }
  }

  /** Until it ends, the same event waits for it. */
  async function track(key: string, admission: Promise<Admission>): Promise<Admission> {
    underWay.set(key, admission)
    try {
      return await admission
    } finally {
      if (underWay.get(key) === admission) underWay.delete(key)
      handovers.emit()
    }
  }

  async function accept(event: CallEvent): Promise<Admission> {
    await activation
    if (account === null || event.accountDid !== account) return 'foreign'
    const { type, fromSelf, signal } = event.signal
    if (signal.terminal && !validTerminal(signal.terminal)) {
      console.warn('[call-ingress] malformed terminal ignored')
      return 'suppressed'
    }
    if (type === 'call.group_invite' && fromSelf) return 'suppressed'
    prune(serverTimeNow())

    const key = keyOf(event)
    const earlier = underWay.get(key)
    if (earlier !== undefined) {
      const outcome = await earlier.catch(() => undefined)
      if (outcome) return outcome === 'foreign' ? 'foreign' : 'duplicate'
      if (underWay.get(key) === earlier) underWay.delete(key)
      return accept(event)
    }
    if (isInvite(event)) linkCallRef(event.ref, signal.meetingId)
    return track(key, admit({ event, key }, account))
  }

  /** Fails with the first of the events that are not taken. They wait on. */
  async function flush(): Promise<void> {
    const by = consumer
    if (!by) return
    const current = epoch
    const due = buffer.filter(({ event }) => takes(by, event))
    buffer = buffer.filter((waiting) => !due.includes(waiting))
    const deliveries = due.map(async (waiting): Promise<Admission> => {
      try {
        await deliver(waiting.event, by, current)
        return 'delivered'
      } catch (error) {
        if (current === epoch) buffer.push(waiting)
        throw error
      }
    })
    const outcomes = await Promise.allSettled(
      deliveries.map((delivery, index) => track(due[index].key, delivery)),
    )
    const failed = outcomes.find((outcome) => outcome.status === 'rejected')
    if (failed) throw failed.reason
  }

  return {
    accept,
    flush,
    subscribeHandover: handovers.add,
    subscribeSuppressed: suppressions.add,

    /** The only one from then on. Gives what ends that. */
    async bind(next: Consumer): Promise<() => void> {
      const bound = { ...next }
      consumer = bound
      await flush()
      return () => {
        if (consumer === bound) consumer = null
      }
    },

    activateAccount(did: string): Promise<void> {
      if (did === account) return activation
      begin(did)
      activation = terminals.activateAccount(did)
      return activation
    },

    deactivate(): void {
      begin(null)
      terminals.deactivate()
      activation = Promise.resolve()
    },

    hasTerminated: (meetingId: string, now?: number): boolean =>
      account !== null && terminals.has(account, meetingId, now),

    /** Whether an event of that message still waits for a consumer, or is with it. */
    holds: (ref: string): boolean =>
      ref !== '' &&
      [...underWay.keys(), ...buffer.map(({ key }) => key)].some((key) =>
        key.startsWith(`${ref}|`),
      ),

    /** For an end that no message tells of. */
    async noteMeetingEnded(did: string, meetingId: string): Promise<void> {
      if (await terminals.note(did, meetingId)) suppressions.emit(meetingId)
    },

    /** The meeting has begun anew. */
    noteVerifiedGroupInvite: (did: string, meetingId: string): Promise<void> =>
      terminals.forget(did, meetingId),
  }
}

import { DesktopBridgeError } from '../contract/errors.ts'
import type { BridgeResult, FlowSnapshot, SnapshotChange } from '../contract/records.ts'
import { createHearing } from './hearing.ts'
import type { Call } from './transport.ts'

export interface SubscriptionOptions<E> {
  readonly call: Call
  listen(listener: (event: E) => void): () => void
  /** The area of its console lines. */
  readonly area: string
  /** Gives a further listener its first event. Without it all are told anew. */
  begin?(listener: (event: E) => void): Promise<void>
  /** The last listener has left. */
  onIdle?(): void
}

/** One subscription at the main process for all listeners of the page, for as long as there are any. */
export function createSubscription<E>(options: SubscriptionOptions<E>) {
  const { call, listen, area, begin, onIdle } = options
  const listeners = new Set<{ hear(event: E): void }>()
  let last: Promise<unknown> = Promise.resolve()
  let stop: (() => void) | undefined

  /** Subscribing and unsubscribing take turns, so neither overtakes the other. */
  function inTurn(step: () => Promise<void>): Promise<void> {
    const turn = last.then(step)
    last = turn.catch(() => {})
    return turn
  }

  function tell(event: E): void {
    for (const listener of [...listeners]) {
      try {
        listener.hear(event)
      } catch {
        console.warn(`[${area}] listener_failed`, { code: 'ERR_LISTENER' })
      }
    }
  }

  function stopListening(): void {
    stop?.()
    stop = undefined
  }

  async function start(listener: (event: E) => void): Promise<void> {
    if (stop && begin) return begin(listener)
    stop ??= listen(tell)
    const answer = await call({ operation: 'subscribe' })
    if (answer.ok) return
    // Or the next listener would take the subscription for granted, and never hear of a change.
    if (begin) stopListening()
    throw new DesktopBridgeError(answer.error.code)
  }

  async function end(): Promise<void> {
    if (listeners.size > 0 || !stop) return
    stopListening()
    onIdle?.()
    const answer = await call({ operation: 'unsubscribe' })
    if (answer.ok || answer.error.code === 'ERR_STALE_SESSION') return
    console.warn(`[${area}] unsubscribe_failed`, { code: answer.error.code })
  }

  return async (listener: (event: E) => void): Promise<() => void> => {
    if (typeof listener !== 'function') throw new DesktopBridgeError('ERR_IPC_ARGUMENT')
    const entry = createHearing(listener)
    listeners.add(entry)
    try {
      await inTurn(() => start(entry.hear))
    } catch (error) {
      listeners.delete(entry)
      await inTurn(end)
      throw error
    }
    return () => {
      entry.end()
      if (listeners.delete(entry)) void inTurn(end)
    }
  }
}

/** For `begin`: the snapshot as it is now, for the new listener alone. */
export const beginWith =
  <T>(getSnapshot: () => Promise<BridgeResult<FlowSnapshot<T>>>) =>
  async (listener: (change: SnapshotChange<T>) => void): Promise<void> => {
    const answer = await getSnapshot()
    if (!answer.ok) throw new DesktopBridgeError(answer.error.code)
    listener({ kind: 'snapshot', snapshot: answer.value })
  }

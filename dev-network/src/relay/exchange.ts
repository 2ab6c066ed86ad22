/*
 * Takes pushed messages through the store's intake and hands what comes out to the subscribers,
 * with test faults applied on both sides. A push meets the push faults first, then `accept` turns
 * it into deliveries, and `dispatch` decides for each whether it goes out now, later, twice or not
 * at all. The only state kept here is `held`, the messages per topic that wait to be overtaken.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Faults } from '../faults.ts'
import { accountOf, groupOf } from '../lib/addresses.ts'
import { didText } from '../lib/bytes.ts'
import { Refusal } from '../lib/refusal.ts'
import type { createIntake } from '../store/intake.ts'
import { decodeRelayMessage } from '../store/relay-message.ts'
import type { WakuMessage } from './waku-frames.ts'
import type { PushOutcome } from './waku-relay.ts'

interface ExchangeOptions {
  readonly intake: ReturnType<typeof createIntake>
  readonly faults: Faults
  /** Hands a message to the subscribers at every relay. */
  deliver(message: WakuMessage): void
}

/**
 * A payload that cannot be decoded gives undefined instead of an error, so looking for a fault
 * does not itself make the push fail.
 */
function senderOf(payload: Uint8Array = new Uint8Array()): string | undefined {
  try {
    return didText(decodeRelayMessage(payload).sender ?? new Uint8Array())
  } catch {
    return undefined
  }
}

/** Where all relays meet: what one of them takes is kept once and delivered by all. */
export function createExchange({ intake, faults, deliver }: ExchangeOptions) {
  /** By topic: what waits for the next message to pass it. */
  const held = new Map<string, WakuMessage[]>()

  function dispatch(message: WakuMessage): void {
    const topic = message.contentTopic ?? ''
    const action = faults.onDelivery(
      () => accountOf(topic),
      () => groupOf(topic),
    )
    if (action === 'drop') return
    if (action === 'behind') {
      held.set(topic, [...(held.get(topic) ?? []), message])
      return
    }
    if (typeof action === 'object') {
      // The timer does not keep the process alive, so a delivery still pending at exit is lost.
      setTimeout(deliver, action.delay, message).unref()
      return
    }
    deliver(message)
    if (action === 'double') deliver(message)
    // With 3 and 4 held back, the arrival of 5 sends out 5, 3, 4. A dropped or delayed message has
    // returned before this and releases nothing.
    for (const passed of held.get(topic) ?? []) deliver(passed)
    held.delete(topic)
  }

  function accept(message: WakuMessage, admitAll: boolean): PushOutcome {
    const { contentTopic = '', payload = new Uint8Array() } = message
    try {
      for (const delivery of intake.take(contentTopic, payload, admitAll)) {
        dispatch({ ...message, ...delivery })
      }
      return { accepted: true }
    } catch (error) {
      if (error instanceof Refusal) return { refused: error.code }
      throw error
    }
  }

  return {
    isLost: (account: string, topic: string): boolean => faults.isMissed(account, groupOf(topic)),

    /** As for a message that came in at a relay, without its faults. */
    publish: (contentTopic: string, payload: Uint8Array): PushOutcome =>
      accept({ contentTopic, payload, ephemeral: true }, false),

    async push(message: WakuMessage): Promise<PushOutcome> {
      const action = faults.onPush(
        () => senderOf(message.payload),
        () => groupOf(message.contentTopic ?? ''),
      )
      // Returns before the intake sees the message, so nothing of it is kept.
      if (action === 'silent' || action === 'cut') return action
      if (typeof action === 'object') {
        if ('code' in action) return { refused: action.code }
        if ('delay' in action) await wait(action.delay)
        if ('before' in action) action.before()
      }
      const outcome = accept(message, action === 'admit')
      // The message has gone through the intake by now, but the client sees only a broken stream.
      return action === 'cut-after-applying' ? 'cut' : outcome
    },
  }
}

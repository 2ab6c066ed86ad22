import type { MessageDeps } from '../dependencies.ts'
import { isOrderFreeControl } from '../session/index.ts'
import {
  isCallMessageType,
  isOwnEcho,
  messageNotForDevice,
  wrapIndexForDevice,
} from '../wire/index.ts'
import type { PageEnd, Waiting } from './chain-line.ts'
import type { Opening } from './decryptor.ts'
import type { DecryptorDeps } from './decryptor-deps.ts'
import { retryDue } from './journal-policy.ts'
import type { OrderGate, Place } from './order-gate.ts'
import {
  isReceipt,
  messageIdOf,
  type ParsedMessage,
  type ReceivedMessage,
  sortByOrder,
} from './parsed-message.ts'
import { createPauses } from './pauses.ts'
import type { SenderLines } from './sender-lines.ts'
import type { ReceiveTiming } from './timing.ts'

export interface GatePorts extends Pick<MessageDeps, 'chatDiag'> {
  readonly gate: OrderGate
  readonly timing: ReceiveTiming
}

export interface GatedBatch {
  /** Those whose turn has come, in the order of the conversation. */
  readonly messages: readonly ReceivedMessage[]
  /** Something that people would miss waits for a message that has not come. */
  readonly gapPending: boolean
  /** The messages of the batch that wait, receipts aside. */
  readonly pendingOnPage: ReadonlySet<ParsedMessage>
  /** Whose progress is to be saved, once the messages are safe. */
  readonly senders: ReadonlySet<SenderLines>
}

/** A ratchet jumps a thousand messages at most, so nothing out of turn may come near that. */
const BYPASS_MAX_LOOKAHEAD = 200

/**
 * Opens the messages of a batch in the order in which their devices sealed them, and with them those
 * that waited. Only a page from a store shows that a missing one does not come; calls do not wait.
 */
export async function gatedProcess(
  { gate, timing, chatDiag }: GatePorts,
  deps: DecryptorDeps,
  messages: readonly ParsedMessage[],
  decrypt: (message: ParsedMessage) => Opening,
  page?: PageEnd,
): Promise<GatedBatch> {
  const { deviceId } = deps.selfDevKeys
  const pause = createPauses()
  const released: ReceivedMessage[] = []

  /** Answers what may open later: nothing where one of the candidates opened, or none is genuine. */
  async function open(
    { position, candidates }: Waiting,
    { line, sender, chain }: Place,
  ): Promise<ReceivedMessage[]> {
    const failed = new Map<string, ReceivedMessage>()
    for (const message of candidates.splice(0)) {
      await pause()
      timing.noteWrapIndex(wrapIndexForDevice(message.bundle, deviceId))
      const start = performance.now()
      const opening = decrypt(message)
      timing.addSyncMs('gateDecrypt', performance.now() - start)
      const id = messageIdOf(message)
      const received = { ...message, id, plaintext: null, ...opening }
      if (received.plaintext) {
        line.leave(position, true)
        sender.noteMoved(chain)
        sender.noteOpened(message.seq)
        released.push(received)
        return []
      }
      if (received.failReason !== 'forged') failed.set(id, received)
    }
    if (failed.size === 0) line.refuse(position)
    return [...failed.values()]
  }

  async function drain(place: Place): Promise<void> {
    const { line, sender, chain } = place
    for (let next = line.next(); next; next = line.next()) {
      const failed = await open(next, place)
      if (failed.length === 0) continue
      line.leave(next.position, false)
      sender.noteMoved(chain)
      // A receipt that comes twice never opens, and that says nothing about the session.
      released.push(...failed.filter((message) => !isReceipt(message)))
    }
  }

  async function passAhead(place: Place): Promise<void> {
    const { line, sender } = place
    const mayPass = ({ candidates }: Waiting) =>
      candidates.some(
        ({ messageType }) => isCallMessageType(messageType) || isOrderFreeControl(messageType),
      )
    for (const waiting of [...line.waiting()].filter(mayPass)) {
      const lead = line.lead(waiting.position)
      const now = deps.now()
      if (lead > BYPASS_MAX_LOOKAHEAD) {
        const limit = `>${BYPASS_MAX_LOOKAHEAD}`
        console.warn(`[gate] 呼叫信令超前 ${lead} 条(${limit}),不旁路以免逼近 MAX_SKIP`)
      } else if (sender.hasOpened || retryDue({ ...waiting, reason: 'crypto' }, now)) {
        waiting.candidates.push(...(await open(waiting, place)))
        waiting.tries++
        waiting.lastTry = now
      }
    }
  }

  const places = new Map<ParsedMessage, Place>()
  for (const message of messages) {
    if (isOwnEcho(message, deps.self16, deps.deviceId16)) continue
    if (messageNotForDevice(message.bundle, deviceId)) continue
    const place = await timing.timed('gateIO', () => gate.placeOf(deps, message))
    if (place.sender.isHistory(message.seq)) {
      console.log(`[gate] 迁移闸:丢弃 ${messageIdOf(message)}`)
      continue
    }
    place.line.offer(place.position, message)
    places.set(message, place)
  }

  const lines = new Map(Array.from(places.values(), (place) => [place.line, place]))
  timing.countSync('keys', lines.size)
  for (const [line, place] of lines) {
    await drain(place)
    if (line.isGapLasting(page)) {
      while (!line.isEmpty) {
        const skipped = line.skipGap()
        chatDiag('receive', 'warn', '闸门跳过缺口', { ctx: { skipped, ...page } })
        await drain(place)
      }
    }
    await passAhead(place)
  }

  const senders = new Set(Array.from(places.values(), ({ sender }) => sender))
  const isPending = ([message, { line, position }]: [ParsedMessage, Place]) =>
    line.lead(position) > 0 && !isReceipt(message)
  return {
    messages: sortByOrder(released),
    gapPending: [...senders].some((sender) => sender.waiting().some((m) => !isReceipt(m))),
    pendingOnPage: new Set([...places].filter(isPending).map(([message]) => message)),
    senders,
  }
}

import { bytesToHex } from '../../../../lib/index.ts'
import type { MessageDeps } from '../dependencies.ts'
import { isOrderFreeControl } from '../session/index.ts'
import { isCallMessageType, messageNotForDevice, wrapIndexForDevice } from '../wire/index.ts'
import type { PageEnd, Waiting } from './chain-line.ts'
import type { Opening } from './decryptor.ts'
import type { DecryptorDeps } from './decryptor-deps.ts'
import { isSpentReceipt, retryDue } from './journal-policy.ts'
import type { OrderGate, Place } from './order-gate.ts'
import {
  type FailReason,
  isReceipt,
  messageIdOf,
  type ParsedMessage,
  type ReceivedMessage,
  sortByOrder,
} from './parsed-message.ts'
import type { SenderLines } from './sender-lines.ts'
import type { ReceiveTiming } from './timing.ts'

export interface GatePorts extends Pick<MessageDeps, 'chatDiag'> {
  readonly gate: OrderGate
  readonly timing: ReceiveTiming
}

interface GatingPorts extends GatePorts {
  pause(): Promise<void>
  /** Takes a call that is not to wait for the rest of its page. */
  handOver(call: ReceivedMessage): void
}

export interface GatedBatch {
  /** Those whose turn has come, in the order of the conversation. */
  readonly messages: readonly ReceivedMessage[]
  /** The senders have sealed messages that have not come, which a store may have. */
  readonly gapPending: boolean
  /** The messages of the batch that wait, receipts aside. */
  readonly pendingOnPage: ReadonlySet<ParsedMessage>
  /** Whose progress is to be saved, once the messages are safe. */
  readonly senders: ReadonlySet<SenderLines>
}

interface Unopened {
  readonly message: ParsedMessage
  readonly failReason: FailReason
}

/** Each jump leaves keys behind, so nothing out of turn may be far ahead. */
const BYPASS_MAX_LOOKAHEAD = 200

/**
 * Opens the messages of a batch in the order in which their devices sealed them, and with them those
 * that waited. Only a page from a store shows that a missing one does not come; calls do not wait.
 */
export async function gatedProcess(
  { gate, timing, chatDiag, pause, handOver }: GatingPorts,
  deps: DecryptorDeps,
  messages: readonly ParsedMessage[],
  decrypt: (message: ParsedMessage) => Opening,
  page?: PageEnd,
): Promise<GatedBatch> {
  const { deviceId } = deps.selfDevKeys
  const released: ReceivedMessage[] = []
  let followsGap = false

  /** Answers what may open later: nothing where one of the candidates opened, or none is genuine. */
  async function open(waiting: Waiting, { line, sender, chain }: Place): Promise<Unopened[]> {
    const failed = new Map<string, Unopened>()
    for (const message of waiting.candidates) {
      await pause()
      timing.noteWrapIndex(wrapIndexForDevice(message.bundle, deviceId))
      const start = performance.now()
      const opening = decrypt(message)
      const ms = performance.now() - start
      timing.addSyncMs('gateDecrypt', ms)
      timing.addSyncMs('plaintext' in opening ? 'gateDecryptOk' : 'gateDecryptFail', ms)
      const id = messageIdOf(message)
      if ('plaintext' in opening) {
        line.leave(waiting.position)
        sender.noteOpened(chain, message.seq)
        released.push({ ...message, id, plaintext: opening.plaintext })
        if (opening.followsGap) followsGap = true
        return []
      }
      if (opening.failReason !== 'forged') failed.set(id, { message, ...opening })
    }
    if (failed.size === 0) line.refuse(waiting.position)
    return [...failed.values()]
  }

  async function drain(place: Place): Promise<void> {
    const { line } = place
    for (let next = line.next(); next; next = line.next()) {
      const failed = await open(next, place)
      if (failed.length > 0) line.pass(next.position)
      for (const { message, failReason } of failed) {
        if (isSpentReceipt(message, failReason)) continue
        released.push({ ...message, id: messageIdOf(message), plaintext: null, failReason })
      }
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
        const what = `[gate] 呼叫信令超前 ${lead} 条(>${BYPASS_MAX_LOOKAHEAD})`
        const why = '该来电可能来不及接(振铃窗口 60s)。根因通常是离线积压过多。'
        console.warn(`${what},不旁路以免逼近 MAX_SKIP;${why}`)
      } else if (sender.hasOpened || retryDue({ ...waiting, reason: 'crypto' }, now)) {
        const before = released.length
        waiting.candidates = (await open(waiting, place)).map(({ message }) => message)
        const calls = released.slice(before).filter((each) => isCallMessageType(each.messageType))
        if (page) calls.forEach(handOver)
        waiting.tries++
        waiting.lastTry = now
      }
    }
  }

  const places = new Map<ParsedMessage, Place>()
  let history = 0
  for (const message of messages) {
    // Whoever claims this device's id would take those of the messages that it has yet to send.
    if (bytesToHex(message.deviceId) === deviceId) continue
    if (messageNotForDevice(message.bundle, deviceId)) continue
    const place = await timing.timed('gateIO', () => gate.placeOf(deps, message))
    if (place.sender.isHistory(message.seq)) {
      history++
      continue
    }
    place.line.offer(place.position, message)
    places.set(message, place)
  }

  if (history > 0) console.log(`[gate] 迁移闸:丢弃 ${history} 条迁移前已处理的历史`)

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
    line.trim()
  }

  const senders = new Set(Array.from(places.values(), ({ sender }) => sender))
  const isPending = ([message, { line, position }]: [ParsedMessage, Place]) =>
    line.lead(position) > 0 && !isReceipt(message)
  return {
    messages: sortByOrder(released),
    gapPending: followsGap || [...senders].some((sender) => sender.waiting().length > 0),
    pendingOnPage: new Set([...places].filter(isPending).map(([message]) => message)),
    senders,
  }
}

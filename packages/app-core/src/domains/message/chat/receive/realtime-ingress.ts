import { bytesToHex, messageOf } from '../../../../lib/index.ts'
import { decodeMessage } from '../../../../lib/proto/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import type { MessageDeps } from '../dependencies.ts'
import { bytesToDid, isCallMessageType } from '../wire/index.ts'
import type { DecryptorDeps } from './decryptor-deps.ts'
import { createDeliveredReceipts, type DeliveredPorts } from './delivered-receipts.ts'
import type { InboundJournal, MessageSource } from './inbound-journal.ts'
import { isHeldUp, wantsPlaceholder } from './journal-policy.ts'
import { isSelfSyncContent } from './order-gate.ts'
import {
  conversationPeer,
  envelopeFromMessage,
  isFrom,
  type ParsedMessage,
  type ReceivedMessage,
} from './parsed-message.ts'
import type { BatchOptions, BatchReceiver } from './receive-batch.ts'

/** While a phone rings, nothing of its caller waits behind other work. */
const RING_MS = 60_000

export interface IngressPorts
  extends DeliveredPorts,
    Pick<InboundJournal, 'mergeGuarded'>,
    Pick<MessageDeps, 'chatBoostPeer' | 'chatDiag'> {
  receiveBatch: BatchReceiver
  /** Null while no account runs. */
  deps(): DecryptorDeps | null
  sameAccount(session: DeviceSession): boolean
  /** False where the messages of the account may not be looked at. */
  waitForBlockList(session: DeviceSession): Promise<boolean>
  /** For whoever would be refused: completes when that is up to date, or fails. */
  confirmStranger(peerDid: string): Promise<void>
  /** Judges the session by a message that did or did not open. */
  noteRealtimeUndecryptable(deps: DecryptorDeps, message: ReceivedMessage): Promise<void>
  callRefLinked(ref: string): boolean
  pullPeer(peerDid: string): Promise<void>
  /** For messages that other devices of the account sent, to whomever. */
  pullSelfSyncGap(deps: DecryptorDeps): Promise<void>
  noteReceiptArrival(message: ParsedMessage, source: 'realtime'): void
  receiptTrace(stage: 'live', context: Readonly<Record<string, unknown>>): (step: string) => void
  traceReceive(event: string, payload: Uint8Array): void
}

export type RealtimeIngress = ReturnType<typeof createRealtimeIngress>

/** Takes what arrives on the account's own topic to the timeline. What it drops, a pull brings. */
export function createRealtimeIngress(ports: IngressPorts) {
  const { sameAccount, chatDiag, traceReceive } = ports
  const { fireDelivered, forget } = createDeliveredReceipts(ports)
  const pushedCalls = new Map<string, Promise<boolean>>()
  /** By peer, whether another pull was asked for during the one that runs. */
  const gapPulls = new Map<string, boolean>()

  async function closeGap(deps: DecryptorDeps, message: ParsedMessage): Promise<void> {
    if (isSelfSyncContent(message, deps.self16)) await ports.pullSelfSyncGap(deps)
    const peerDid = conversationPeer(message, deps.self16)
    const isRunning = gapPulls.has(peerDid)
    gapPulls.set(peerDid, isRunning)
    if (isRunning) return
    try {
      do {
        gapPulls.set(peerDid, false)
        await ports.pullPeer(peerDid)
      } while (gapPulls.get(peerDid) && sameAccount(deps.session))
    } finally {
      gapPulls.delete(peerDid)
    }
  }

  /** Opens, keeps and shows messages that no cursor stands for, and fetches what they tell is missing. */
  async function take(
    deps: DecryptorDeps,
    arrived: readonly ParsedMessage[],
    source: MessageSource,
    options?: BatchOptions,
  ): Promise<void> {
    const { messages, gapPending, outcome } = await ports.receiveBatch(deps, arrived, options)
    const ctx = { msgs: messages.length, decrypted: messages.filter((m) => m.plaintext).length }
    if (!(await ports.mergeGuarded(deps, messages, source))) {
      chatDiag('receive', 'warn', '实时:账号上下文已变,本批留在原账号收件箱待重放', { ctx })
      return
    }
    fireDelivered(deps, messages)
    if (source !== 'store') {
      chatDiag('receive', 'info', 'waku 到达', { ctx })
      for (const received of messages) await ports.noteRealtimeUndecryptable(deps, received)
    }
    const isLeft = outcome === 'aborted' || messages.some(({ failReason }) => isHeldUp(failReason))
    if (gapPending || isLeft) await closeGap(deps, arrived[0])
  }

  async function receive(
    deps: DecryptorDeps,
    payload: Uint8Array,
    priority: BatchOptions['priority'],
    source: MessageSource,
  ): Promise<void> {
    const message = envelopeFromMessage(decodeMessage(payload))
    ports.noteReceiptArrival(message, 'realtime')
    if (isCallMessageType(message.messageType)) {
      ports.chatBoostPeer(bytesToDid(message.sender), RING_MS)
    }
    const device = bytesToHex(message.deviceId.subarray(0, 6)) || 'unknown'
    const trace = ports.receiptTrace('live', { seq: message.seq, device })
    // Who was only just added can be faster than the notice of that, and is refused for good.
    if (wantsPlaceholder(message.messageType) && !isFrom(message, deps.self16)) {
      await ports.confirmStranger(bytesToDid(message.sender))
      if (!sameAccount(deps.session)) return
    }
    await take(deps, [message], source, { priority, trace })
  }

  async function onIncoming(
    payload: Uint8Array,
    priority?: BatchOptions['priority'],
    source: MessageSource = 'waku',
  ): Promise<void> {
    const deps = ports.deps()
    traceReceive('incoming', payload)
    if (!deps) return traceReceive('no_account', payload)
    try {
      const mayReceive = await ports.waitForBlockList(deps.session)
      if (!sameAccount(deps.session)) return traceReceive('account_changed', payload)
      if (!mayReceive) return traceReceive('blocklist_unavailable', payload)
      traceReceive('gate_passed', payload)
      await receive(deps, payload, priority, source)
    } catch (error) {
      console.warn('[relay-service] onIncoming 失败:', messageOf(error))
    }
  }

  async function ingestCall(payload: Uint8Array, ref: string): Promise<boolean> {
    const deps = ports.deps()
    if (!deps || payload.length === 0 || !ref) return false
    await onIncoming(payload, 'high', 'push')
    return sameAccount(deps.session) && ports.callRefLinked(ref)
  }

  return {
    onIncoming,
    fireDelivered,

    /** For messages of one conversation that its store keeps apart from the pages. */
    async ingestStored(deps: DecryptorDeps, messages: readonly ParsedMessage[]): Promise<void> {
      if (messages.length > 0) await take(deps, messages, 'store')
    },

    /** Whether the call that a push notice brought has led to a meeting. */
    ingestPushedCall(payload: Uint8Array, ref: string): Promise<boolean> {
      const call =
        pushedCalls.get(ref) ?? ingestCall(payload, ref).finally(() => pushedCalls.delete(ref))
      pushedCalls.set(ref, call)
      return call
    },

    /** For when another account comes. */
    forget(): void {
      forget()
      pushedCalls.clear()
    },
  }
}

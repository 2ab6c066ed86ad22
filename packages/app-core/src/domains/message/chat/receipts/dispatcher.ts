/*
 * Sends receipts to peers and keeps what failed for a later try. `sendReceipt` goes through
 * `attempt`, which encodes the marks with the current exclusions and hands them to
 * `sendPlaintext`; a success settles the owed receipt it covers, a failure records the marks as
 * owed. The owed receipts call the same `attempt` from their timers, with the number of the
 * earlier try. `settleReceipts` waits on the set of promises that `sendReceipt` fills and empties.
 */
import { hexToBytes, messageOf, settledWithin } from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import { type PlaintextSender, SentFailure } from '../send/index.ts'
import { marksText, type ReceiptDiagnostics, receiptFailure, shortId } from './diagnostics.ts'
import type { ReceiptKind, ReceiptLedger } from './ledger.ts'
import { type Attempt, createOwedReceipts } from './owed-receipts.ts'
import { encodeReceipt, type ReceiptMark } from './receipt-body.ts'

export interface ReceiptDispatcherPorts
  extends Pick<ReceiptLedger, 'exclusionsFor'>,
    Pick<ReceiptDiagnostics, 'receiptTrace'> {
  /** Null while no account runs. */
  session(): { readonly did: string; readonly deviceId: string } | null
  connected(): boolean
  sendPlaintext: PlaintextSender['send']
}

export type ReceiptDispatcher = ReturnType<typeof createReceiptDispatcher>

/** Tells peers what has arrived and been read. Nothing that causes a receipt fails with it. */
export function createReceiptDispatcher(ports: ReceiptDispatcherPorts) {
  const { session, connected, receiptTrace } = ports
  // Holds direct sends only; resends started by the owed receipts' timers do not enter it, so
  // `settleReceipts` does not wait for them.
  const inFlight = new Set<Promise<void>>()

  async function attempt(
    peerDid: string,
    marks: readonly ReceiptMark[],
    kind: ReceiptKind,
    reuseSeq?: number,
  ): Promise<Attempt> {
    const context = { kind, peer: shortId(peerDid), marks: marksText(marks) }
    const trace = receiptTrace('receipt_send', context)
    const self = session()
    // This counts as a failure, but `owed.record` also asks for the session and keeps nothing
    // while there is none.
    if (!self) return { outcome: 'failed', error: new Error('no device session') }

    let body: Uint8Array
    try {
      // Exclusions are read anew for each attempt, so a resend leaves out what was refused since
      // the first try. If they cannot be read, nothing goes out, because the bare marks would
      // confirm refused messages too.
      body = encodeReceipt(marks, await ports.exclusionsFor(peerDid, kind))
    } catch (error) {
      trace('failed', receiptFailure(error))
      console.warn('[relay-service]', kind, '回执暂不发送(排除区间不可用):', messageOf(error))
      return { outcome: 'skipped' }
    }

    const ack = {
      marks: marks.map(({ deviceHex, seq }) => ({
        senderDeviceId: hexToBytes(deviceHex),
        watermarkSeq: seq,
      })),
      device: hexToBytes(self.deviceId),
    }
    const messageType = kind === 'read' ? MSG_TYPE.READ : MSG_TYPE.DELIVERED
    try {
      const seq = await ports.sendPlaintext(peerDid, body, { messageType, ack, reuseSeq })
      // A negative number is traced as skipped but still returned as sent, so the caller settles
      // the marks instead of owing them.
      trace(seq < 0 ? 'skipped' : 'done', { seq })
      return { outcome: 'sent' }
    } catch (error) {
      trace('failed', receiptFailure(error))
      // Only a `SentFailure` tells which number the failed send took. The next try passes it as
      // `reuseSeq`; after other errors the owed receipt keeps the number it had.
      const sentSeq = error instanceof SentFailure ? error.sentSeq : undefined
      return { outcome: 'failed', error, sentSeq }
    }
  }

  const owed = createOwedReceipts({ session, connected, attempt })

  async function sendReceiptNow(
    peerDid: string,
    marks: readonly ReceiptMark[],
    kind: ReceiptKind,
  ): Promise<void> {
    if (marks.length === 0) return
    const result = await attempt(peerDid, marks, kind)
    // A skipped receipt does neither: it confirms nothing that is owed, and is not recorded
    // itself.
    if (result.outcome === 'sent') owed.settle(peerDid, marks, kind)
    if (result.outcome !== 'failed') return
    const { error, sentSeq } = result
    console.warn('[relay-service]', kind, '回执发送失败(稍后补发):', messageOf(error))
    owed.record(peerDid, marks, kind, sentSeq)
  }

  return {
    /** Never fails: what cannot be sent now is owed. */
    async sendReceipt(
      peerDid: string,
      marks: readonly ReceiptMark[],
      kind: ReceiptKind,
    ): Promise<void> {
      const sending = sendReceiptNow(peerDid, marks, kind)
      // Added in the same synchronous step that starts the send, so a `settleReceipts` called
      // right afterwards already finds it.
      inFlight.add(sending)
      await sending
      inFlight.delete(sending)
    },

    /** Waits for the receipts that are on their way now, but no longer than this. */
    async settleReceipts(timeoutMs: number): Promise<void> {
      // A copy, so receipts that start during the wait do not prolong it.
      const pending = [...inFlight]
      const trace = receiptTrace('receipt_settle', { pending: pending.length, timeoutMs })
      if (pending.length === 0) return trace('empty')

      const start = performance.now()
      const isLate = !(await settledWithin(timeoutMs, Promise.all(pending)))

      // Counted after the wait: finished sends have left the set by then, so with three pending
      // and one done this gives 2.
      const remaining = pending.filter((sending) => inFlight.has(sending)).length
      if (isLate) {
        trace('timeout', { remaining })
        console.warn(
          `[relay-service] 等在途回执超时:${remaining} 条,${timeoutMs}ms 内未发完(对端稍后才见双勾)`,
        )
      } else {
        trace('settled', { remaining })
        const elapsed = Math.round(performance.now() - start)
        console.log(`[relay-service] 在途回执已发完:${pending.length} 条,耗时 ${elapsed}ms`)
      }
    },

    clearOwedReceipts: owed.clear,
  }
}

import { didKey } from '../../../../lib/index.ts'
import type { ReceiptKind } from './ledger.ts'
import type { ReceiptMark } from './receipt-body.ts'

/** What became of one receipt. */
export type Attempt =
  | { readonly outcome: 'sent' | 'skipped' }
  | { readonly outcome: 'failed'; readonly error: unknown; readonly sentSeq?: number }

export interface OwedReceiptPorts {
  /** Null while no account runs. */
  session(): { readonly did: string } | null
  /** Whether anything could leave now. */
  connected(): boolean
  attempt(
    peerDid: string,
    marks: readonly ReceiptMark[],
    kind: ReceiptKind,
    reuseSeq: number | undefined,
  ): Promise<Attempt>
}

interface OwedReceipt {
  readonly peerDid: string
  readonly kind: ReceiptKind
  /** Whose receipt it is. */
  readonly did: string
  readonly marks: Map<string, number>
  tries: number
  trying: boolean
  /** The number that the last attempt took. */
  seq: number | undefined
  timer?: ReturnType<typeof setTimeout>
}

const RECEIPT_RESEND_DELAYS_MS = [2_000, 8_000, 30_000]
const RECEIPT_RESEND_ATTEMPTS = RECEIPT_RESEND_DELAYS_MS.length
const OFFLINE_LOOK_MS = 10_000

const keyOf = (peerDid: string, kind: ReceiptKind): string => `${didKey(peerDid)}|${kind}`

const marksOf = ({ marks }: OwedReceipt): ReceiptMark[] =>
  [...marks].map(([deviceHex, seq]) => ({ deviceHex, seq }))

/**
 * Receipts that failed, one for each peer and kind. They wait for a connection, and are given up
 * after a few tries there: the next one to the same peer confirms all that they would have.
 */
export function createOwedReceipts({ session, connected, attempt }: OwedReceiptPorts) {
  const owed = new Map<string, OwedReceipt>()

  function drop(receipt: OwedReceipt): void {
    clearTimeout(receipt.timer)
    owed.delete(keyOf(receipt.peerDid, receipt.kind))
  }

  const isOwed = (receipt: OwedReceipt): boolean =>
    owed.get(keyOf(receipt.peerDid, receipt.kind)) === receipt

  function schedule(receipt: OwedReceipt): void {
    const delay = RECEIPT_RESEND_DELAYS_MS[receipt.tries]
    receipt.timer = setTimeout(() => void tryAgain(receipt), delay)
  }

  function settle(peerDid: string, marks: readonly ReceiptMark[], kind: ReceiptKind): void {
    const receipt = owed.get(keyOf(peerDid, kind))
    if (!receipt || receipt.trying) return
    const sent = new Map(marks.map(({ deviceHex, seq }) => [deviceHex, seq]))
    const isCovered = [...receipt.marks].every(([device, seq]) => (sent.get(device) ?? -1) >= seq)
    if (isCovered) drop(receipt)
  }

  async function tryAgain(receipt: OwedReceipt): Promise<void> {
    const { peerDid, kind, did } = receipt
    const isOwn = () => (session()?.did ?? did) === did
    if (isOwn() && !connected()) {
      receipt.timer = setTimeout(() => void tryAgain(receipt), OFFLINE_LOOK_MS)
      return
    }
    receipt.tries++
    if (isOwn()) {
      const marks = marksOf(receipt)
      receipt.trying = true
      const result = await attempt(peerDid, marks, kind, receipt.seq)
      receipt.trying = false
      if (!isOwed(receipt)) return
      if (result.outcome === 'sent') {
        // More may have come to be owed while this was under way, and has all its tries before it.
        receipt.seq = undefined
        receipt.tries = 0
        settle(peerDid, marks, kind)
        if (!isOwed(receipt)) return
      }
      if (result.outcome === 'failed') receipt.seq = result.sentSeq ?? receipt.seq
    }
    if (isOwn() && receipt.tries < RECEIPT_RESEND_ATTEMPTS) return schedule(receipt)
    console.warn(
      '[relay-service]',
      kind,
      '回执补发',
      receipt.tries,
      '次未成,放弃(下一份回执会带上同样的水位)',
    )
    drop(receipt)
  }

  return {
    record(
      peerDid: string,
      marks: readonly ReceiptMark[],
      kind: ReceiptKind,
      seq: number | undefined,
    ): void {
      const did = session()?.did
      if (!did) return
      let receipt = owed.get(keyOf(peerDid, kind))
      if (!receipt) {
        receipt = { peerDid, kind, did, marks: new Map(), tries: 0, trying: false, seq }
        owed.set(keyOf(peerDid, kind), receipt)
        schedule(receipt)
      }
      for (const mark of marks) {
        const before = receipt.marks.get(mark.deviceHex) ?? 0
        receipt.marks.set(mark.deviceHex, Math.max(before, mark.seq))
      }
      receipt.seq = seq ?? receipt.seq
    },

    /** A receipt went out: what it covers is not owed any more. */
    settle,

    clear(): void {
      for (const receipt of owed.values()) drop(receipt)
    },
  }
}

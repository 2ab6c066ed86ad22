import type { PulledMessage } from '../../../../gateways/index.ts'
import { bytesToHex, coreLog, didHex } from '../../../../lib/index.ts'
import { MSG_TYPE, messageRefHex } from '../../../../lib/proto/index.ts'
import type { MessageDeps } from '../dependencies.ts'
import type { ReceiptMark } from './receipt-body.ts'

type Fields = Readonly<Record<string, unknown>>
type Arrived = Pick<
  PulledMessage,
  'sender' | 'receiver' | 'deviceId' | 'seq' | 'hlc' | 'timestamp' | 'messageType'
>

const { HELLO, MESSAGE, DELIVERED, READ } = MSG_TYPE
const LIMIT = 128
const MAX_AGE_MS = 120_000

export const shortId = (did: string): string => didHex(did).slice(0, 12)

export const marksText = (marks: readonly ReceiptMark[]): string =>
  marks.map(({ deviceHex, seq }) => `${shortId(deviceHex)}:${seq}`).join(',')

const isReceipt = (type: number): boolean => type === DELIVERED || type === READ

/** Undefined where the message does not say who sent it to whom. */
function receiptKey({ sender, receiver, deviceId, seq, messageType }: Arrived): string | undefined {
  const names = [sender, receiver, deviceId].map(bytesToHex)
  if (names.every((name) => name)) return [...names, seq, messageType].join('/')
}

/** For the log: nothing of the error's own text, which may hold what it should not. */
export function receiptFailure(error: unknown) {
  const { name, code, status }: Fields =
    error instanceof Error ? { ...error, name: error.name } : {}
  const isCode =
    typeof code === 'number' || (typeof code === 'string' && /^[A-Z0-9_-]{1,48}$/.test(code))
  return {
    error: typeof name === 'string' ? name.slice(0, 48) : 'unknown',
    code: isCode ? code : 'unknown',
    status: typeof status === 'number' ? status : -1,
  }
}

/** What was seen lately, so that whatever never comes to its end is forgotten. */
function createRecent() {
  const entries = new Map<string, { readonly trace: number; readonly at: number }>()
  return {
    entries,
    trim(): void {
      const oldest = performance.now() - MAX_AGE_MS
      for (const [key, { at }] of entries) {
        if (at < oldest || entries.size > LIMIT) entries.delete(key)
      }
    },
  }
}

export type ReceiptDiagnostics = ReturnType<typeof createReceiptDiagnostics>

/** Lets a receipt be followed from the message that it confirms to the change on the screen. */
export function createReceiptDiagnostics({ chatDiag }: Pick<MessageDeps, 'chatDiag'>) {
  const run = Date.now().toString(36)
  const arrivals = createRecent()
  const commits = createRecent()
  let operations = 0
  let traces = 0

  const note = (name: string, ctx: Fields): void =>
    chatDiag('receive', 'info', `[BUG-354] ${name}`, { ctx })

  return {
    /** Each step of one operation, with the time since its start. */
    receiptTrace(stage: string, context: Fields) {
      const trace = `${run}-${++operations}`
      const start = performance.now()
      function mark(event: string, extra?: Fields): void {
        const elapsedMs = Math.round(performance.now() - start)
        note(`${stage}_${event}`, { ...context, ...extra, trace, elapsedMs })
      }
      mark('start')
      return mark
    },

    noteReceiptArrival(message: Arrived, source: 'store' | 'realtime'): void {
      const { sender, deviceId, seq, hlc, timestamp, messageType } = message
      const device = bytesToHex(deviceId)
      coreLog().trace('rx.arrive', {
        ...(device && { id: `${device}:${seq}` }),
        src: source,
        type: messageType,
        from: bytesToHex(sender).slice(0, 8),
        hl: hlc.l,
        hc: hlc.c,
        ts: timestamp,
      })
      if (messageType === MESSAGE && device) {
        const ref = messageRefHex({ senderDeviceId: deviceId, senderSeq: seq }).slice(-24)
        note('content_arrived', { source, device: shortId(device), seq, ref })
      }
      if (!isReceipt(messageType)) return

      arrivals.trim()
      const key = receiptKey(message)
      if (!key) note('receipt_untracked', { source, reason: 'incomplete_identity' })
      if (!key || arrivals.entries.has(key)) return
      const trace = ++traces
      arrivals.entries.set(key, { trace, at: performance.now() })
      arrivals.trim()
      note('receipt_arrived', {
        trace,
        source,
        peer: shortId(bytesToHex(sender)),
        receiptDevice: shortId(device),
        receiptSeq: seq,
        kind: messageType === READ ? 'read' : 'delivered',
      })
    },

    noteReceiptApplied(message: Arrived, marks: readonly ReceiptMark[] | null): void {
      arrivals.trim()
      const key = receiptKey(message) ?? ''
      const arrival = arrivals.entries.get(key)
      arrivals.entries.delete(key)
      note('receipt_processed', {
        trace: arrival?.trace ?? -1,
        peer: shortId(bytesToHex(message.sender)) || 'unknown',
        receiptDevice: shortId(bytesToHex(message.deviceId)) || 'unknown',
        receiptSeq: message.seq,
        arrivalToApplyMs: arrival ? Math.round(performance.now() - arrival.at) : -1,
        marks: marks ? marksText(marks) : 'missing',
      })
    },

    noteReceiptState(id: string, device: string | undefined, seq: number, status: string): void {
      commits.trim()
      const known = commits.entries.get(id) ?? { trace: ++traces, at: performance.now() }
      commits.entries.set(id, known)
      const { trace } = known
      note('state_updated', { trace, device: device ? shortId(device) : 'legacy', seq, status })
    },

    noteMessagePublish(
      event: string,
      peer: string,
      device: string,
      seq: number,
      messageType: number | undefined,
      startedAt: number,
    ): void {
      if (messageType && ![HELLO, MESSAGE, DELIVERED, READ].some((type) => type === messageType)) {
        return
      }
      note(event, {
        peer: shortId(peer),
        device: shortId(device),
        seq,
        kind: messageType ?? 'content',
        publishMs: Math.round(performance.now() - startedAt),
      })
    },

    resetReceiptDiagnostics(): void {
      arrivals.entries.clear()
      commits.entries.clear()
    },
  }
}

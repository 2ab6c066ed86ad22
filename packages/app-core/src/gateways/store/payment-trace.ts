/*
 * Turns the events of a payment's request into trace entries that share a `flowId`. `watchPayment`
 * keeps the attempt and its start between events, so `sent` has to come before the others, and
 * sends everything through `paymentTrace`. Errors and answers are reduced to chosen fields of
 * limited length; `answered` and `ended` leave no entry.
 */
import { asRecord, coreLog, type TraceFields } from '../../lib/index.ts'
import type { CallWatch } from './call-watch.ts'

/** Ties the traces of one payment together; its members are repeated in each of them. */
export interface PaymentDiagnostic {
  readonly flowId: string
  readonly [field: string]: string | number | boolean
}

export function paymentTrace(flowId: string, stage: string, fields: TraceFields): void {
  // The fixed members come last, so that a field of the same name cannot replace them.
  coreLog().trace('wallet.payment', { ...fields, flowId, stage, diagnosticVersion: 1 })
}

const textOf = (value: unknown, most: number): string | undefined =>
  typeof value === 'string' ? value.slice(0, most) : undefined

/**
 * Takes whatever was thrown: a value that is no Error is named `UnknownError`. The message is left
 * out of the result.
 */
export function paymentError(error: unknown) {
  const { code, status, traceId } = asRecord(error)
  return {
    errorName: textOf(error instanceof Error && error.name, 80) || 'UnknownError',
    code: textOf(code, 120),
    status: typeof status === 'number' ? status : undefined,
    serverTraceId: textOf(traceId, 160),
  }
}

/** Traces how a request went, and of its answer only what says whether it worked. */
export function watchPayment(
  diagnostic: PaymentDiagnostic,
  request: { baseUrl: string; path: string; timeoutMs: number },
): CallWatch {
  // Taken out of `target` so that only `store.request` carries it, while base and path stand in
  // each entry.
  const { timeoutMs, ...target } = request
  let attempt = 0
  let sentAt = 0

  const trace = (stage: string, fields: TraceFields) =>
    paymentTrace(diagnostic.flowId, stage, { ...diagnostic, ...target, attempt, ...fields })

  return (event) => {
    // Counts from the latest `sent`, so a second attempt does not include the first.
    const elapsedMs = Date.now() - sentAt
    if (event.step === 'sent') {
      attempt = event.attempt
      sentAt = Date.now()
      trace('store.request', { timeoutMs })
    } else if (event.step === 'failed' && event.status === undefined) {
      const { error, willRetry } = event
      trace('store.error', { phase: 'fetch', elapsedMs, ...paymentError(error), willRetry })
    } else if (event.step === 'failed') {
      const { error, status } = event
      // `status` follows the spread on purpose: the status of the answer that had begun wins over
      // the error's own.
      trace('store.error', { phase: 'read-response', ...paymentError(error), status })
    } else if (event.step === 'read') {
      const { status, reply } = event
      const { code, did, registeredAt, valid } = asRecord(reply)
      trace('store.response', {
        status,
        elapsedMs,
        ok: status >= 200 && status < 300,
        jsonParsed: reply !== undefined,
        code: textOf(code, 120),
        returnedDid: textOf(did, 160),
        registeredAt: textOf(registeredAt, 40),
        valid: typeof valid === 'boolean' ? valid : undefined,
      })
    }
  }
}

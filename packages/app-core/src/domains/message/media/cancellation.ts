import { ServiceError } from '../../../gateways/index.ts'

export const transferCancelled = (): ServiceError =>
  new ServiceError('ERR_CANCELLED', 'Media transfer cancelled')

/** Belongs before and after everything that takes time. */
export function assertTransferActive(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw transferCancelled()
}

/** Fails as soon as the transfer is cancelled. */
export async function waitTransferRetry(ms: number, signal: AbortSignal | undefined) {
  assertTransferActive(signal)
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const timer = setTimeout(resolve, ms)
  const cancel = () => reject(transferCancelled())
  signal?.addEventListener('abort', cancel, { once: true })
  try {
    await promise
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', cancel)
  }
}

/** Fires with the caller's signal, and by itself when a step has failed: the others end then. */
export function createStop(signal: AbortSignal | undefined) {
  const own = new AbortController()
  return {
    signal: signal ? AbortSignal.any([signal, own.signal]) : own.signal,
    now: () => own.abort(),
  }
}

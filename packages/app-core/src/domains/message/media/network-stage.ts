import { describeFailure, sleep } from '../../../lib/index.ts'
import { assertTransferActive, waitTransferRetry } from './cancellation.ts'
import { isRetryableTransferNetworkError } from './storage-errors.ts'

const ATTEMPTS = 3
const RETRY_WAIT_MS = 500

async function retryTransferNetwork<T>(
  stage: string,
  work: () => Promise<T>,
  signal: AbortSignal,
): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    assertTransferActive(signal)
    try {
      return await work()
    } catch (error) {
      console.warn('[transfer-network] 网络阶段失败:', {
        stage,
        attempt,
        ...describeFailure(error),
      })
      assertTransferActive(signal)
      if (attempt === ATTEMPTS || !isRetryableTransferNetworkError(error)) throw error
      await waitTransferRetry(RETRY_WAIT_MS * attempt, signal)
    }
  }
}

export type TransferNetworkStage<T> = ReturnType<typeof startTransferNetwork<T>>

/**
 * Begins to send or fetch something, again where that may help. The work says when its request is
 * on its way: then there is time to seal or open another piece.
 */
export function startTransferNetwork<T>(
  stage: string,
  work: (notifyStarted: () => void) => Promise<T>,
  signal: AbortSignal,
) {
  const { promise: started, resolve: notifyStarted } = Promise.withResolvers<void>()
  const value = retryTransferNetwork(stage, () => work(notifyStarted), signal).finally(
    notifyStarted,
  )
  value.catch(() => {}) // whoever takes the value may be busy until long after
  return { started, value }
}

/** Lets the request get out before something heavy begins. */
export async function yieldTransferNetwork({ started }: TransferNetworkStage<unknown>) {
  await started
  await sleep(0)
}

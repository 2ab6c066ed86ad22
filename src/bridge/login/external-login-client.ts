import { handleQuery } from '../clients/query.ts'
import type { Transport } from '../clients/transport.ts'
import type { BridgeResult } from '../contract/records.ts'
import type { ExternalLoginClient, ExternalLoginState } from './external-login.ts'

export function createExternalLoginClient(
  { invoke, listen }: Transport,
  channels: ExternalLoginClient['channels'],
): ExternalLoginClient {
  const call = async <T>(request: { readonly [name: string]: unknown }) =>
    (await invoke(request)) as BridgeResult<T>
  const { getSnapshot, subscribe } = handleQuery<ExternalLoginState>({
    getSnapshot: () => call({ operation: 'getSnapshot' }),
    listen,
  })

  return {
    channels,
    getSnapshot,
    subscribe,
    start: ({ channel }) => call({ operation: 'start', channel }),
    retry: (attemptId) => call({ operation: 'retry', attemptId }),
    reauthorize: (attemptId) => call({ operation: 'reauthorize', attemptId }),
    reopenBrowser: (attemptId) => call({ operation: 'reopenBrowser', attemptId }),
    submitPassword: ({ attemptId, password }) =>
      call({ operation: 'submitPassword', attemptId, password }),
    cancel: (attemptId) => call({ operation: 'cancel', attemptId }),
  }
}

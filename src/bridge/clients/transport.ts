import { type Channel, eventChannel, requestChannel } from '../contract/channels.ts'
import type { ErrorCode } from '../contract/errors.ts'
import type { BridgeResult } from '../contract/records.ts'

/** What the shell gives the bridge's world, as far as it reaches the main process. */
export type Host = Pick<typeof globalThis.host, 'invoke' | 'listen'>

/** The road of one feature to the main process. */
export interface Transport {
  /** Rejects when nobody there takes the request. */
  invoke(request: unknown): Promise<unknown>
  listen<E>(listener: (event: E) => void): () => void
}

export const openTransport = (host: Host, feature: Channel): Transport => ({
  invoke: (request) => host.invoke(requestChannel(feature), request),
  listen: <E>(listener: (event: E) => void) =>
    host.listen(eventChannel(feature), (event) => listener(event as E)),
})

export type Call = <T = undefined>(request: {
  readonly [name: string]: unknown
}) => Promise<BridgeResult<T>>

/** Calls that never reject: one that could not be carried is answered with the feature's code. */
export function createCall(
  { invoke }: Transport,
  code: ErrorCode,
  report?: (request: { readonly [name: string]: unknown }) => void,
): Call {
  return async <T>(request: { readonly [name: string]: unknown }) => {
    try {
      return (await invoke(request)) as BridgeResult<T>
    } catch {
      report?.(request)
      return { ok: false, error: { code } }
    }
  }
}

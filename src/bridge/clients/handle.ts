/*
 * Turns one feature's transport into flows that are opened, followed, commanded and closed.
 * Opening yields a handle string, which every later request carries and by which events are
 * sorted. Snapshots run through `handleQuery`, which drops outdated ones.
 */
import type { ErrorCode } from '../contract/errors.ts'
import type {
  BridgeResult,
  DesktopSession,
  HandleEvent,
  ProductQueryHandle,
} from '../contract/records.ts'
import { handleQuery } from './query.ts'
import { createCall, type Transport } from './transport.ts'

/** Asks an opened flow for something of the feature's own. */
export type Ask = <V = undefined>(
  op: string,
  fields?: { readonly [name: string]: unknown },
) => Promise<BridgeResult<V>>

export interface OpenHandle<T, Command> {
  /** The flow's name at the main process, for other features that build on it. */
  readonly id: string
  readonly handle: ProductQueryHandle<T, Command>
  readonly ask: Ask
}

/** Opens flows of one feature. Their calls never reject. */
export function createHandleClient(transport: Transport, code: ErrorCode) {
  const call = createCall(transport, code)

  return async <T, Command>(
    session: DesktopSession,
    opening: { readonly [name: string]: unknown },
  ): Promise<BridgeResult<OpenHandle<T, Command>>> => {
    // `opening` is spread after `op`, so it must not have a field of that name.
    const opened = await call<string>({ op: 'open', ...opening })
    if (!opened.ok) return opened
    const handle = opened.value
    let isClosed = false

    // The same holds for `fields`, which could replace both `op` and `handle`.
    const ask: Ask = (op, fields) => call({ op, handle, ...fields })
    const { close, ...query } = handleQuery<T>({
      session,
      getSnapshot: () => ask('getSnapshot'),
      listen: (deliver) =>
        transport.listen<HandleEvent<T>>((event) => {
          // The flows of a feature share its event channel, so each one picks out its own events.
          if (event.handle === handle) deliver(event.change)
        }),
    })

    return {
      ok: true,
      value: {
        id: handle,
        handle: {
          ...query,
          execute: (input) => ask('execute', { input }),
          close() {
            // A second close does nothing, so the main process is told once.
            if (isClosed) return
            isClosed = true
            // Listeners are released before the request goes out, without waiting for its answer.
            // That can be left unawaited because `ask` never rejects.
            close()
            void ask('close')
          },
        },
        ask,
      },
    }
  }
}

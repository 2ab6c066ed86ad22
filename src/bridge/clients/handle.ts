import type { ErrorCode } from '../contract/errors.ts'
import type {
  BridgeResult,
  CommandReceipt,
  DesktopSession,
  HandleEvent,
  Query,
} from '../contract/records.ts'
import { handleQuery } from './query.ts'
import { createCall, type Transport } from './transport.ts'

export interface OpenHandle<T, Command> {
  readonly handle: Query<T> & {
    execute(input: {
      readonly requestId: string
      readonly command: Command
    }): Promise<BridgeResult<CommandReceipt>>
    close(): void
  }
  /** An operation of the feature's own. */
  ask<V>(op: string, fields?: { readonly [name: string]: unknown }): Promise<BridgeResult<V>>
}

/** Opens flows of one feature. Their calls never reject. */
export function createHandleClient(transport: Transport, code: ErrorCode) {
  const call = createCall(transport, code)

  return async <T, Command>(
    session: DesktopSession,
    opening: { readonly [name: string]: unknown },
  ): Promise<BridgeResult<OpenHandle<T, Command>>> => {
    const opened = await call<string>({ op: 'open', ...opening })
    if (!opened.ok) return opened
    const handle = opened.value
    let isClosed = false

    const ask: OpenHandle<T, Command>['ask'] = (op, fields) => call({ op, handle, ...fields })
    const { close, ...query } = handleQuery<T>({
      session,
      getSnapshot: () => ask('getSnapshot'),
      listen: (deliver) =>
        transport.listen<HandleEvent<T>>((event) => {
          if (event.handle === handle) deliver(event.change)
        }),
    })

    return {
      ok: true,
      value: {
        handle: {
          ...query,
          execute: (input) => ask('execute', { input }),
          close() {
            if (isClosed) return
            isClosed = true
            close()
            void ask('close')
          },
        },
        ask,
      },
    }
  }
}

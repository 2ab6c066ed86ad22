import { DesktopBridgeError, type ErrorCode } from '../errors.ts'
import type {
  BridgeResult,
  CommandReceipt,
  DesktopSession,
  FlowSnapshot,
  HandleEvent,
  Query,
  SnapshotChange,
} from '../records.ts'
import { createSieve } from './sieve.ts'
import { createCall, type Transport } from './transport.ts'

export interface OpenHandle<T> extends Query<T> {
  execute(input: {
    readonly requestId: string
    readonly command: unknown
  }): Promise<BridgeResult<CommandReceipt>>
  /** An operation of the feature's own. */
  ask<V>(op: string, fields?: { readonly [name: string]: unknown }): Promise<BridgeResult<V>>
  close(): void
}

/** Follows one flow. Its first snapshot is fetched, because earlier events may have been missed. */
export function handleQuery<T>(
  session: DesktopSession,
  getSnapshot: () => Promise<BridgeResult<FlowSnapshot<T>>>,
  listen: (deliver: (change: SnapshotChange<T>) => void) => () => void,
  closeHandle: () => void,
) {
  const releases = new Set<() => void>()
  let isClosed = false

  async function subscribe(listener: (change: SnapshotChange<T>) => void): Promise<() => void> {
    if (isClosed) throw new DesktopBridgeError('ERR_STALE_SESSION')
    const sieve = createSieve<T>(session)
    const deliver = (change: SnapshotChange<T>) => {
      const passed = isClosed ? undefined : sieve.pass(change)
      if (passed) listener(passed)
    }
    const stop = listen(deliver)
    const release = () => {
      releases.delete(release)
      stop()
    }
    releases.add(release)
    try {
      const answer = await getSnapshot()
      if (answer.ok) deliver({ kind: 'snapshot', snapshot: answer.value })
      else if (!isClosed && !sieve.isOver) throw new DesktopBridgeError(answer.error.code)
    } catch (error) {
      release()
      throw error
    }
    return release
  }

  return {
    getSnapshot,
    subscribe,
    close(): void {
      if (isClosed) return
      isClosed = true
      for (const release of [...releases]) release()
      closeHandle()
    },
  }
}

/** Opens flows of one feature. Their calls never reject. */
export function createHandleClient(transport: Transport, code: ErrorCode) {
  const call = createCall(transport, code)

  return async <T>(
    session: DesktopSession,
    opening: { readonly [name: string]: unknown },
  ): Promise<BridgeResult<OpenHandle<T>>> => {
    const opened = await call<string>({ op: 'open', ...opening })
    if (!opened.ok) return opened
    const handle = opened.value
    const ask: OpenHandle<T>['ask'] = (op, fields) => call({ op, handle, ...fields })
    const query = handleQuery<T>(
      session,
      () => ask('getSnapshot'),
      (deliver) =>
        transport.listen<HandleEvent<T>>((event) => {
          if (event.handle === handle) deliver(event.change)
        }),
      () => void ask('close'),
    )
    return { ok: true, value: { ...query, ask, execute: (input) => ask('execute', { input }) } }
  }
}

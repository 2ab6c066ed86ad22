import { type ErrorCode, type FlowSnapshot, type Query, sameSession } from '../../bridge/index.ts'

interface QueryHandlers<T> {
  snapshot(snapshot: FlowSnapshot<T>): void
  /** The session is over: nothing more comes. */
  invalidated(): void
  error(error: { readonly code: ErrorCode }): void
}

/** Follows a query of the main process for as long as its first session lasts. */
export function observeProductQuery<T>(
  query: Pick<Query<T>, 'subscribe'>,
  handlers: QueryHandlers<T>,
) {
  let closed = false
  let latest: FlowSnapshot<T> | undefined
  let release: (() => void) | undefined

  function close(): void {
    closed = true
    release?.()
    release = undefined
  }

  const receive: Parameters<Query<T>['subscribe']>[0] = (change) => {
    if (closed) return
    if (change.kind === 'error') return handlers.error(change.error)
    if (
      change.kind === 'invalidated' ||
      (latest && !sameSession(latest.session, change.snapshot.session))
    ) {
      close()
      return handlers.invalidated()
    }
    if (latest && change.snapshot.revision <= latest.revision) return
    latest = change.snapshot
    handlers.snapshot(latest)
  }

  async function subscribe(): Promise<void> {
    try {
      release = await query.subscribe(receive)
      if (closed) close()
    } catch {
      if (closed) return
      close()
      const code = 'ERR_PRODUCT_SUBSCRIBE'
      console.warn('[product-query] subscribe_failed', { code })
      handlers.error({ code })
    }
  }

  /** `ready` settles once the subscription stands or has failed; it never fails itself. */
  return { ready: subscribe(), close }
}

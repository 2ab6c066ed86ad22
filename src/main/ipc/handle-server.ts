import { randomUUID } from 'node:crypto'
import type {
  BridgeResult,
  DesktopSession,
  ErrorCode,
  HandleEvent,
  Query,
  SnapshotChange,
} from '../../bridge/index.ts'
import type { DesktopOwner, OwnedCore } from '../account/owner/index.ts'
import { DesktopSessionError } from '../desktop/session-error.ts'
import { DONE, failure, publicCode } from './failures.ts'
import type { WindowServer } from './ports.ts'

/** What a handle stands for: a conversation, a form, a profile that the page has opened. */
export interface Flow extends Query<unknown> {
  close(): void
}

/** What a request comes to once it has passed its validator. */
export type HandleStep<F> =
  | { readonly session: DesktopSession; open(): Promise<F> }
  | { readonly handle: string; run(flow: F): Promise<BridgeResult<unknown>> }
  | { readonly close: string }

export interface HandleServerOptions<F> {
  readonly owner: Pick<DesktopOwner<OwnedCore>, 'assertSession' | 'onChange'>
  read(raw: unknown): HandleStep<F>
  isPublic(code: ErrorCode): boolean
  readonly otherCode: ErrorCode
}

interface Entry<F> {
  readonly session: DesktopSession
  readonly flow: F
  readonly tell: (change: SnapshotChange<unknown>) => void
}

const MOST_HANDLES = 32

/**
 * Keeps the flows that one window has open for a feature. None outlives its session, nor the
 * document that opened it; whatever ends meanwhile answers "ERR_STALE_SESSION".
 */
export function createHandleServer<F extends Flow>(options: HandleServerOptions<F>): WindowServer {
  const { owner, read, isPublic, otherCode } = options
  const entries = new Map<string, Entry<F>>()
  let opening = 0
  let epoch = 0

  function drop(handle: string): void {
    const entry = entries.get(handle)
    entries.delete(handle)
    entry?.flow.close()
  }

  function reset(): void {
    epoch++
    for (const handle of [...entries.keys()]) drop(handle)
  }

  async function open(
    { session, open }: Extract<HandleStep<F>, { session: DesktopSession }>,
    post: (event: HandleEvent<unknown>) => void,
    isLive: () => boolean,
  ): Promise<string> {
    owner.assertSession(session)
    if (session.account === null) throw new DesktopSessionError('ERR_UNAUTHENTICATED')
    if (entries.size + opening >= MOST_HANDLES) throw new DesktopSessionError('ERR_BUSY')
    opening++
    const flow = await open().finally(() => opening--)

    const handle = randomUUID()
    const tell: Entry<F>['tell'] = (change) => {
      if (isLive()) post({ handle, change })
    }
    entries.set(handle, { session, flow, tell })
    try {
      await flow.subscribe((change) => {
        if (!entries.has(handle)) return
        tell(change)
        if (change.kind === 'invalidated') drop(handle)
      })
      if (!isLive() || !entries.has(handle)) throw new DesktopSessionError('ERR_STALE_SESSION')
      return handle
    } catch (error) {
      drop(handle)
      throw error
    }
  }

  const stopListening = owner.onChange(() => {
    for (const { tell } of [...entries.values()]) tell({ kind: 'invalidated' })
    reset()
  })

  return {
    async handle(raw, post, current) {
      const ticket = epoch
      const isLive = () => ticket === epoch && current()
      try {
        const step = read(raw)
        if ('open' in step) return { ok: true, value: await open(step, post, isLive) }
        const handle = 'close' in step ? step.close : step.handle
        const entry = entries.get(handle)
        if (!entry) return failure('ERR_STALE_SESSION')
        owner.assertSession(entry.session)
        if ('close' in step) {
          drop(handle)
          return DONE
        }
        const answer = await step.run(entry.flow)
        return isLive() && entries.has(handle) ? answer : failure('ERR_STALE_SESSION')
      } catch (error) {
        return failure(isLive() ? publicCode(error, isPublic, otherCode) : 'ERR_STALE_SESSION')
      }
    },

    reset,

    dispose(): void {
      stopListening()
      reset()
    },
  }
}

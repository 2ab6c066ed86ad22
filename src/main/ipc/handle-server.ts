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
  | {
      readonly session: DesktopSession
      /** `assertOpen` throws once the session or the handle is over, also while it is being opened. */
      open(assertOpen: () => void): Promise<F>
    }
  | { readonly handle: string; run(flow: F): Promise<BridgeResult<unknown>> }
  | { readonly close: string }

export interface HandleServerOptions<F> {
  readonly owner: Pick<DesktopOwner<OwnedCore>, 'assertSession' | 'onChange'>
  read(raw: unknown): HandleStep<F>
  isPublic(code: ErrorCode): boolean
  readonly otherCode: ErrorCode
  /** The window has one flow at a time: opening the next ends it. */
  readonly isSingle?: boolean
  /** The area of its console lines. Without one, the page alone hears of expected failures. */
  readonly area?: string
}

export interface HandleServer<F> extends WindowServer {
  /** For what builds on a flow that the page has open. Fails for a handle of another session. */
  flowOf(handle: string, session: DesktopSession): F
}

interface Entry<F> {
  readonly session: DesktopSession
  /** Missing while it is being opened, and after its end. */
  flow?: F
  tell(change: SnapshotChange<unknown>): void
}

const MOST_HANDLES = 32

/**
 * Keeps the flows that one window has open for a feature. None outlives its session, nor the
 * document that opened it; whatever ends meanwhile answers "ERR_STALE_SESSION".
 */
export function createHandleServer<F extends Flow>(
  options: HandleServerOptions<F>,
): HandleServer<F> {
  const { owner, read, isPublic, otherCode, isSingle = false, area } = options
  const entries = new Map<string, Entry<F>>()
  let epoch = 0

  function warn(event: string, code: ErrorCode): void {
    if (area) console.warn(`[${area}] ${event}`, { code })
  }

  function drop(handle: string, entry: Entry<F>): void {
    const { flow } = entry
    entries.delete(handle)
    entry.flow = undefined
    flow?.close()
  }

  function reset(): void {
    epoch++
    for (const [handle, entry] of [...entries]) drop(handle, entry)
  }

  function invalidate(): void {
    for (const { tell } of [...entries.values()]) tell({ kind: 'invalidated' })
    reset()
  }

  async function open(
    { session, open }: Extract<HandleStep<F>, { session: DesktopSession }>,
    post: (event: HandleEvent<unknown>) => void,
    isLive: () => boolean,
  ): Promise<string> {
    if (entries.size >= MOST_HANDLES) throw new DesktopSessionError('ERR_BUSY')
    const handle = randomUUID()
    function assertOpen(): void {
      owner.assertSession(session)
      if (!isLive() || !entries.has(handle)) throw new DesktopSessionError('ERR_STALE_SESSION')
    }
    const entry: Entry<F> = {
      session,
      tell(change) {
        if (!entry.flow) return
        try {
          post({ handle, change })
        } catch {
          warn('notification_failed', 'ERR_IPC_CALLER')
        }
      },
    }
    entries.set(handle, entry)
    try {
      const flow = await open(assertOpen)
      entry.flow = flow
      assertOpen()
      await flow.subscribe((change) => {
        entry.tell(change)
        if (change.kind === 'invalidated') drop(handle, entry)
      })
      assertOpen()
      return handle
    } catch (error) {
      drop(handle, entry)
      throw error
    }
  }

  const stopListening = owner.onChange(invalidate)

  return {
    async handle(raw, post, current) {
      let ticket = epoch
      const isLive = () => ticket === epoch && current()
      try {
        const step = read(raw)
        if ('open' in step) {
          owner.assertSession(step.session)
          if (step.session.account === null) throw new DesktopSessionError('ERR_UNAUTHENTICATED')
          if (isSingle) {
            invalidate()
            ticket = epoch
          }
          return { ok: true, value: await open(step, post, isLive) }
        }
        const handle = 'close' in step ? step.close : step.handle
        const entry = entries.get(handle)
        if (!entry?.flow) return failure('ERR_STALE_SESSION')
        owner.assertSession(entry.session)
        if ('close' in step) {
          drop(handle, entry)
          return DONE
        }
        const answer = await step.run(entry.flow)
        return isLive() && entry.flow ? answer : failure('ERR_STALE_SESSION')
      } catch (error) {
        if (!isLive()) return failure('ERR_STALE_SESSION')
        const code = publicCode(error, isPublic, otherCode)
        warn('request_failed', code)
        return failure(code)
      }
    },

    flowOf(handle, session) {
      owner.assertSession(session)
      const flow = entries.get(handle)?.flow
      if (flow) return flow
      throw new DesktopSessionError('ERR_STALE_SESSION')
    },

    reset,

    dispose(): void {
      stopListening()
      reset()
    },
  }
}

/*
 * Answers one window's requests about one subject: reading and following it work alike for every
 * feature, and other operations go to the subject's `execute`. A request is parsed, served, and
 * answered only if its document is still there; what throws on the way becomes a code that is
 * reported and returned. The one shared state is `current`, which a new subscription replaces and
 * `reset` and `dispose` clear.
 */
import type { BridgeResult, ErrorCode } from '../../bridge/index.ts'
import { DesktopSessionError } from '../desktop/session-error.ts'
import { DONE, failure, publicCode } from './failures.ts'
import type { WindowServer } from './ports.ts'

interface Named {
  readonly operation: string
}
type Command<Request> = Exclude<Request, { operation: 'getSnapshot' | 'subscribe' | 'unsubscribe' }>
type Answer = BridgeResult<unknown> | Promise<BridgeResult<unknown>>
type Release = () => void

/** Something of which there is one, and which windows follow as it is. */
export interface Subject<Request> {
  getSnapshot(): Answer
  /** Begins with the current state. */
  subscribe(listener: (event: unknown) => void): Release | Promise<Release>
  execute(command: Command<Request>): Answer
}

export interface SubscriptionServerOptions<Request> {
  parse(raw: unknown): Request
  /** Without one, the feature is unavailable. */
  readonly subject?: Subject<Request>
  /** The codes that the page hears of, besides those of the channel itself. */
  readonly codes: readonly ErrorCode[]
  readonly otherCode: ErrorCode
  report(code: ErrorCode): void
}

/**
 * Public for every feature, because the server or its parser can raise them whatever the subject
 * is.
 */
const CHANNEL: readonly ErrorCode[] = [
  'ERR_IPC_CALLER',
  'ERR_IPC_ARGUMENT',
  'ERR_CAPABILITY_UNAVAILABLE',
]

/**
 * These must be the same three operations that `Command` excludes, as the compiler does not check
 * a type guard's body against its type.
 */
const isCommand = <Request extends Named>(request: Request): request is Command<Request> =>
  !['getSnapshot', 'subscribe', 'unsubscribe'].includes(request.operation)

/** One window's view of a subject: it has one subscription at most, which the latest document holds. */
export function createSubscriptionServer<Request extends Named>(
  options: SubscriptionServerOptions<Request>,
): WindowServer {
  const { parse, subject, codes, otherCode, report } = options
  // Stands for a subscription by its identity. It has no `release` while the subject has yet to
  // return one.
  let current: { release?: Release } | undefined

  function unsubscribe(): void {
    // Cleared before the release is called, so that events sent during the release are dropped and
    // a second call finds nothing to release.
    const { release } = current ?? {}
    current = undefined
    release?.()
  }

  async function subscribe(
    { subscribe }: Subject<Request>,
    post: (event: unknown) => void,
  ): Promise<void> {
    unsubscribe()
    // In place before the subject is asked, because the current state may arrive before the
    // release does and would be dropped without a matching entry.
    const entry: typeof current = {}
    current = entry
    const release = await subscribe((event) => {
      if (current === entry) post(event)
    })
    // Another subscription or a reset may have come during the wait. Nobody else holds this
    // release then, so it is called here, or the listener would stay with the subject.
    if (current === entry) entry.release = release
    else release()
  }

  async function serve(request: Request, post: (event: unknown) => void) {
    if (!subject) throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
    if (isCommand(request)) return subject.execute(request)
    if (request.operation === 'getSnapshot') return subject.getSnapshot()
    if (request.operation === 'subscribe') await subscribe(subject, post)
    else unsubscribe()
    return DONE
  }

  return {
    async handle(raw, post, isCurrent) {
      try {
        const answer = await serve(parse(raw), post)
        // Checked after the work: if the document was left meanwhile, the answer is withheld, but
        // a command has already run.
        if (!isCurrent()) throw new DesktopSessionError('ERR_IPC_CALLER')
        return answer
      } catch (error) {
        const isPublic = (code: ErrorCode) => CHANNEL.includes(code) || codes.includes(code)
        const code = publicCode(error, isPublic, otherCode)
        report(code)
        return failure(code)
      }
    },
    reset: unsubscribe,
    dispose: unsubscribe,
  }
}

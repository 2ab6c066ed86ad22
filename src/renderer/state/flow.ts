import {
  type BridgeResult,
  type DesktopSession,
  type ErrorCode,
  type ProductQueryHandle,
  sameSession,
} from '../../bridge/index.ts'
import { observeProductQuery } from './product-query.ts'
import { createStore } from './store.ts'

export interface FlowView<T> {
  /** What the main process told last. Nothing is there before the first time, and after the end. */
  readonly data?: T
  /** Why the flow has ended, unless its session was over. */
  readonly error?: ErrorCode
}

interface FlowOptions<Handle, T, Command, Receipt> {
  open(): Promise<BridgeResult<Handle & ProductQueryHandle<T, Command, Receipt>>>
  session: DesktopSession
  /** Of the commands that it gives one name, only one is under way at a time; others are dropped. */
  flight?(command: Command): string | undefined
  /** News, before the view has it. If this closes the flow, the view never does. */
  receive?(data: T, before: T | undefined): void
  refused?(code: ErrorCode, command: Command, requestId: string): void
  /** It could not be opened or has failed; without a code its session is over. */
  ended(code?: ErrorCode): void
  /** For a flow that outlives its errors: its next state brings the view back. */
  troubled?(code: ErrorCode): void
}

/** Whether a code says no more than that somebody else is signed in by now. */
export const isSessionOver = (code: ErrorCode): boolean =>
  code === 'ERR_STALE_SESSION' || code === 'ERR_UNAUTHENTICATED'

/**
 * A flow of the main process, opened at once and followed until it ends or is closed. Whatever
 * answers after that is dropped.
 */
export function openFlow<Handle, T, Command, Receipt>({
  open,
  session,
  flight,
  receive,
  refused,
  ended,
  troubled,
}: FlowOptions<Handle, T, Command, Receipt>) {
  type Open = Handle & ProductQueryHandle<T, Command, Receipt>
  const view = createStore<FlowView<T>>({})
  let isClosed = false
  let opening: Promise<void> | undefined
  let active: Open | undefined
  let leave = () => {}
  let underWay = new Set<string>()
  let lastTurn: Promise<unknown> = Promise.resolve()
  let unanswered = 0
  /** Once nobody shows it any more: whether it has done what it was asked for. */
  let isDone: ((data: T) => boolean) | undefined

  function release(): void {
    leave()
    active?.close()
    active = undefined
  }

  function end(error?: ErrorCode): void {
    release()
    view.update({ data: undefined, error })
    if (!isDone) ended(error)
  }

  function close(): void {
    isClosed = true
    release()
  }

  function closeIfDone(): void {
    if (!isDone || unanswered > 0) return
    const { data } = view.get()
    if (data === undefined || isDone(data)) close()
  }

  /** It stays until this is answered. */
  async function answered<V>(answer: Promise<V>): Promise<V> {
    unanswered++
    try {
      return await answer
    } finally {
      unanswered--
      closeIfDone()
    }
  }

  function take(opened: BridgeResult<Open>): void {
    if (isClosed) {
      if (opened.ok) opened.value.close()
      return
    }
    if (!opened.ok) {
      end(opened.error.code)
      return
    }
    const handle = opened.value
    active = handle
    underWay = new Set()
    leave = observeProductQuery<T>(handle, {
      snapshot(news) {
        if (!sameSession(news.session, session)) return end()
        receive?.(news.data, view.get().data)
        if (handle !== active) return
        view.update({ data: news.data })
        closeIfDone()
      },
      invalidated: () => end(),
      error({ code }) {
        // Without a subscription there is no next state.
        if (!troubled || code === 'ERR_PRODUCT_SUBSCRIBE') return end(code)
        view.update({ data: undefined })
        troubled(code)
      },
    }).close
    if (handle !== active) leave() // its first state was its last
  }

  /** Opens it anew after it has ended. Settles once it is open, or has failed again. */
  function reopen(): Promise<void> {
    if (isClosed || active) return Promise.resolve()
    if (!opening) {
      view.update({ error: undefined })
      opening = open().then((opened) => {
        opening = undefined // so that whoever hears of a failure can try again
        take(opened)
      })
    }
    return opening
  }

  /** An operation of the handle. Gives nothing if none is open, or no longer the same one. */
  async function ask<V>(
    operation: (handle: Open) => Promise<BridgeResult<V>>,
  ): Promise<BridgeResult<V> | undefined> {
    const handle = active
    const answer = handle && (await operation(handle))
    return handle === active ? answer : undefined
  }

  void reopen()

  return {
    view,
    reopen,
    ask,
    isOpen: () => active !== undefined,

    /** Ends it as if it had failed by itself, for a refusal after which it is of no more use. */
    end(error?: ErrorCode): void {
      if (active) end(error)
    },

    /**
     * Gives the receipt of a command that was accepted. What becomes of it is in a later state,
     * which may come before the receipt.
     */
    async send(
      command: Command,
      requestId: string = crypto.randomUUID(),
    ): Promise<Receipt | undefined> {
      const others = underWay
      const name = flight?.(command)
      if (name !== undefined) {
        if (others.has(name)) return undefined
        others.add(name)
      }
      const answer = await answered(ask((handle) => handle.execute({ requestId, command })))
      if (name !== undefined) others.delete(name)
      if (answer?.ok) return answer.value
      if (answer) refused?.(answer.error.code, command, requestId)
      return undefined
    },

    /** Runs after the tasks before it, unless the flow that they were meant for has ended. */
    inTurn<V>(task: () => Promise<V>): Promise<V | undefined> {
      const handle = active
      const turn = lastTurn.then(() => (handle && handle === active ? task() : undefined))
      lastTurn = turn.catch(() => {})
      return answered(turn)
    },

    close,

    /**
     * For whoever stops showing it, and wants to know how it ends what it was asked for: it closes
     * when this is done.
     */
    closeWhen(done: (data: T) => boolean): void {
      isDone = done
      closeIfDone()
    },
  }
}

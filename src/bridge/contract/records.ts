import type { ErrorCode } from './errors.ts'

/** Who is signed in, and since which account transition. Compared by its fields. */
export interface DesktopSession {
  readonly account: string | null
  readonly generation: number
}

export const sameSession = (a: DesktopSession, b: DesktopSession): boolean =>
  a.account === b.account && a.generation === b.generation

export interface Failure {
  readonly ok: false
  readonly error: { readonly code: ErrorCode }
}

/** What every request is answered with. */
export type BridgeResult<T = undefined> = { readonly ok: true; readonly value: T } | Failure

export type Capability =
  | { readonly available: true }
  | { readonly available: false; readonly code: 'ERR_CAPABILITY_UNAVAILABLE' }

export interface Loading {
  readonly status: 'loading'
}

export interface Loaded<T> {
  readonly status: 'ready'
  readonly value: T
}

/** While it loads anew and when that fails, the value from before may still be shown. */
export type LoadState<T> =
  | (Loading & { readonly previous?: T })
  | Loaded<T>
  | {
      readonly status: 'failed'
      readonly error: { readonly code: ErrorCode }
      readonly previous?: T
    }

/** One state of a flow. Its revision is higher than that of every earlier one. */
export interface FlowSnapshot<T> {
  readonly session: DesktopSession
  readonly revision: number
  readonly data: T
}

/** After "invalidated" nothing more comes: the session is over. An error leaves the flow open. */
export type SnapshotChange<T> =
  | { readonly kind: 'snapshot'; readonly snapshot: FlowSnapshot<T> }
  | { readonly kind: 'error'; readonly error: { readonly code: ErrorCode } }
  | { readonly kind: 'invalidated' }

/** An event of a channel whose flows are opened one by one. */
export interface HandleEvent<T> {
  readonly handle: string
  readonly change: SnapshotChange<T>
}

/** Answers "accepted" once the flow has taken the command; later snapshots tell what became of it. */
export interface CommandReceipt {
  readonly outcome: 'accepted'
  readonly requestId: string
}

/** A flow as the page follows it. `subscribe` delivers the current snapshot first. */
export interface Query<T> {
  getSnapshot(): Promise<BridgeResult<FlowSnapshot<T>>>
  /** Rejects with the code when it can't be set up. The function given back ends it. */
  subscribe(listener: (change: SnapshotChange<T>) => void): Promise<() => void>
}

/** What opening a flow gives the page. Its calls never reject. */
export interface ProductQueryHandle<T, Command, Receipt = CommandReceipt> extends Query<T> {
  /** Sent again with the same request id, a command does not run again. */
  execute(input: {
    readonly requestId: string
    readonly command: Command
  }): Promise<BridgeResult<Receipt>>
  close(): void
}

export interface Page<T> {
  readonly items: readonly T[]
  /** For the page after this one; null on the last. */
  readonly nextCursor: string | null
}

import type { BridgeResult, SelfCheckSnapshot } from '../../bridge/index.ts'
import type { OwnedCore } from '../owner/index.ts'

/** What the page's first contact reads of a running account core. */
export interface ApplicationCore extends OwnedCore {
  currentDid(): string | null
  readonly messages: {
    /** In the order of the timeline. */
    snapshot(): readonly CoreConversation[]
    getConversation(id: string): CoreConversation | undefined
    isLoaded(): boolean
    isSyncing(): boolean
    syncOffline(): Promise<unknown>
    subscribe(listener: () => void): () => void
    subscribeSync(listener: () => void): () => void
  }
}

export interface CoreConversation {
  readonly id: string
  readonly kind?: 'direct' | 'group' | 'privacy'
  readonly name: string
  readonly did: string
  readonly unread: number
  readonly muted?: boolean
}

export interface SelfCheck {
  snapshot(): SelfCheckSnapshot
  execute(operation: 'write' | 'verify' | 'clear'): Promise<SelfCheckSnapshot>
}

/** Answers what one window asks of one feature. */
export interface WindowServer {
  /**
   * `post` sends an event to the document that asked, as long as it is there; `current` tells
   * whether it is.
   */
  handle(
    raw: unknown,
    post: (event: unknown) => void,
    current: () => boolean,
  ): Promise<BridgeResult<unknown>>
  /** Another document may come: forgets what this one had open, and tells nobody. */
  reset(): void
  dispose(): void | Promise<void>
}

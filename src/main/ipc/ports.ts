import type { BridgeResult } from '../../bridge/index.ts'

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

import type { ThreadBodies } from './message-body.ts'
import type { CreateThreadFeature, Surroundings } from './thread-feature.ts'

/** What a thread is made of. */
export interface ThreadParts {
  readonly features: readonly CreateThreadFeature[]
  readonly bodies: ThreadBodies
}

/** What whoever opens a conversation gives to its thread. */
export interface ChatThreadOptions extends Surroundings {
  readonly parts: ThreadParts
}

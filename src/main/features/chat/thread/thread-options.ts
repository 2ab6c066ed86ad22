import type { CreateMessageBody } from './message-body.ts'
import type { CreateThreadFeature, Surroundings } from './thread-feature.ts'

/** What a thread is made of. */
export interface ThreadParts {
  readonly features: readonly CreateThreadFeature[]
  /** In the order in which they are tried. A message that none of them takes is "unsupported". */
  readonly bodies: readonly CreateMessageBody[]
}

/** What whoever opens a conversation gives to its thread. */
export interface ChatThreadOptions extends Surroundings {
  readonly parts: ThreadParts
}

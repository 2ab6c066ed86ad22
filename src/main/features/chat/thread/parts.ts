import { createComposer } from './composer.ts'
import { createCopying } from './copying.ts'
import { type CreateMessageBody, textBody, undecryptableBody } from './message-body.ts'
import { createHistory } from './paging.ts'
import { createReactions } from './reactions.ts'
import { createResending } from './resending.ts'
import { createSelection } from './selection.ts'
import type { CreateThreadFeature } from './thread-feature.ts'

/** What can be done in every conversation: a line for each. */
export const THREAD_FEATURES: readonly CreateThreadFeature[] = [
  createComposer,
  createHistory,
  createSelection,
  createReactions,
  createResending,
  createCopying,
]

/** What a message can be, in the order in which it is tried. Anything else is "unsupported". */
export const MESSAGE_BODIES: readonly CreateMessageBody[] = [undecryptableBody, textBody]

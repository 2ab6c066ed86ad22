import { callBody } from '../features/calls/index.ts'
import { contactBody, inviteBody } from '../features/cards/index.ts'
import {
  createComposer,
  createCopying,
  createHistory,
  createReactions,
  createResending,
  createSelection,
  type ThreadParts,
  textBody,
  undecryptableBody,
} from '../features/chat/index.ts'
import { createForwarding } from '../features/forward/index.ts'

/** What can be done in an open chat, and what a message can be there, a line for each. */
export const THREAD_PARTS: ThreadParts = {
  features: [
    createComposer,
    createHistory,
    createSelection,
    createReactions,
    createResending,
    createCopying,
    createForwarding,
  ],
  bodies: [undecryptableBody, callBody, contactBody, inviteBody, textBody],
}

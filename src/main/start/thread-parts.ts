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
import {
  type ChatFiles,
  createChatAttachments,
  createChatMediaActions,
  createMediaBody,
} from '../features/media/index.ts'

/** What can be done in an open chat, and what a message can be there, a line for each. */
export const createThreadParts = (files: ChatFiles): ThreadParts => ({
  features: [
    createComposer,
    createHistory,
    createSelection,
    createReactions,
    createResending,
    createCopying,
    createForwarding,
    createChatAttachments(files),
    createChatMediaActions(files),
  ],
  bodies: {
    undecryptable: undecryptableBody,
    call: callBody,
    contact: contactBody,
    invite: inviteBody,
    media: createMediaBody(files),
    words: textBody,
  },
})

/*
 * Copies a message's one-line summary, after getMessage has checked that copying is allowed.
 */
import { messageContent } from './message-content.ts'
import type { CreateThreadFeature } from './thread-feature.ts'

export const createCopying: CreateThreadFeature = ({ getMessage, copyText }) => ({
  commands: {
    copy: ({ messageId }) => copyText(messageContent(getMessage(messageId, 'copy')).summary),
  },
})

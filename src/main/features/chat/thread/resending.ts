/*
 * Sends a failed message of the user's own once more, under its row's id; one from somebody else,
 * or in another status, gives `ERR_FORBIDDEN`.
 */
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { CreateThreadFeature } from './thread-feature.ts'

export const createResending: CreateThreadFeature = ({ core, scope, getMessage, maySend }) => ({
  commands: {
    'retry-message'({ messageId }) {
      maySend()
      const { id, fromMe, status } = getMessage(messageId)
      if (!fromMe || status !== 'failed') throw new DesktopSessionError('ERR_FORBIDDEN')
      return core.messages.resend(scope.conversationId, id)
    },
  },
})

import type { ContactsClients } from '../../../bridge/contacts/index.ts'
import type { DesktopSession, ErrorCode } from '../../../bridge/index.ts'
import { openFlow } from '../../state/index.ts'

interface StrangerBannerOptions {
  api: ContactsClients['banner']
  session: DesktopSession
  conversationId: string
  onError(code: ErrorCode): void
}

/** Whether a chat offers its peer as a contact. The main process decides, also after a dismissal. */
export function createStrangerBanner({
  api,
  session,
  conversationId,
  onError,
}: StrangerBannerOptions) {
  let hasFailed = false
  let wasInForeground = true

  const flow = openFlow({
    open: () => api({ session, conversationId }),
    session,
    flight: () => 'dismiss',
    refused: onError,
    troubled: onError,
    ended(code) {
      if (!code) return
      hasFailed = true
      onError(code)
    },
  })

  return {
    view: flow.view,
    dismiss: () => void flow.send({ action: 'dismiss' }),

    /** What has failed is tried again whenever the user comes back to the window. */
    setForeground(isInForeground: boolean): void {
      const isBack = isInForeground && !wasInForeground
      wasInForeground = isInForeground
      if (!isBack || !hasFailed) return
      hasFailed = false
      void flow.reopen()
    },

    close: flow.close,
  }
}

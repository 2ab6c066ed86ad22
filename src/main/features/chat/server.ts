/*
 * Joins the chat parts into the feature that each window gets. The opener is made once and shared
 * by the windows, and it loads the account data of the asked session before a thread is made from
 * it. The message service is made anew for each window, since it follows that window's focus.
 */
import type { AppCore } from '@quorl/app-core/api'
import type { ChatScope } from '../../../bridge/chat/index.ts'
import type { FindData } from '../../account/data/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { DesktopWindow, WindowFeature } from '../../ipc/index.ts'
import { createAccountAccess } from './account-access.ts'
import { createChatServer } from './chat-server.ts'
import { createMessages } from './messages.ts'
import { createMessagesServer } from './messages-server.ts'
import { createChatThread } from './thread/chat-thread.ts'
import type { ChatThreadOptions, ThreadParts } from './thread/thread-options.ts'

export interface ChatPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly findData: FindData
  readonly parts: ThreadParts
  copyText(text: string): Promise<void>
}

/** How a window opens conversations, whatever their kind: `open` makes the thread. */
export function createChatOpener({ owner, findData, parts, copyText }: ChatPorts) {
  const access = createAccountAccess(owner, findData)

  return <T>(
    window: DesktopWindow,
    scope: ChatScope,
    open: (options: ChatThreadOptions) => T,
  ): Promise<T> =>
    access.withLoadedLocal(scope.session, (core, data) => {
      // Stops before the thread is made, as it would otherwise start from messages that are not
      // there yet.
      if (!core.messages.isLoaded()) throw new DesktopSessionError('ERR_MESSAGES_LOAD')
      // Bound to the session of the scope, so a thread can check later, after waiting, that its
      // account is still the current one.
      const assertCurrent = () => owner.assertSession(scope.session)
      return open({ core, data, scope, window, parts, copyText, assertCurrent })
    })
}

export function createChatFeature(ports: ChatPorts): WindowFeature {
  const { owner, findData } = ports
  const openChat = createChatOpener(ports)

  return (window) => ({
    chat: createChatServer(owner, (scope) => openChat(window, scope, createChatThread)),
    messages: createMessagesServer(owner, createMessages(owner, findData, window.controller)),
  })
}

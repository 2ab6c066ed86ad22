import type { ChatScope } from '../../../../bridge/chat/index.ts'
import type { DesktopWindow, WindowFeature } from '../../../ipc/index.ts'
import { type ChatPorts, createChatOpener } from '../../chat/index.ts'
import type { ChatFiles } from '../../media/index.ts'
import { createGroupChatThread } from './group-thread.ts'
import { createGroupChatServer, createGroupMediaServer, type GroupChatServer } from './servers.ts'

export interface GroupChatPorts extends ChatPorts {
  readonly files: ChatFiles
}

/** The chats of groups. A group is opened as any conversation is, with what it has besides. */
export function createGroupChats(ports: GroupChatPorts) {
  const { owner, files } = ports
  const openChat = createChatOpener(ports)
  const servers = new WeakMap<DesktopWindow, GroupChatServer>()

  const feature: WindowFeature = (window) => {
    const chats = createGroupChatServer(owner, (scope, language) =>
      openChat(window, scope, (options) => createGroupChatThread(options, language)),
    )
    servers.set(window, chats)
    return { 'group-chat': chats, 'group-media': createGroupMediaServer(owner, chats, files) }
  }

  return {
    feature,

    /**
     * Who is meant by the `senderKey` of a message that the window shows: "self", or in a privacy group
     * the member's signing key.
     */
    resolveSender: (window: DesktopWindow, scope: ChatScope, senderKey: string) =>
      servers.get(window)?.resolveSender(scope, senderKey),

    /** The own id of a message that the window shows, in a chat of any kind. */
    resolveMessage: (window: DesktopWindow, scope: ChatScope, messageId: string): string =>
      servers.get(window)?.resolveMessage(scope, messageId) ?? messageId,
  }
}

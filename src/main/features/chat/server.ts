import type { AppCore } from '@quorl/app-core/api'
import type { FindData } from '../../account/data/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import type { WindowFeature } from '../../ipc/index.ts'
import { createChatServer } from './chat-server.ts'
import { createMessages } from './messages.ts'
import { createMessagesServer } from './messages-server.ts'

export interface ChatPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly findData: FindData
  copyText(text: string): Promise<void>
}

export const createChatFeature =
  ({ owner, findData, copyText }: ChatPorts): WindowFeature =>
  ({ controller }) => {
    const messages = createMessages(owner, findData, controller)
    return {
      chat: createChatServer(owner, (scope) => messages.openChat(scope, copyText)),
      messages: createMessagesServer(owner, messages),
    }
  }

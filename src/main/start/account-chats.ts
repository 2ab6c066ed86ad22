import type { AppCore } from '@quorl/app-core/api'
import type { KeyStore } from '@quorl/persistence/database'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import {
  type ConversationData,
  createConversationData,
  type SystemEvents,
} from '../conversation-data/index.ts'
import { createConversations, listedConversationPref } from '../conversations/index.ts'
import { createChatServer, type DesktopWindow, type WindowServers } from '../ipc/index.ts'
import type { AttachConversations, LoginServices } from '../login/index.ts'
import { createMessages, createMessagesServer } from '../messages/index.ts'
import { createMessagePipeline } from '../messaging/index.ts'
import type { DesktopOwner } from '../owner/index.ts'
import { bindUnreadBadge } from '../platform/index.ts'

export interface AccountChatsOptions {
  /** Where the accounts' databases lie. */
  readonly directory: string
  readonly secureStorage: KeyStore
  readonly systemLifecycle: SystemEvents
  /** Answers whether the desktop shows it. */
  setBadge(count: number): boolean
  copyText(text: string): Promise<void>
}

export type AccountChats = ReturnType<typeof createAccountChats>

/** The chats of whichever account is signed in, and the ways of the windows into them. */
export function createAccountChats(options: AccountChatsOptions) {
  const { directory, secureStorage, systemLifecycle, setBadge, copyText } = options
  const datas = new WeakMap<AppCore, ConversationData>()
  const findData = (core: AppCore) => datas.get(core)

  return {
    async attach(
      services: LoginServices,
      ...[core, did, deviceId, transport]: Parameters<AttachConversations>
    ): Promise<() => Promise<void>> {
      const driver = createDesktopSqlDriver({ directory })
      const data = createConversationData(core, {
        driver,
        secureStorage,
        did,
        deviceId,
        systemLifecycle,
      })
      const pipeline = createMessagePipeline({ core, data, services, transport, systemLifecycle })
      datas.set(core, data)
      const releaseBadge = bindUnreadBadge({
        platform: process.platform,
        messages: core.messages,
        prefs: data.prefs,
        counts(conversation) {
          const pref = listedConversationPref(conversation, core.messages.ownerDid(), data)
          return pref !== undefined && !data.prefs.isPrefMuted(pref)
        },
        setBadgeCount: setBadge,
      })

      return async () => {
        releaseBadge()
        datas.delete(core)
        await pipeline.close()
        await data.close()
      }
    },

    conversations: (owner: DesktopOwner<AppCore>) => createConversations(owner, findData),

    openServers(owner: DesktopOwner<AppCore>, { controller }: DesktopWindow): WindowServers {
      const messages = createMessages(owner, findData, controller)
      return {
        chat: createChatServer(owner, (scope) => messages.openChat(scope, copyText)),
        messages: createMessagesServer(owner, messages),
      }
    },
  }
}

/*
 * Connects signing in with the chats of the account that signs in. The login calls
 * `attachConversations` with a core, which opens that account's data, starts its message pipeline
 * and binds the unread badge. The data is then filed under the core in `datas`, where the
 * conversations and the servers of the windows look it up through `findData`. The function handed
 * back to the login undoes all this in a fixed order.
 */
import type { AppCore } from '@quorl/app-core/api'
import type { IdentityContext } from '@quorl/app-core/domains/identity/accounts'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import {
  type ConversationData,
  createConversationData,
  type SystemEvents,
} from '../conversation-data/index.ts'
import { createConversations, listedConversationPref } from '../conversations/index.ts'
import { createChatServer, type DesktopWindow, type WindowServers } from '../ipc/index.ts'
import {
  type AttachConversations,
  createLoginServices,
  type LoginServices,
} from '../login/index.ts'
import { createMessages, createMessagesServer } from '../messages/index.ts'
import { createMessagePipeline } from '../messaging/index.ts'
import type { DesktopOwner } from '../owner/index.ts'
import { bindUnreadBadge } from '../platform/index.ts'
import type { DesktopServices } from '../services/index.ts'
import type { DesktopStorage } from '../storage/index.ts'

export interface AccountChatsOptions {
  readonly config: DesktopServices
  readonly storage: DesktopStorage
  /** Where the accounts' databases lie. */
  readonly databases: string
  readonly systemLifecycle: SystemEvents
  /** Messages begin to pass once this has settled. Without it, they do at once. */
  readonly firstScreen?: Promise<void>
  /** Of a program that shares its process with another one, as tests do. */
  readonly context?: IdentityContext
  /** Answers whether the desktop shows it. */
  setBadge(count: number): boolean
  copyText(text: string): Promise<void>
}

/** Signing in, the chats of whichever account has, and the ways of the windows into them. */
export function createAccountChats(options: AccountChatsOptions) {
  const { storage, databases, systemLifecycle, firstScreen, setBadge, copyText } = options
  const { secureStorage } = storage
  // Keyed weakly, so an entry here does not by itself keep a core and its data in memory.
  const datas = new WeakMap<AppCore, ConversationData>()
  const findData = (core: AppCore) => datas.get(core)
  // `attachConversations` can be passed before its text because function declarations are hoisted.
  // It reads `login` itself, but only when called, so it must not be called while the login
  // services are still being created.
  const login: LoginServices = createLoginServices({ ...options, attachConversations })

  function showUnread({ messages }: AppCore, data: ConversationData): () => void {
    return bindUnreadBadge({
      platform: process.platform,
      messages,
      prefs: data.prefs,
      counts(conversation) {
        // No preference means that the conversation is not listed, and such a one adds nothing to
        // the badge, just like a muted one.
        const pref = listedConversationPref(conversation, messages.ownerDid(), data)
        return pref !== undefined && !data.prefs.isPrefMuted(pref)
      },
      setBadgeCount: setBadge,
    })
  }

  async function attachConversations(
    ...[core, did, deviceId, transport]: Parameters<AttachConversations>
  ): Promise<() => Promise<void>> {
    const driver = createDesktopSqlDriver({ directory: databases })
    const account = { driver, secureStorage, did, deviceId, systemLifecycle }
    const data = createConversationData(core, account)
    const services = login
    const pipeline = createMessagePipeline({
      core,
      data,
      services,
      transport,
      systemLifecycle,
      firstScreen,
    })
    const releaseBadge = showUnread(core, data)
    // Filed last, so `findData` gives undefined until the pipeline and the badge are in place.
    // Callers have to expect that.
    datas.set(core, data)

    return async () => {
      // Taken out of the lookup first, so that nobody finds data that is about to close. The
      // pipeline works on the data, so it has to be closed before the data is.
      datas.delete(core)
      releaseBadge()
      await pipeline.close()
      await data.close()
    }
  }

  return {
    login,
    findData,
    conversations: (owner: DesktopOwner<AppCore>) => createConversations(owner, findData),

    openServers(owner: DesktopOwner<AppCore>, { controller }: DesktopWindow): WindowServers {
      // Both servers share this one object, so chats opened through the first and requests to the
      // second meet the same messages.
      const messages = createMessages(owner, findData, controller)
      return {
        chat: createChatServer(owner, (scope) => messages.openChat(scope, copyText)),
        messages: createMessagesServer(owner, messages),
      }
    },
  }
}

import type { ConversationTimeline } from '../domains/conversation/index.ts'
import type { RelayService } from '../domains/message/chat/runtime/index.ts'
import type {
  IncomingMessages,
  MediaOutgoing,
  MessageMutations,
  MessageReads,
  MessageResends,
  OutgoingMessages,
  ReceiptApplication,
} from '../domains/message/index.ts'
import {
  type Conversation,
  conversationOf,
  type MessageState,
  type MessageStorage,
} from '../domains/message/timeline/index.ts'

/** The operations of the timeline, by the names under which the application binds them. */
const COMMANDS = [
  'reconnect',
  'syncOffline',
  'pullPeerNow',
  'pullGroupNow',
  'pullForPush',
  'refreshRealtime',
  'refreshRealtimeIfLost',
  'onMessageAccountChanged',
  'stopMessaging',
  'ingestPushedCall',
  'settleReceipts',
  'sendMessage',
  'sendGroupMessage',
  'sendMessageAutoTranslate',
  'sendMediaMessage',
  'sendAlbumMessage',
  'resend',
  'retryUndecryptable',
  'deleteMessageLocal',
  'deleteMessagesLocal',
  'setActiveConversation',
  'onAppForeground',
  'markRead',
  'markUnread',
  'allowsIncomingMsg',
  'editMessage',
  'applyIncomingEdit',
  'applyIncomingReaction',
  'applyIncomingGroupReaction',
  'applyIncomingEditByPeer',
  'applyIncomingGroupEdit',
  'sendReaction',
  'resolveFileUri',
  'shareFile',
  'resolveImageUri',
  'invalidateImage',
  'readableVideoUri',
  'cachedVideoUri',
  'invalidateVideoCache',
  'resolveVideoUri',
  'resolveAlbumVideoCover',
  'pruneAlbumCovers',
  'resolveVideoCover',
  'appendIncomingMessage',
  'appendSyncedSent',
  'appendUndecryptable',
  'appendIncomingGroupMessage',
  'markSentDelivered',
  'markSentRead',
  'markGroupSentRead',
  'loadChatForDid',
  'prepareChatStorageForHeadless',
  'loadOlderMessages',
  'isPersistReady',
  'addConversation',
  'updateRemark',
  'removeConversation',
  'removeGroupConversationIfEmpty',
  'addGroupConversation',
  'setConversationMuted',
  'migrateLegacyPrefs',
  'conversationIdForGroup',
  'conversationSessionId',
  'appendCallRecord',
  'appendSystemMessage',
  'appendMeetingRecord',
  'appendLocalGroupSystemMessage',
  'resumeOutbox',
  'stopOutbox',
  'flushOutboxForGroup',
] as const

type Name = (typeof COMMANDS)[number]

type Provided = ConversationTimeline &
  IncomingMessages &
  MessageMutations &
  MessageReads &
  MessageResends &
  MessageStorage &
  OutgoingMessages &
  ReceiptApplication &
  Pick<MediaOutgoing, 'sendAlbumMessage' | 'sendMediaMessage'> &
  Pick<RelayService, 'pullPeerNow' | 'settleReceipts' | 'syncOffline'> & {
    reconnect(): Promise<void>
    resumeOutbox(): Promise<void>
    stopOutbox(): void
  }

/** Those without a type here are known to whoever binds them. */
export type MessageCommands = Readonly<
  Pick<Provided, Name & keyof Provided> &
    Record<Exclude<Name, keyof Provided>, (...args: unknown[]) => unknown>
>

/** Each call finds the function that is bound by then; without one it fails. */
const commandsOf = (state: MessageState): MessageCommands =>
  Object.fromEntries(
    COMMANDS.map((name) => [name, (...args: unknown[]) => state.requireCommand(name)(...args)]),
  ) as unknown as MessageCommands

export type MessageApi = ReturnType<typeof createMessageApi>

/** The timeline as the application around the core sees it. */
export const createMessageApi = (state: MessageState) => ({
  ...commandsOf(state),
  snapshot: () => state.snapshot(),
  subscribe: (listener: () => void) => state.subscribe(listener),
  isLoaded: () => state.isLoaded(),
  isSyncing: () => state.isSyncing(),
  hasSynced: () => state.hasSynced(),
  subscribeSync: (listener: () => void) => state.subscribeSync(listener),
  getConversation: (id: string): Conversation | undefined => conversationOf(state, id),
  ownerDid: () => state.ownerDid,
  activeConversationId: () => state.activeConversationId,
  /** In the order of the list; empty for groups. */
  conversationDids: () => state.conversations.map(({ did }) => did),
  beginMergeBatch: () => state.beginMergeBatch(),
  endMergeBatch: () => state.endMergeBatch(),
  clearTimeline: () => state.clear(),
  setSyncing: (value: boolean) => state.setSyncing(value),
  markSyncedOnce: () => state.markSyncedOnce(),
  resetSyncStatus: () => state.resetSyncStatus(),
})

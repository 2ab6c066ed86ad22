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
  'settleReceipts',
  'sendMessage',
  'sendGroupMessage',
  'sendMessageAutoTranslate',
  'sendMediaMessage',
  'sendAlbumMessage',
  'resend',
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
  'appendIncomingMessage',
  'appendSyncedSent',
  'appendUndecryptable',
  'markSentDelivered',
  'markSentRead',
  'markGroupSentRead',
  'loadChatForDid',
  'loadOlderMessages',
  'isPersistReady',
  'addConversation',
  'updateRemark',
  'removeConversation',
  'setConversationMuted',
  'resumeOutbox',
  'stopOutbox',
] as const

/** No application binds these yet: each fails, and the compiler refuses whoever calls it. */
const UNBOUND = [
  'pullGroupNow',
  'pullForPush',
  'refreshRealtime',
  'refreshRealtimeIfLost',
  'onMessageAccountChanged',
  'stopMessaging',
  'ingestPushedCall',
  'retryUndecryptable',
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
  'appendIncomingGroupMessage',
  'prepareChatStorageForHeadless',
  'removeGroupConversationIfEmpty',
  'addGroupConversation',
  'migrateLegacyPrefs',
  'conversationIdForGroup',
  'conversationSessionId',
  'appendCallRecord',
  'appendSystemMessage',
  'appendMeetingRecord',
  'appendLocalGroupSystemMessage',
  'flushOutboxForGroup',
] as const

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

export type MessageCommands = Readonly<Pick<Provided, (typeof COMMANDS)[number]>>

/** Each call finds the function that is bound by then; without one it fails. */
const commandsOf = (state: MessageState): MessageCommands =>
  Object.fromEntries(
    [...COMMANDS, ...UNBOUND].map((name) => [
      name,
      (...args: unknown[]) => state.requireCommand(name)(...args),
    ]),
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

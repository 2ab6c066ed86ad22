import type { MessageCommands } from '@quorl/app-core/api'
import type { MessageState } from '@quorl/app-core/domains/message'
import type { RelayService } from '@quorl/app-core/domains/message/chat/runtime'
import type { ConversationData } from '../data/index.ts'
import type { AddedCommands } from './part.ts'
import type { PipelineLifecycle } from './pipeline-lifecycle.ts'
import type { TextMessages } from './text-messages.ts'

export interface CommandProviders {
  readonly storage: ConversationData['messages']
  readonly texts: TextMessages
  readonly lifecycle: PipelineLifecycle
  readonly runtime: RelayService
  /** Of the account's parts. */
  readonly added: AddedCommands
}

const pick = <T, Name extends keyof T & keyof MessageCommands>(from: T, ...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, from[name]])) as Pick<T, Name>

/** What `core.messages` can do on the desktop. */
export function bindCommands(state: MessageState, providers: CommandProviders): void {
  const { storage, texts, lifecycle, runtime, added } = providers
  state.bindCommands({
    ...pick(storage, 'loadChatForDid', 'loadOlderMessages', 'isPersistReady'),
    /** For the user, who may write there at once. */
    addConversation: (did, name) => texts.addConversation(did, name, state.serverTimeNow()),
    ...pick(texts, 'removeConversation', 'setConversationMuted', 'updateRemark'),
    ...pick(texts, 'sendMessage', 'sendGroupMessage', 'sendMessageAutoTranslate'),
    ...pick(texts, 'resend', 'deleteMessageLocal', 'deleteMessagesLocal'),
    ...pick(texts, 'setActiveConversation', 'onAppForeground', 'markRead', 'markUnread'),
    ...pick(texts, 'allowsIncomingMsg'),
    ...pick(texts, 'appendIncomingMessage', 'appendSyncedSent', 'appendUndecryptable'),
    ...pick(texts, 'markSentDelivered', 'markSentRead', 'markGroupSentRead'),
    ...pick(texts, 'editMessage', 'applyIncomingEdit', 'applyIncomingEditByPeer'),
    ...pick(texts, 'sendReaction', 'applyIncomingReaction'),
    ...pick(texts, 'applyIncomingGroupEdit', 'applyIncomingGroupReaction'),
    ...pick(lifecycle, 'reconnect', 'syncOffline'),
    ...pick(runtime, 'pullPeerNow', 'settleReceipts'),
    resumeOutbox: texts.outbox.resume,
    stopOutbox: texts.outbox.stop,
    ...added,
  } satisfies MessageCommands)
}

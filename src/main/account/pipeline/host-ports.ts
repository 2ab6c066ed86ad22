import type { AppCore } from '@quorl/app-core/api'
import type { HostPorts } from '@quorl/app-core/domains/message/chat/runtime'
import { joined, without } from '@quorl/app-core/lib'
import type { AccountTransferWork } from '../attachments/index.ts'
import type { ConversationData } from '../data/index.ts'
import type { LoginServices } from '../devices/index.ts'
import type { EngineStorage } from './engine-storage.ts'
import { pushLog } from './push-log.ts'
import type { Senders, TextMessages } from './text-messages.ts'

/** What parts other than texts answer. */
export type PartHostPorts = Pick<
  HostPorts,
  | 'confirmStranger'
  | 'contactDids'
  | 'isStranger'
  | 'refreshAfterContactChange'
  | 'refreshAfterPrivacyChange'
  | 'refreshBlocksFromStore'
  | 'requestDeviceCheck'
  | 'setBlockChangedNotifier'
  | 'setContactsChangedNotifier'
>

export interface EngineSurroundings {
  readonly core: AppCore
  readonly data: ConversationData
  readonly services: Pick<LoginServices, 'device' | 'directory' | 'prewarmRelays'>
  readonly storage: EngineStorage
  readonly texts: TextMessages
  readonly work: AccountTransferWork
  /** Filled in by the engine as it starts and stops. */
  readonly senders: Senders
  readonly answers: PartHostPorts
}

const nothing = () => {}

/** Everything that the engine reaches outside of itself. */
export function createHostPorts(around: EngineSurroundings): HostPorts {
  const { core, data, services, storage, texts, work, senders, answers } = around
  const { messages } = core

  return {
    // The engine asks the groups' part for what concerns them.
    ...joined(without(texts, 'markGroupSentRead'), storage, services.device, answers),
    isPersistReady: data.messages.isPersistReady,
    flushWrites: data.messages.flushWrites,
    wasDeleted: data.messages.wasDeleted,
    beginMergeBatch: messages.beginMergeBatch,
    endMergeBatch: messages.endMergeBatch,
    conversationDids: () => messages.conversationDids().filter((did) => did !== ''),
    hasPrivacyHistory: () => messages.snapshot().some(({ kind }) => kind === 'privacy'),
    setSyncing: messages.setSyncing,
    getSyncedOnce: messages.hasSynced,
    markSyncedOnce: messages.markSyncedOnce,

    setMessageSender(send) {
      senders.text = send && ((...message) => work.track(() => send(...message)))
    },
    setReadReceiptSender(send) {
      senders.read = send
    },
    setEditSender(send) {
      senders.edit = send
    },
    setReactionSender(send) {
      senders.reaction = send
    },
    /** The timeline pulls by itself, and nothing here asks for another try. */
    setPeerPullHandler: nothing,
    setRetryHandler: nothing,

    prewarmRelaySeed: services.directory.prewarmRelaySeed,
    prewarmRelays: services.prewarmRelays,
    noteNetStep: data.noteNetStep,
    markColdStart: nothing,
    pushLog,
    pushCallNoise: nothing,
    traceReceive: nothing,
    callTag: () => '',
  }
}

/*
 * Joins the core's message factories around one shared state, the stores of the conversation data
 * and the senders of the engine, for chats between two people. New messages and resends go through
 * the same `delivery`, so they share one outbox and one text sender. A queued text comes back
 * through the `messages.resend` handed to `queue`, which loads its row before it is sent again.
 * Senders are looked up at each use, because they come and go with the engine. Several of the
 * pieces refer to others created further down, which works only because those references sit in
 * functions that run later.
 */
import { type AppCore, messageStateOf } from '@quorl/app-core/api'
import { createConversationTimeline, sessionIdOf } from '@quorl/app-core/domains/conversation'
import type { PrivacyPreferences } from '@quorl/app-core/domains/identity/settings'
import {
  type Conversation,
  conversationOf,
  createIncomingMessages,
  createMessageMutations,
  createMessageReads,
  createMessageResends,
  createOutgoingMessages,
  createReceiptApplication,
  type EditSender,
  isMediaPayload,
  type ReactionSender,
  type ReadReceiptSender,
  type TextOutbox,
  type TextSender,
} from '@quorl/app-core/domains/message'
import { createOutbox } from '@quorl/app-core/domains/message/chat/outbox'
import type { ReceiptDiagnostics } from '@quorl/app-core/domains/message/chat/receipts'
import { rowOf } from '@quorl/app-core/domains/message/timeline'
import { messageOf } from '@quorl/app-core/lib'
import type { ConversationData } from '../conversation-data/index.ts'
import type { AccountContacts } from './contacts.ts'
import type { AccountTransferWork } from './transfer-work.ts'

/** What the engine does for the timeline; null while it does not run. */
export interface Senders {
  text: TextSender | null
  read: ReadReceiptSender | null
  edit: EditSender | null
  reaction: ReactionSender | null
}

export interface TextMessagePorts extends Pick<ReceiptDiagnostics, 'noteReceiptState'> {
  readonly senders: Readonly<Senders>
  readonly work: AccountTransferWork
  readonly contacts: AccountContacts
  readonly privacy: PrivacyPreferences
  pullPeerNow(peerDid: string): Promise<void>
}

const nothing = () => {}
const done = async () => {}

export type TextMessages = ReturnType<typeof createTextMessages>

/** The account's one-to-one conversations, from what the user writes to what the peer has read. */
export function createTextMessages(core: AppCore, data: ConversationData, ports: TextMessagePorts) {
  const { senders, work, contacts, privacy } = ports
  const { chats, deviceId, messages, outboxRows, prefs } = data
  const { persistMsg: writeMessage, persistDelMsg: deleteMessage } = messages
  const state = messageStateOf(core)
  const { serverTimeNow } = state
  const owner = () => state.ownerDid ?? ''

  const timeline = createConversationTimeline(state, {
    ...messages,
    ...chats,
    ...prefs,
    daoDeleteConversation: chats.deleteConversation,
    setPrefMuted: prefs.setMuted,
    discardMediaSources: nothing,
    stopConversationFileSends: nothing,
    // Groups have no place here: the timeline gets an empty list, and `groupSender` and
    // `groupReadSender` below answer null.
    allMyGroups: () => [],
  })

  /** False where the row cannot be read now. One that waits long may stand above the loaded ones. */
  async function bringUp(convId: string, rowId: string): Promise<boolean> {
    // Loads older messages page by page until the row is there. True is also the answer when the
    // conversation is unknown or its history ends without the row, so a caller can't take it as
    // proof that the row exists.
    for (;;) {
      const before = conversationOf(state, convId)
      if (!before?.hasMore || rowOf(before, rowId)) return true
      await messages.loadOlderMessages(convId)
      const after = conversationOf(state, convId)
      // If the oldest loaded message is still the same object although more should follow, the
      // load brought nothing. Without this exit the loop would go on forever.
      if (after?.hasMore && after.messages[0] === before.messages[0]) return false
    }
  }

  /** A number means something only for the device that took it. */
  function numberFor(convId: string, rowId: string, queued?: number): number | undefined {
    // What the row itself records wins, and the defaults fill in only what is undefined. On device
    // A, a row with `sentDev` B and `sentSeq` 7 gives undefined, while a row with neither and a
    // `queued` of 5 gives 5.
    const { sentDev = deviceId, sentSeq = queued } =
      rowOf(conversationOf(state, convId), rowId) ?? {}
    return sentDev === deviceId ? sentSeq : undefined
  }

  // The number is looked up inside the work, not before it, so it comes from the row as it stands
  // when the send begins.
  const resend = (convId: string, rowId: string, queued?: number): Promise<void> =>
    work.run(() => resends.resend(convId, rowId, numberFor(convId, rowId, queued)))

  const queue = createOutbox({
    serverTimeNow,
    store: {
      current: messages.persistable,
      enqueue: outboxRows.enqueueOutbox,
      remove: outboxRows.removeOutbox,
      rememberSeq: outboxRows.rememberOutboxSeq,
      holdInfo: outboxRows.outboxHoldInfoOf,
      hold: outboxRows.holdOutbox,
      bump: outboxRows.bumpOutbox,
      due: outboxRows.dueOutbox,
      markConversationDue: outboxRows.markConvOutboxDue,
      ids: outboxRows.outboxIds,
    },
    messages: {
      conversations: () => state.snapshot(),
      conversationIdForGroup: timeline.conversationIdForGroup,
      // Wrapped in a function because `resends` is not created yet at this point; naming its
      // method directly would throw.
      markFailed: (...failure) => resends.markSendFailed(...failure),
      async resend(convId, rowId, queued) {
        try {
          // The inner call reaches the `resend` constant above, not this method, whose name is no
          // variable in its own body. The `await` after `return` matters: without it a rejected
          // send would slip past the catch below, and the outbox would never be told of the
          // failure.
          if (await bringUp(convId, rowId)) return await resend(convId, rowId, queued)
          await outbox.fail(convId, rowId, 'ERR_MESSAGES_LOAD')
        } catch (error) {
          await outbox.fail(convId, rowId, messageOf(error))
        }
      },
    },
    media: {
      isMediaPayload,
      message: () => undefined,
      persistSequence: done,
      applySequence: nothing,
      inFlight: () => false,
      stopAll: nothing,
    },
  })
  // The queue with two changes: a number is also noted on the row, and failures are dropped during
  // an interruption. Everything that sends must use this wrapper and not `queue` itself, or both
  // are lost.
  const outbox: TextOutbox = {
    enqueue: queue.enqueue,
    done: queue.done,
    // The number is stored before the row learns of it. If storing fails, the row is not given a
    // number that the outbox does not hold.
    async rememberSeq(rowId, seq) {
      await queue.rememberSeq(rowId, seq)
      resends.noteNumber(rowId, seq, deviceId)
    },
    /** What was interrupted has not failed: whoever did that says what becomes of it. */
    async fail(...failure) {
      if (!work.interruptedSend()) await queue.fail(...failure)
    },
  }

  const delivery = {
    writeMessage,
    deleteMessage,
    outbox,
    // Even with a running engine there is no sender until the privacy preferences of the current
    // owner are loaded. It is asked at each send, so a change of owner counts at once.
    sender: () => (privacy.privacyPrefsLoadedFor(owner()) ? senders.text : null),
    groupSender: () => null,
  }
  const resends = createMessageResends(state, delivery)
  const outgoing = createOutgoingMessages(state, {
    ...delivery,
    // The id is taken first and the sequence read after it, so keep this order of the properties.
    nextId: () => ({ id: state.nextLocalId('m'), sequence: state.idSequence }),
    reviveConversation: timeline.reviveConvOnSend,
    sendExistingMedia: () => false,
    schedulePreview: nothing,
    revokeIdentity: done,
  })
  const reads = createMessageReads(state, {
    accountDid: owner,
    blockListReady: contacts.isBlockListReadyForAccount,
    isBlocked: contacts.isBlocked,
    isContact: contacts.isContact,
    privacy: privacy.getPrivacyPrefsSnapshot,
    readSender: () => senders.read,
    groupReadSender: () => null,
    privacyReadSender: () => null,
    // The promise is dropped on purpose of the signature: the reads do not wait for the pull.
    pullConversation: ({ did }) => void ports.pullPeerNow(did),
    advanceReadWatermark(conversation: Conversation, watermark) {
      const sessionId = sessionIdOf(conversation, state.ownerDid)
      if (sessionId) prefs.advanceReadWatermark(sessionId, watermark)
    },
  })
  const incoming = createIncomingMessages(state, {
    writeMessage,
    // Both conditions must hold. Until the owner's privacy preferences are loaded, every peer is
    // refused, whatever `reads` would say.
    allowsIncoming: (peerDid) =>
      privacy.privacyPrefsLoadedFor(owner()) && reads.allowsIncomingMsg(peerDid),
    ensureConversation: timeline.addConversation,
    reviveConversation: timeline.reviveConv,
    isForeground: () => core.appState() === 'active',
    sendReadReceipt: reads.fireReadReceipt,
    notifyIncoming: nothing,
    chatDiag: nothing,
  })
  const mutations = createMessageMutations(state, {
    accountDid: owner,
    writeMessage,
    editSender: () => senders.edit,
    reactionSender: () => senders.reaction,
    applyReactionLocal: incoming.applyReactionLocal,
    fetchLinkPreview: async () => null,
  })

  // Where two spreads share a name, the later one wins. The entries named one by one come last, so
  // `resend` and `sendMessage` are the versions that run through `work`.
  return {
    ...timeline,
    ...outgoing,
    ...reads,
    ...incoming,
    ...mutations,
    ...createReceiptApplication(state, { writeMessage, noteReceiptState: ports.noteReceiptState }),
    deleteMessageLocal: resends.deleteMessageLocal,
    markSendFailed: resends.markSendFailed,
    resend,
    resumeOutbox: queue.resume,
    stopOutbox: queue.stop,

    /** Fails at once while the account sends nothing. */
    sendMessage: (...message: Parameters<typeof outgoing.sendMessage>): void =>
      work.run(() => outgoing.sendMessage(...message)),
  }
}

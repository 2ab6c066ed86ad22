/*
 * Builds the object through which an account's texts are written, sent again, received, changed
 * and marked as read. The parts share one `MessageState` and are made in order of need: the
 * timeline first, then the outbox, the two text senders, the reads, the incoming side and the
 * mutations, with later parts taking functions from earlier ones. New texts pass through
 * `work.run` before they reach a sender. The engine's senders are looked up when asked for, so
 * they may be null at first and change while the object lives.
 */
import {
  type ContactsStore,
  type ConversationTimelinePorts,
  createConversationTimeline,
} from '@quorl/app-core/domains/conversation'
import type { PrivacyPreferences } from '@quorl/app-core/domains/identity/settings'
import {
  type ChatMessage,
  contentOf,
  createIncomingMessages,
  createMessageMutations,
  createMessageReads,
  createOutgoingMessages,
  createReceiptApplication,
  type EditSender,
  type MessageState,
  type MutationPorts,
  type OutgoingPorts,
  type ReactionSender,
  type ReadPorts,
  type ReadReceiptSender,
  type ReceiptApplicationPorts,
  type TextSender,
} from '@quorl/app-core/domains/message'
import type { OutboxMedia } from '@quorl/app-core/domains/message/chat/outbox'
import { joined, without } from '@quorl/app-core/lib'
import { createConvPrefDao } from '@quorl/persistence/dao'
import type { DesktopDatabase } from '@quorl/persistence/database'
import type { AccountTransferWork } from '../attachments/index.ts'
import type { ConversationData } from '../data/index.ts'
import { pushLog } from './push-log.ts'
import { createTextOutbox, type OutboxData } from './text-outbox.ts'

/** What the engine does for the timeline; null while it does not run. */
export interface Senders {
  text: TextSender | null
  read: ReadReceiptSender | null
  edit: EditSender | null
  reaction: ReactionSender | null
}

/** Who may write in a group, and as whom. */
export interface GroupRules {
  /** Fails where the account cannot write there now. */
  requireSend(groupId: string): void
  /** The key that signs for the account in a privacy group, once it is known. */
  signPub(groupId: string): string | undefined
}

/** What the timeline asks of other parts than texts. */
export interface TimelineAnswers
  extends Pick<
      ConversationTimelinePorts<DesktopDatabase>,
      'allMyGroups' | 'discardMediaSources' | 'stopConversationFileSends'
    >,
    Pick<OutgoingPorts, 'groupSender' | 'revokeIdentity' | 'sendExistingMedia'>,
    Pick<ReadPorts, 'groupReadSender' | 'privacyReadSender'>,
    Pick<MutationPorts, 'fetchLinkPreview'> {
  readonly groupRules: GroupRules
  /** What the outbox asks about files, which are never sent from it. */
  readonly media: OutboxMedia<DesktopDatabase, ChatMessage>
  readonly contacts: Pick<ContactsStore, 'isBlockListReadyForAccount' | 'isBlocked' | 'isContact'>
  readonly privacy: Pick<PrivacyPreferences, 'getPrivacyPrefsSnapshot' | 'privacyPrefsLoadedFor'>
}

export interface TextMessagePorts
  extends TimelineAnswers,
    Pick<ReadPorts, 'pullConversation'>,
    Pick<ReceiptApplicationPorts, 'noteReceiptState'> {
  /**
   * Read-only from here, yet its owner may still swap the fields, which are looked up when needed.
   * Replacing the object itself would go unnoticed.
   */
  readonly senders: Readonly<Senders>
  readonly work: AccountTransferWork
  isForeground(): boolean
  isConnected(): boolean
  /** While it is false, read receipts are held until `sendHeldReadReceipts`. */
  maySendReadReceipts(): boolean
}

const nothing = () => {}

export type TextMessages = ReturnType<typeof createTextMessages>

/** The account's conversations, from what the user writes to what the peer has read. */
export function createTextMessages(
  state: MessageState,
  data: OutboxData & Pick<ConversationData, 'database' | 'prefs'>,
  ports: TextMessagePorts,
) {
  const { senders, work, contacts, privacy, noteReceiptState } = ports
  const { chats, messages, prefs } = data
  const { persistMsg: writeMessage, persistDelMsg: deleteMessage, changeStoredRows } = messages
  const { persistRenamed: renameMessage } = messages
  const { readCursor, writeCursor } = createConvPrefDao(data.database.dbWrite)
  const owner = () => state.ownerDid ?? ''
  const isPrivacyKnown = () => privacy.privacyPrefsLoadedFor(owner())

  // `messages` has a `loadOlderMessages` too, so the one of `chats` is left out, and the timeline
  // pages through the same function as the outbox does to reach a waiting text.
  const timeline = createConversationTimeline(state, {
    ...joined(without(chats, 'deleteConversation', 'loadOlderMessages'), messages, prefs),
    readCursor,
    writeCursor,
    setPrefMuted: prefs.setMuted,
    discardMediaSources: ports.discardMediaSources,
    stopConversationFileSends: ports.stopConversationFileSends,
    allMyGroups: ports.allMyGroups,
  })

  const delivery = {
    writeMessage,
    renameMessage,
    deleteMessage,
    // Gives null until the privacy preferences of the current owner are loaded, even if the engine
    // has already put a text sender in place.
    sender: () => (isPrivacyKnown() ? senders.text : null),
    groupSender: ports.groupSender,
    isBeingDeleted: timeline.isBeingDeleted,
  }
  // Has to come after the timeline, which finds the conversation of a group, and before the
  // senders, which need `outbox` and `queue.isOnItsWay`. `outbox` wraps `queue`: it notes a number
  // on the row before storing it, and ignores a failure while the send is interrupted.
  const { queue, outbox, resends } = createTextOutbox(state, data, {
    ...delivery,
    work,
    media: ports.media,
    isConnected: ports.isConnected,
    signPub: ports.groupRules.signPub,
    conversationIdForGroup: timeline.conversationIdForGroup,
  })
  const sending = {
    ...delivery,
    outbox,
    // The order of the two properties counts: the id is taken first and `idSequence` is read
    // afterwards. Swapped, it would be read before this id was taken.
    nextId: () => ({ id: state.nextLocalId('m'), sequence: state.idSequence }),
    reviveConversation: timeline.reviveConvOnSend,
    isOnItsWay: queue.isOnItsWay,
    sendExistingMedia: ports.sendExistingMedia,
    revokeIdentity: ports.revokeIdentity,
  }
  const outgoing = createOutgoingMessages(state, { ...sending, schedulePreview: nothing })
  const composer = createOutgoingMessages(state, {
    ...sending,
    // `mutations` is declared further down, so this must not run before `createTextMessages` has
    // got that far; a text sent later finds it set.
    schedulePreview(convId, rowId, text) {
      const content = contentOf(text)
      // Content of another kind, and words with a mention, start no preview. What goes on is
      // `content.words`, not the raw text.
      if (content.kind !== 'words' || content.mention) return
      mutations.schedulePreview(convId, rowId, content.words)
    },
  })
  const reads = createMessageReads(state, {
    accountDid: owner,
    blockListReady: contacts.isBlockListReadyForAccount,
    isBlocked: contacts.isBlocked,
    isContact: contacts.isContact,
    privacy: privacy.getPrivacyPrefsSnapshot,
    // Null while receipts are held back, although `senders.read` may be set. The check is repeated
    // at each call, so nothing is rebuilt when the answer changes.
    readSender: () => (ports.maySendReadReceipts() ? senders.read : null),
    groupReadSender: ports.groupReadSender,
    privacyReadSender: ports.privacyReadSender,
    pullConversation: ports.pullConversation,
    // The watermark is stored under the session id, not the conversation id; without a session id
    // nothing is stored.
    advanceReadWatermark({ id }, watermark) {
      const sessionId = timeline.conversationSessionId(id)
      if (sessionId) prefs.advanceReadWatermark(sessionId, watermark)
    },
  })
  // False for everybody until the owner's privacy preferences are loaded; `reads` is not even
  // asked before that. Incoming texts and mutations are given this same function, so both follow
  // one rule.
  const allowsIncoming = (peerDid: string) => isPrivacyKnown() && reads.allowsIncomingMsg(peerDid)
  const incoming = createIncomingMessages(state, {
    writeMessage,
    changeStoredRows,
    allowsIncoming,
    ensureConversation: (did, writtenAt) => timeline.addConversation(did, undefined, writtenAt),
    reviveConversation: timeline.reviveConv,
    isForeground: ports.isForeground,
    sendReadReceipt: reads.sendReadReceipt,
    notifyIncoming: nothing,
    chatDiag: pushLog,
  })
  const mutations = createMessageMutations(state, {
    accountDid: owner,
    allowsIncoming,
    writeMessage,
    changeStoredRows,
    findStoredRows: messages.findStoredRows,
    editSender: () => senders.edit,
    reactionSender: () => senders.reaction,
    applyReactionLocal: incoming.applyReactionLocal,
    fetchLinkPreview: ports.fetchLinkPreview,
  })

  // The plain `sendMessage` and `sendGroupMessage` are taken out so that callers get the versions
  // below, which go through `work.run`. `resend` needs no wrapper, as the one in `resends` does so
  // already. `outbox` is the queue itself, which transfers stop and resume, while
  // `delivery.outbox` is the wrapped one.
  return {
    ...joined(
      timeline,
      without(outgoing, 'sendMessage', 'sendGroupMessage'),
      resends,
      reads,
      incoming,
      mutations,
      createReceiptApplication(state, { writeMessage, changeStoredRows, noteReceiptState }),
    ),
    outbox: queue,
    groupRules: ports.groupRules,
    /** For own messages that are sent otherwise, as files are. */
    delivery: { ...delivery, outbox },

    /** Fails at once while the account sends nothing, so that the caller can keep the text. */
    sendMessage: (...message: Parameters<typeof outgoing.sendMessage>): void =>
      work.run(() => outgoing.sendMessage(...message)),
    /** The same for what the user writes in a chat: the page that it links to is shown with it. */
    sendWritten: (...message: Parameters<typeof composer.sendMessage>): void =>
      work.run(() => composer.sendMessage(...message)),
    sendGroupMessage: (...message: Parameters<typeof outgoing.sendGroupMessage>): void =>
      work.run(() => outgoing.sendGroupMessage(...message)),
  }
}

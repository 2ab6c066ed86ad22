import { DEFAULT_PRIVACY_PREFS } from '../../../gateways/index.ts'
import {
  createConversationTimeline,
  createConvPrefsStore,
  sessionIdOf,
} from '../../conversation/index.ts'
import { createOutbox } from '../chat/outbox/index.ts'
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
  type SendAck,
  type TextSender,
  type TextSendOptions,
} from '../index.ts'
import { type Account, ALICE } from './account.ts'

const nothing = () => {}
const done = async () => {}

/** What the far side does: the test's script, or the engine. */
export interface FarSide {
  sender?: TextSender | null
  readSender?: ReadReceiptSender | null
  editSender?: EditSender | null
  reactionSender?: ReactionSender | null
}

export type Messenger = ReturnType<typeof createMessenger>

/** The timeline's flows, put together as the program does it. */
export function createMessenger(account: Account, far: FarSide, deviceHex = OWN_DEVICE) {
  const { state, storage, chats, accounts, outboxRows, prefRows, clock } = account
  const serverTimeNow = () => clock.now
  const current = () => accounts.getAccountDb()
  const app = {
    foreground: true,
    signedOut: false,
    refused: 0,
    blocked: new Set<string>(),
    privacy: DEFAULT_PRIVACY_PREFS,
  }
  const { persistMsg, persistDelMsg } = storage

  const prefs = createConvPrefsStore({
    repository: { ...prefRows, getAccountDb: current, openAccountDb: accounts.openAccountDb },
    loadSync: () => Promise.reject(new Error('not yet')),
    serverTimeNow,
    applyGroupNotePrefs: done,
  })
  const timeline = createConversationTimeline(state, {
    ...storage,
    ...chats,
    ...prefs,
    daoDeleteConversation: chats.deleteConversation,
    setPrefMuted: prefs.setMuted,
    discardMediaSources: nothing,
    stopConversationFileSends: nothing,
    allMyGroups: () => [],
  })
  const revive = (convId: string) => {
    const sessionId = timeline.conversationSessionId(convId)
    if (sessionId) prefs.reviveConversation(sessionId)
  }

  const outbox = createOutbox({
    serverTimeNow,
    store: {
      current,
      enqueue: outboxRows.enqueueOutbox,
      remove: outboxRows.removeOutbox,
      async rememberSeq(db, rowId, seq) {
        await outboxRows.rememberOutboxSeq(db, rowId, seq)
        resends.noteNumber(rowId, seq, deviceHex)
      },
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
      markFailed: (...failure) => resends.markSendFailed(...failure),
      resend: (...message) => resends.resend(...message),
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
  const delivery = {
    writeMessage: persistMsg,
    deleteMessage: persistDelMsg,
    sender: () => far.sender,
    groupSender: () => null,
    outbox,
  }
  const resends = createMessageResends(state, delivery)
  const outgoing = createOutgoingMessages(state, {
    ...delivery,
    nextId: () => ({ id: state.nextLocalId('m'), sequence: state.idSequence }),
    reviveConversation: revive,
    sendExistingMedia: () => false,
    schedulePreview: nothing,
    async revokeIdentity() {
      app.signedOut = true
    },
  })
  const reads = createMessageReads(state, {
    accountDid: () => state.ownerDid ?? '',
    blockListReady: () => true,
    isBlocked: (peerDid) => app.blocked.has(peerDid),
    isContact: () => false,
    privacy: () => app.privacy,
    readSender: () => far.readSender,
    groupReadSender: () => null,
    privacyReadSender: () => null,
    pullConversation: nothing,
    advanceReadWatermark(conversation: Conversation, watermark) {
      const sessionId = sessionIdOf(conversation, state.ownerDid)
      if (sessionId) prefs.advanceReadWatermark(sessionId, watermark)
    },
  })
  const incoming = createIncomingMessages(state, {
    writeMessage: persistMsg,
    allowsIncoming(peerDid) {
      const isAllowed = reads.allowsIncomingMsg(peerDid)
      if (!isAllowed) app.refused++
      return isAllowed
    },
    ensureConversation: timeline.addConversation,
    reviveConversation: revive,
    isForeground: () => app.foreground,
    sendReadReceipt: reads.fireReadReceipt,
    notifyIncoming: nothing,
    chatDiag: nothing,
  })
  const mutations = createMessageMutations(state, {
    accountDid: () => state.ownerDid ?? '',
    writeMessage: persistMsg,
    editSender: () => far.editSender,
    reactionSender: () => far.reactionSender,
    applyReactionLocal: incoming.applyReactionLocal,
    fetchLinkPreview: async (url) => ({ url, title: 'A page' }),
  })
  const receipts = createReceiptApplication(state, {
    writeMessage: persistMsg,
    noteReceiptState: nothing,
  })

  return {
    ...account,
    ...timeline,
    ...outgoing,
    ...resends,
    ...reads,
    ...incoming,
    ...mutations,
    ...receipts,
    prefs,
    outbox,
    app,
    far,
    rows: (convId: string) => conversationOf(state, convId)?.messages ?? [],

    /** As when the account is entered, up to the first message that may be processed. */
    async enter(did = ALICE): Promise<void> {
      await prefs.loadConvPrefsForDid(did)
      await storage.loadChatForDid(did)
      await timeline.afterAccountLoaded(did, done(), done())
      await outbox.resume()
    },

    async leave(): Promise<void> {
      outbox.stop()
      await account.stop()
    },
  }
}

export interface Attempt {
  readonly to: string
  readonly text: string
  readonly options: TextSendOptions
  ack(seq: number, deviceHex?: string): void
  fail(error: unknown): void
}

export const OWN_DEVICE = '0d'.repeat(16)

/** Whoever sends waits until the test decides what becomes of it. */
export function scriptedSender() {
  const attempts: Attempt[] = []
  const sender: TextSender = (to, text, options) => {
    const { promise, resolve, reject } = Promise.withResolvers<SendAck>()
    const ack = (seq: number, deviceHex = OWN_DEVICE) => resolve({ seq, deviceHex })
    attempts.push({ to, text, options, ack, fail: reject })
    return promise
  }
  return { attempts, sender }
}

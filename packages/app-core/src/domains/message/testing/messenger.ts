/*
 * Joins preferences, storage and text messages over one account, and lets a test play the user and
 * the far side. `app` holds the answers that the program asks for, and `scriptedSender` supplies a
 * sender whose results the test decides. A test calls `enter` first and `leave` last, because
 * `leave` closes the account's database.
 */
import {
  createAccountTransferWork,
  createTextMessages,
  type Senders,
} from '../../../../../../src/main/account/pipeline/index.ts'
import { DEFAULT_PRIVACY_PREFS } from '../../../gateways/index.ts'
import { createConvPrefsStore } from '../../conversation/index.ts'
import type { TextSendOptions } from '../chat/runtime/index.ts'
import { conversationOf, type SendAck, type TextSender } from '../index.ts'
import { type Account, ALICE } from './account.ts'

const done = async () => {}

export const OWN_DEVICE = '0d'.repeat(16)

export type Messenger = ReturnType<typeof createMessenger>

/** The program's own wiring of the timeline, with the test in place of the engine and the user. */
export function createMessenger(account: Account, text: TextSender | null = null) {
  const { state, storage, accounts, prefRows } = account
  const far: Senders = { text, read: null, edit: null, reaction: null }
  const work = createAccountTransferWork()
  const app = {
    foreground: true,
    signedOut: false,
    blocked: new Set<string>(),
    privacy: DEFAULT_PRIVACY_PREFS,
  }
  const prefs = createConvPrefsStore({
    repository: { ...accounts, ...prefRows },
    // Rejects each time, so no synchronised preferences come from here.
    loadSync: () => Promise.reject(new Error('not synchronised')),
    serverTimeNow: state.serverTimeNow,
    applyGroupNotePrefs: done,
  })
  const data = { ...account, messages: storage, prefs, deviceId: OWN_DEVICE }
  const texts = createTextMessages(state, data, {
    senders: far,
    work,
    contacts: {
      isBlockListReadyForAccount: () => true,
      // Looks into `app` at each call, so a did that the test adds to `app.blocked` counts from
      // the next question on.
      isBlocked: (peerDid) => app.blocked.has(peerDid),
      isContact: () => false,
    },
    privacy: { getPrivacyPrefsSnapshot: () => app.privacy, privacyPrefsLoadedFor: () => true },
    isForeground: () => app.foreground,
    maySendReadReceipts: () => true,
    noteReceiptState() {},
    pullPeerNow: done,
    fetchLinkPreview: async (url) => ({ url, title: 'A page' }),
    async revokeIdentity() {
      app.signedOut = true
    },
  })

  return {
    ...account,
    ...texts,
    prefs,
    work,
    app,
    far,
    // An unknown conversation gives an empty list. Rows are replaced, not changed, so a test has
    // to ask again after a wait.
    rows: (convId: string) => conversationOf(state, convId)?.messages ?? [],

    /** As when the account is entered, up to the first message that may be processed. */
    async enter(did = ALICE): Promise<void> {
      await prefs.loadConvPrefsForDid(did)
      await storage.loadChatForDid(did)
      // The two promises are already fulfilled, so neither holds anything up. The outbox follows
      // last, when preferences and chats have been loaded.
      await texts.afterAccountLoaded(did, done(), done())
      await texts.outbox.resume()
    },

    async leave(): Promise<void> {
      // The outbox stops before the database closes, since a result that came later could no
      // longer be stored.
      texts.outbox.stop()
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

/** Whoever sends waits until the test decides what becomes of it. */
export function scriptedSender() {
  const attempts: Attempt[] = []
  const sender: TextSender = (to, text, options) => {
    const { promise, resolve, reject } = Promise.withResolvers<SendAck>()
    // `ack(7)` gives seq 7 from `OWN_DEVICE`. A promise settles once, so after the first `ack` or
    // `fail` further calls change nothing.
    const ack = (seq: number, deviceHex = OWN_DEVICE) => resolve({ seq, deviceHex })
    attempts.push({ to, text, options, ack, fail: reject })
    return promise
  }
  return { attempts, sender }
}

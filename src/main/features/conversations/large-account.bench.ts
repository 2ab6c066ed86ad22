/*
 * Measures three steps in an account with 200,000 messages in 200 chats: opening it to the list,
 * loading an older page, and taking in a message. Each is set beside bare statements on a copy of
 * the database, and beside the same step in an account of 12,400 messages, so that the program's
 * own cost and its growth with size can be told apart. `open` loads an account, `enter` prepares
 * one for the later two steps, and `bareCopy` supplies the engine's side. Opening is measured
 * first and closes what it opens; only then does `enter` open both accounts for the rest.
 */
import { copyFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { messageStateOf } from '@quorl/app-core/api'
import { isMediaPayload } from '@quorl/app-core/domains/message'
import { DEFAULT_PRIVACY_PREFS } from '@quorl/app-core/gateways'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import Database from 'better-sqlite3-multiple-ciphers'
import {
  createLargeAccount,
  LARGE_ACCOUNT,
  largeAccountMessage,
} from '../../../../packages/persistence/src/testing/large-account.ts'
import { selectCipher } from '../../../../packages/platform-desktop/src/sql/cipher.ts'
import { offlineCore, withPlainNames } from '../../../../test/headless/offline-core.ts'
import { type BenchRow, compare, type Noticed } from '../../../../tools/bench/compare.ts'
import { createAccountTransferWork } from '../../account/attachments/index.ts'
import { createConversationData } from '../../account/data/index.ts'
import { createTextMessages, type TimelineAnswers } from '../../account/pipeline/index.ts'
import { projectConversations } from './conversation-list.ts'

/**
 * Must agree with what `createLargeAccount` makes, since `open` throws at any other number of
 * chats.
 */
const CHATS = 200
const MANY = 200_000
/** Just enough for a full older page in each chat. */
const FEW = CHATS * 62

/**
 * Newest first. A row without a logical order is placed by its time, and one without a device
 * sorts as "~~", behind ordinary ASCII names and so ahead of them in this descending order.
 */
const ORDER = `ORDER BY coalesce(order_l, ts) DESC, coalesce(order_c, 0) DESC,
  coalesce(order_dev, '~~') DESC, coalesce(order_seq, 0) DESC LIMIT 31`
const COLUMNS = `id, from_me, sender, sender_sign_pub, pseudonym, type, body, status, ts, order_l,
  order_c, order_dev, order_seq, sent_seq, sent_dev, undecryptable, error, reactions, payload`
const NEWEST = `SELECT ${COLUMNS} FROM message WHERE conv_id = ? ${ORDER}`
/**
 * Strictly before the given position, so the message that the page starts from is not read again.
 */
const OLDER = `SELECT ${COLUMNS} FROM message WHERE conv_id = ? AND coalesce(order_l, ts) < ? ${ORDER}`
const INSERT = `
  INSERT INTO message
    (id, conv_id, body, search_text, ts, created_at, order_l, order_c, order_dev, order_seq)
  VALUES (?, ?, ?, ?, ?, ?, ?, 0, ?, ?)`
/**
 * Goes with the insert in one transaction, so that the floor also pays for the chat's last message
 * and unread count.
 */
const UPDATE =
  'UPDATE conversation SET last_msg_id = ?, last_ts = ?, unread = unread + 1 WHERE id = ?'

type Stored = Awaited<ReturnType<typeof createLargeAccount>>

const nothing = () => {}
const done = async () => {}
const none = () => null

/** Of an account without groups and files, to whom everybody may write. */
const PLAIN: TimelineAnswers = {
  contacts: {
    isBlockListReadyForAccount: () => true,
    isBlocked: () => false,
    isContact: () => false,
  },
  privacy: {
    getPrivacyPrefsSnapshot: () => DEFAULT_PRIVACY_PREFS,
    privacyPrefsLoadedFor: () => true,
  },
  allMyGroups: () => [],
  groupRules: { requireSend: nothing, signPub: () => undefined },
  groupSender: none,
  groupReadSender: none,
  privacyReadSender: none,
  sendExistingMedia: () => false,
  discardMediaSources: nothing,
  stopConversationFileSends: nothing,
  fetchLinkPreview: async () => null,
  revokeIdentity: done,
  media: {
    isMediaPayload,
    message: () => undefined,
    persistSequence: done,
    applySequence: nothing,
    inFlight: () => false,
    stopAll: nothing,
  },
}

/** The account as the program opens it, without a network. */
async function open({ file, key }: Stored) {
  const core = offlineCore()
  const data = createConversationData(core, {
    driver: createDesktopSqlDriver({ directory: dirname(file) }),
    secureStorage: { get: async () => key, set: done, remove: done },
    did: LARGE_ACCOUNT,
    deviceId: '0d'.repeat(16),
    systemLifecycle: { onEvent: () => nothing },
  })
  await data.ready
  const { conversations } = projectConversations(core, withPlainNames(data))
  // A list that is not ready, or lacks a chat, would make opening look faster than it is.
  if (conversations.status !== 'ready' || conversations.value.length !== CHATS) {
    throw new Error('the list is not whole')
  }
  return { state: messageStateOf(core), data }
}

/**
 * Leaves the account open between runs, so whoever calls this must call `close`.
 */
async function enter(stored: Stored) {
  const { state, data } = await open(stored)
  const { appendIncomingMessage } = createTextMessages(state, data, {
    senders: { text: null, read: null, edit: null, reaction: null },
    work: createAccountTransferWork(),
    ...PLAIN,
    isForeground: () => false,
    isConnected: () => false,
    maySendReadReceipts: () => false,
    noteReceiptState: nothing,
    pullConversation: nothing,
  })
  // Kept so that `page` can start each run from the same state. This holds only while loading
  // replaces the conversations instead of changing them in place; otherwise the second run would
  // find more than 60 messages and throw.
  const loaded = state.conversations
  const [first] = loaded
  // The same start in both accounts, so that both take in the same messages. Number 200,000 goes
  // to `did:vq:0`, the next one to `did:vq:1`.
  let next = MANY
  let notified = 0
  data.subscribe(() => notified++)

  return {
    first,
    close: data.close,

    async receive(): Promise<void> {
      const before = notified
      const { order, ...message } = largeAccountMessage(next)
      if (order) appendIncomingMessage(`did:vq:${next++ % CHATS}`, { ...message, order })
      // Asked before anything is awaited, so subscribers must have been told during the append
      // itself.
      if (notified === before) throw new Error('nobody was told')
      // An empty write, awaited so that the run ends after the database had its turn and not with
      // the announcement.
      await data.database.dbWrite(done)
    },

    async page(): Promise<void> {
      state.conversations = loaded
      await data.messages.loadOlderMessages(first.id)
      if (state.conversations[0].messages.length !== 60) throw new Error('the page is not whole')
    },
  }
}

/** The same file for the database engine alone. */
function bareCopy({ file, key }: Stored) {
  // Copied once, before the first step opens the account. Later changes of the account do not
  // reach the copy, and each call of the returned function opens a new connection to it.
  copyFileSync(file, `${file}.copy`)
  return () => {
    const db = new Database(`${file}.copy`)
    // The cipher is chosen before the key is set, and both come before the first statement that
    // reads the file; otherwise it could not be decrypted.
    selectCipher(db)
    db.exec(`PRAGMA key = "x'${key}'"`)
    db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON')
    return db
  }
}

/** Each step beside its bare statements, and beside itself in an account with few messages. */
export default async function bench(): Promise<BenchRow[]> {
  const [many, few] = [await createLargeAccount(MANY), await createLargeAccount(FEW)]
  const openBare = bareCopy(many)

  async function step(
    measured: string,
    noticed: Noticed,
    work: Record<'many' | 'few' | 'bare', () => unknown>,
  ): Promise<BenchRow[]> {
    const row = { noticed, target: 1.5, run: work.many }
    // The labels spell the sizes out, so they must change together with `MANY` and `FEW`: 200
    // chats of 62 messages are the 12,400.
    return [
      await compare({ ...row, measured: `${measured}, 200,000 stored`, floor: work.bare }),
      await compare({ ...row, measured: `${measured}, 200,000 beside 12,400`, floor: work.few }),
    ]
  }

  const opening = await step('account open to the list of 200 chats', 'the start', {
    many: async () => (await open(many)).data.close(),
    few: async () => (await open(few)).data.close(),
    // Opens and closes its connection in each run, as the two sides above do with the account.
    bare() {
      const db = openBare()
      const newest = db.prepare(NEWEST)
      const chats = db.prepare<[], { id: string }>('SELECT * FROM conversation').all()
      // At most 31 rows for each of the 200 chats, so no more than 6,200 messages are read however
      // many are stored.
      for (const { id } of chats) newest.all(id)
      db.close()
    },
  })

  const [large, small] = [await enter(many), await enter(few)]
  const db = openBare()
  // Prepared once, so the floors of the next two steps do not include preparing, while the floor
  // of opening does.
  const [older, insert, update] = [OLDER, INSERT, UPDATE].map((sql) => db.prepare<unknown[]>(sql))
  const paging = await step('an older page on the timeline', 'going through chats', {
    many: large.page,
    few: small.page,
    // `first` is the conversation as it was first loaded, so each run asks for the same page.
    bare: () => older.all(large.first.id, large.first.messages[0].ts),
  })

  let next = MANY
  const arriving = await step('an incoming message, announced and stored', 'lively chats', {
    many: large.receive,
    few: small.receive,
    bare: db.transaction(() => {
      // Taken before `next` is raised below, so chat and message come from the same number:
      // 200,000 belongs to `c0`.
      const convId = `c${next % CHATS}`
      const { id, text, ts, order } = largeAccountMessage(next++)
      insert.run(id, convId, text, text, ts, ts, ts, order?.dev, order?.seq)
      update.run(id, ts, convId)
    }),
  })

  db.close()
  // Both accounts must be closed before their files are removed.
  await Promise.all([large.close(), small.close()])
  await Promise.all([many.remove(), few.remove()])
  return [...opening, ...paging, ...arriving]
}

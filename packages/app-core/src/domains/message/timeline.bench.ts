/*
 * Times three things that a user waits for, each against bare SQL statements on a copy of the same
 * database: entering the account, taking in a message and loading an older page. In each
 * comparison `run` goes through the program and `floor` does only the database work. The first
 * comparison enters and leaves on every run, while the other two share one messenger that stays
 * entered.
 */
import { copyFileSync } from 'node:fs'
import Database from 'better-sqlite3-multiple-ciphers'
import { type BenchRow, compare } from '../../../../../tools/bench/compare.ts'
import {
  createLargeAccount,
  LARGE_ACCOUNT,
  largeAccountMessage,
} from '../../../../persistence/src/testing/large-account.ts'
import { selectCipher } from '../../../../platform-desktop/src/sql/cipher.ts'
import { isListedInConversationList } from '../conversation/index.ts'
import { createAccount } from './testing/account.ts'
import { createMessenger, type Messenger } from './testing/messenger.ts'

/**
 * Newest first. A row without an order falls back to its `ts`, and `~~` sorts after every hex
 * device id, so among equals a row without a device comes first.
 */
const ORDER = `coalesce(order_l, ts) DESC, coalesce(order_c, 0) DESC,
  coalesce(order_dev, '~~') DESC, coalesce(order_seq, 0) DESC`
const NEWEST = `SELECT * FROM message WHERE conv_id = ? ORDER BY ${ORDER} LIMIT 31`
const OLDER = `SELECT * FROM message WHERE conv_id = ? AND coalesce(order_l, ts) < ?
  ORDER BY ${ORDER} LIMIT 31`
const INSERT = `
  INSERT INTO message
    (id, conv_id, body, search_text, ts, created_at, order_l, order_c, order_dev, order_seq)
  VALUES (?, ?, ?, ?, ?, ?, ?, 0, ?, ?)`
const UPDATE =
  'UPDATE conversation SET last_msg_id = ?, last_ts = ?, unread = unread + 1 WHERE id = ?'

/** What the conversation list shows, in its order. */
function list({ state, prefs, conversationSessionId }: Messenger): unknown[] {
  const entries = state.snapshot().flatMap((conversation) => {
    const sessionId = conversationSessionId(conversation.id) ?? ''
    const visible = prefs.isConvVisible(sessionId)
    // The last message in memory is taken as the newest; an empty conversation counts as 0.
    const lastActiveAt = conversation.messages.at(-1)?.ts ?? 0
    return isListedInConversationList(conversation, { visible })
      ? [{ sessionId, lastActiveAt, conversation }]
      : []
  })
  return prefs.sortSessionsForList(entries)
}

/** 200 conversations with 200,000 messages, beside the bare statements on a copy of the file. */
export default async function bench(): Promise<BenchRow[]> {
  console.warn = () => {}
  const { accounts, file, key, remove } = await createLargeAccount()
  // Each side writes to its own file, so the rows that one adds never burden the other.
  copyFileSync(file, `${file}.copy`)
  const openBare = () => {
    const db = new Database(`${file}.copy`)
    selectCipher(db)
    db.exec(`PRAGMA key = "x'${key}'"`)
    db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON')
    return db
  }
  const enter = async () => {
    const person = createMessenger(createAccount(accounts, { now: Date.now() }))
    await person.enter(LARGE_ACCOUNT)
    return person
  }

  const opening = await compare({
    measured: 'signing in up to the list of 200 chats with 200,000 messages',
    noticed: 'the start of the program',
    target: 1.5,
    async run() {
      const person = await enter()
      if (list(person).length !== 200) throw new Error('the list is not whole')
      await person.leave()
    },
    floor() {
      const db = openBare()
      const newest = db.prepare(NEWEST)
      const chats = db.prepare<[], { id: string }>('SELECT * FROM conversation').all()
      for (const { id } of chats) newest.all(id)
      db.close()
    },
  })

  const { appendIncomingMessage, state, storage, leave } = await enter()
  const db = openBare()
  const insert = db.prepare(INSERT)
  const update = db.prepare(UPDATE)
  const older = db.prepare(OLDER)
  let notified = 0
  state.subscribe(() => notified++)
  // Both sides draw from this counter, so no message is made twice. It has already moved on when
  // the conversation is chosen: message 200,000 goes to 200,001 % 200, which is conversation 1.
  let next = 200_000

  const arriving = await compare({
    measured: 'an incoming message, shown and stored',
    noticed: 'catching up after a night',
    target: 1.5,
    async run() {
      const before = notified
      const message = largeAccountMessage(next++)
      const { order = { l: 0, c: 0, dev: '', seq: 0 } } = message
      appendIncomingMessage(`did:vq:${next % 200}`, { ...message, order })
      // The count has to rise within the call itself, before any wait, or the message was not
      // shown at once.
      if (notified === before) throw new Error('nobody was told')
      // An empty write, awaited so that the time covers storing too. This relies on `dbWrite`
      // doing its work in order.
      await accounts.dbWrite(async () => {})
    },
    floor() {
      const { id, text, ts, order } = largeAccountMessage(next++)
      const convId = `c${next % 200}`
      // `text` fills both body and search text, and `ts` also stands for the creation time and
      // `order_l`.
      insert.run(id, convId, text, text, ts, ts, ts, order?.dev, order?.seq)
      update.run(id, ts, convId)
    },
  })

  const shown = state.conversations
  const [{ id: convId, messages }] = shown
  const paging = await compare({
    measured: 'an older page, on the timeline',
    noticed: 'scrolling up',
    target: 1.5,
    async run() {
      // Puts back the conversations from before the first page was loaded, so that every run loads
      // the same page. This works because the state replaces its arrays and never changes them.
      state.conversations = shown
      await storage.loadOlderMessages(convId)
    },
    floor: () => older.all(convId, messages[0].ts),
  })
  db.close()
  await leave()
  await remove()
  return [opening, arriving, paging]
}

/*
 * Exercises the chat DAO on a test database: how conversations and messages are stored, paged,
 * replaced, searched, deleted and looked up. `scene` writes its conversations through the DAO and
 * returns the database, and the tests mostly read back through the DAO as well, so they compare
 * whole round trips. Plain SQL is used where a row has to hold older or damaged data. The last
 * test wraps the database to record query plans, so that a lost index fails here.
 */
import type { ChatMessage, Conversation } from '@quorl/app-core/domains/message'
import { describe, expect, it } from 'vitest'
import type { DesktopDatabase, SqlValue } from '../database/index.ts'
import { context, currentDatabase, dbWrite } from '../testing/database.ts'
import { createChatDao } from './chat.ts'
import { cursorOf, newestPage, unreadBeside } from './message-pages.ts'

const ALICE = 'did:vq:a11ce'
const DEVICE = 'd1'.repeat(16)

/** Frames of these tests: "file:ready:report.pdf", "video::", "video::+" for an album. */
const chats = createChatDao({
  dbWrite,
  ...context,
  // `file:ready:report.pdf` gives the type `file`, the MIME type `ready` and the name
  // `report.pdf`. An empty name becomes undefined, and `+` adds an empty `items` list. A text such
  // as `m1` does not match and is no media.
  parseMedia(text) {
    const [, mediaType, ready, name] = /^(\w+):(\w*):(.*)$/.exec(text) ?? []
    if (!mediaType) return null
    return { mediaType, mime: ready, name: name || undefined, items: name === '+' ? [] : undefined }
  },
  mediaFrameReady: ({ mime }) => mime === 'ready',
  mediaItemSize: () => 7,
})

const chat = (id: string, fields: Partial<Conversation> = {}): Conversation => ({
  id,
  did: ALICE,
  unread: 0,
  messages: [],
  ...fields,
})

const text = (id: string, ts: number, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  fromMe: false,
  text: id,
  ts,
  ...fields,
})

async function scene(...conversations: Conversation[]) {
  const db = await currentDatabase()
  for (const conversation of conversations) {
    await chats.upsertConversation(db, conversation, 1)
    for (const message of conversation.messages) {
      await chats.upsertMessage(db, conversation.id, message)
    }
  }
  return db
}

const storedIn = async (db: DesktopDatabase, id: string) =>
  (await chats.loadChats(db)).find((conversation) => conversation.id === id)?.messages

const idsOf = (messages: readonly { id: string }[] = []) => messages.map(({ id }) => id)

describe('conversations', () => {
  it('load with their newest page, the latest first, and the rest page by page', async () => {
    // The lengths stand on both sides of the page size: 31 messages leave `m0` for a second page,
    // 30 fill one exactly. The last times, 30 and 29, put `c2` before `c1`.
    const series = (name: string, length: number) =>
      Array.from({ length }, (_, i) => text(`${name}${i}`, i))
    const messages = series('m', 31)
    const db = await scene(
      chat('c1', { messages: series('n', 30), name: 'Alice', lastReadTs: 5, unread: 2 }),
      chat('c2', { messages, kind: 'group', did: '', groupId: 'g' }),
      chat('c3'),
    )
    const [newest, older, empty] = await chats.loadChats(db)
    expect([newest, older, empty].map(({ id, hasMore }) => [id, hasMore])).toEqual([
      ['c2', true],
      ['c1', false],
      ['c3', false],
    ])
    expect(newest).toMatchObject({ kind: 'group', did: '', groupId: 'g', lastReadTs: 0 })
    expect(older).toMatchObject({
      kind: 'direct',
      did: ALICE,
      name: 'Alice',
      lastReadTs: 5,
      unread: 2,
    })
    expect(idsOf(newest.messages)).toEqual(idsOf(messages.slice(1)))

    const page = await chats.loadOlderMessages(db, 'c2', cursorOf(newest.messages[0]))
    expect([idsOf(page.messages), page.hasMore]).toEqual([['m0'], false])
    // Unlike `loadChats`, the shells say that there is more for each chat, even for the empty
    // `c3`.
    const shells = await chats.loadConversationShells(db)
    expect(shells.map(({ id, hasMore }) => [id, hasMore])).toEqual([
      ['c2', true],
      ['c1', true],
      ['c3', true],
    ])
  })

  it('stand in the order of the senders clocks, local rows last', async () => {
    const at = (dev: string, seq: number) => ({ order: { l: 5, c: 1, dev, seq } })
    // `by-time` has no order, so its `ts` of 4 counts against the `l` of 5 of the others. These
    // tie on `l` and `c` and are sorted by device, then by `seq` as a number: 2 before 10, which
    // text would reverse. The `ts` of 9 does not move `a`, and `~~` sorts last.
    const expected = ['by-time', 'a', 'b2', 'b10', 'local']
    const db = await scene(
      chat('c1', {
        messages: [
          text('local', 1, at('~~', 1)),
          text('b10', 1, at('b', 10)),
          text('b2', 1, at('b', 2)),
          text('a', 9, at('a', 3)),
          text('by-time', 4),
        ],
      }),
    )
    const messages = (await storedIn(db, 'c1')) ?? []
    expect(idsOf(messages)).toEqual(expected)
    // With each message as cursor, exactly those before it must come back, so comparing `l` alone
    // would not do.
    for (const [index, message] of messages.entries()) {
      const page = await chats.loadOlderMessages(db, 'c1', cursorOf(message))
      expect(idsOf(page.messages)).toEqual(expected.slice(0, index))
    }
  })

  it.each([
    ['two', 2, 29],
    ['more than a page', 40, 5],
  ])('lose no message between pages where %s share a place', async (_, sharing, newer) => {
    // The 30 newest messages end amid those that share this order: 29 newer ones leave room for
    // one of two, 5 newer ones for 25 of 40. A cursor made of the order fields alone would skip
    // the rest. Ties are expected in the order of storing, as sorting by id would put `~10` before
    // `~2`.
    const order = { l: 5, c: 0, dev: DEVICE, seq: 7 }
    const messages = [
      text('oldest', 1),
      ...Array.from({ length: sharing }, (_, i) => text(`${DEVICE}:7~${i}`, 5, { order })),
      ...Array.from({ length: newer }, (_, i) => text(`newer${i}`, 10 + i)),
    ]
    const db = await scene(chat('c1', { messages }))
    const [first] = await chats.loadChats(db)
    const second = await chats.loadOlderMessages(db, 'c1', cursorOf(first.messages[0]))
    expect(idsOf([...second.messages, ...first.messages])).toEqual(idsOf(messages))
    expect([first.hasMore, second.hasMore]).toEqual([true, false])
  })

  it('keep their older mute until it is cleared', async () => {
    const db = await scene(chat('c1'))
    await chats.setConversationMutedRow(db, 'c1', true)
    // This conversation does not mention `muted`, so the upsert has to leave the mute alone while
    // it changes `unread`.
    await chats.upsertConversation(db, chat('c1', { unread: 3 }), 2)
    expect(await chats.loadConversationShells(db)).toMatchObject([{ muted: true, unread: 3 }])
  })
})

describe('a message', () => {
  // `Required` makes the compiler ask for a value here as soon as `ChatMessage` gains a field,
  // unless it is omitted by name. The NUL characters in the text and the `mediaSendSeq` of 0 must
  // survive storage too.
  const everything: Required<
    Omit<ChatMessage, 'progress' | 'mediaUri' | 'mediaUris' | 'pendingMediaUris'>
  > = {
    id: `${DEVICE}:7`,
    fromMe: true,
    text: '\0\0reply:{"text":"hi"}',
    ts: 5,
    order: { l: 5, c: 1, dev: DEVICE, seq: 7 },
    status: 'failed',
    error: 'ERR_NETWORK',
    sentSeq: 7,
    sentDev: DEVICE,
    system: true,
    undecryptable: true,
    senderDid: ALICE,
    senderSignPub: 'ab'.repeat(32),
    pseudonym: 'Fox',
    nonce: 'a1',
    reactions: { me: ['👍', '🎉'] },
    reactionTimes: { '👍 me': 7 },
    mediaSendSeq: 0,
    meeting: { kind: 'ended' },
    call: { result: 'missed' },
    editedAt: 6,
    edits: [{ text: 'before', ts: 5 }],
    editTimes: { a: 6 },
    linkPreview: { url: 'https://example.org' },
    originalText: '你好',
    translatedFrom: 'zh',
  }

  // Pending files are kept for own messages only, and the first of them also comes back as
  // `mediaUri`. A video keeps its `mediaUri`, an album does not. The strict comparison also fails
  // for a field that is present but undefined.
  it.each([
    ['with everything', everything, everything],
    ['with nothing', text('m1', 5), text('m1', 5)],
    [
      'with a file still to send',
      text('m1', 5, { fromMe: true, pendingMediaUris: ['file:///a'] }),
      text('m1', 5, { fromMe: true, pendingMediaUris: ['file:///a'], mediaUri: 'file:///a' }),
    ],
    [
      'that only claims to have one',
      text('m1', 5, { pendingMediaUris: ['file:///a'] }),
      text('m1', 5),
    ],
    [
      'with a video',
      text('m1', 5, { text: 'video::', mediaUri: 'file:///v' }),
      text('m1', 5, { text: 'video::', mediaUri: 'file:///v' }),
    ],
    [
      'with an album',
      text('m1', 5, { text: 'video::+', mediaUri: 'file:///v' }),
      text('m1', 5, { text: 'video::+' }),
    ],
  ])('%s comes back as it was', async (_, written, read) => {
    const db = await scene(chat('c1', { messages: [written] }))
    expect(await storedIn(db, 'c1')).toStrictEqual([read])
  })

  it('reads reactions of earlier builds, and leaves out what is none', async () => {
    const db = await scene(chat('c1', { messages: [text('m1', 1), text('m2', 2)] }))
    // A single text becomes a list of one, empty texts are dropped, and `c` and `d` vanish because
    // nothing usable is left. The cut JSON of `m2` costs its reactions, not the message.
    const stored = '{"a":"👍","b":["🎉",""],"c":3,"d":[]}'
    await db.runAsync("UPDATE message SET reactions = ? WHERE id = 'm1'", stored)
    await db.runAsync("UPDATE message SET reactions = '{cut' WHERE id = 'm2'")
    expect(await storedIn(db, 'c1')).toStrictEqual([
      text('m1', 1, { reactions: { a: ['👍'], b: ['🎉'] } }),
      text('m2', 2),
    ])
  })

  const id = `${DEVICE}:7`
  const ours = text(id, 1, { text: 'original' })
  // A known id may come again only from the same side. `c2` has the same peer as `c1`, so its copy
  // is accepted, but it changes the row in `c1` and adds none to `c2`. Another peer, another
  // direction or another named sender is refused, and the original text stays.
  it.each([
    ['again', 'c1', text(id, 1, { text: 'edited' }), true],
    ['again, for another conversation with the same peer', 'c2', text(id, 1), true],
    ['from another account', 'mallory', text(id, 1), false],
    ['as if it were an own one', 'c1', text(id, 1, { fromMe: true }), false],
    ['from another member', 'c1', text(id, 1, { senderDid: 'did:vq:b0b' }), false],
  ])('that comes %s', async (_, convId, second, stored) => {
    const first = { ...ours, senderDid: ALICE }
    const db = await scene(
      chat('c1', { messages: [first] }),
      chat('c2'),
      chat('mallory', { did: 'did:vq:baad' }),
    )
    expect(await chats.upsertMessage(db, convId, second)).toBe(stored)
    expect(await storedIn(db, 'c1')).toMatchObject([{ text: stored ? second.text : 'original' }])
    expect(await storedIn(db, convId === 'c1' ? 'c2' : convId)).toEqual([])
  })

  // In a group the sender decides, and a placeholder is already bound to its sender, although its
  // text could not be read.
  it.each([
    ['readable', {}],
    ['a placeholder', { undecryptable: true as const }],
  ])('of one member of a group is not replaced by another, while it is %s', async (_, fields) => {
    const first = text(id, 1, { senderDid: ALICE, ...fields })
    const db = await scene(chat('g', { kind: 'group', did: '', groupId: 'g', messages: [first] }))
    const forged = text(id, 1, { senderDid: 'did:vq:baad' })
    expect(await chats.upsertMessage(db, 'g', forged)).toBe(false)
    expect(await storedIn(db, 'g')).toStrictEqual([first])
  })

  it('is found by its id, also beside the message that holds it, and by its nonce', async () => {
    // The ids with `~` after the message's own id belong to it and are found along with it. `:70`
    // merely begins with the same characters and must stay out. `m3` is found through its nonce
    // `a1`.
    const messages = [id, `${id}~0a`, `${id}~f1`, `${DEVICE}:70`, 'm1'].map((each) => text(each, 1))
    const sealed = text('m3', 1, { nonce: 'a1' })
    const db = await scene(chat('c1', { messages: [...messages, sealed] }), chat('c2'))
    const found = await chats.findMessages(db, 'c1', [id, 'm1', 'm2', 'a1'])
    expect(idsOf(found).sort()).toEqual([id, `${id}~0a`, `${id}~f1`, 'm1', 'm3'].sort())
    expect(await chats.findMessages(db, 'c2', [id, 'a1'])).toEqual([])
  })

  it('takes the place of its placeholder, which did not know that it is an own one', async () => {
    // A readable message may not change from a peer's to an own one, but a placeholder may, and it
    // loses its `undecryptable` mark with that.
    const placeholder = text(id, 1, { text: '', undecryptable: true })
    const db = await scene(chat('c1', { messages: [placeholder] }))
    const opened = text(id, 1, { fromMe: true, status: 'sent' })
    expect(await chats.upsertMessage(db, 'c1', opened)).toBe(true)
    expect(await storedIn(db, 'c1')).toStrictEqual([opened])
  })
})

it('knows call records by their id, and refreshes the preview only while they are the last', async () => {
  const call = text('call:1', 1, { call: { result: 'missed' } })
  const db = await scene(chat('c1', { messages: [text('m0', 0), call] }))
  expect(await chats.hasMessage(db, 'call:1', ALICE)).toBe(true)
  expect(await chats.hasMessage(db, 'call:2', ALICE)).toBe(false)
  expect(await chats.loadCallRecord(db, 'call:2', ALICE)).toBeUndefined()
  expect(await chats.loadCallRecord(db, 'call:1', ALICE)).toEqual({
    convId: 'c1',
    peerDid: ALICE,
    message: call,
  })
  const preview = () => db.getFirstAsync('SELECT last_preview, last_ts FROM conversation')
  // `m0` is not the last message, so nothing changes, although the time 8 is later than the stored
  // 1.
  await chats.updateCallRecordPreview(db, 'c1', text('m0', 8))
  expect(await preview()).toEqual({ last_preview: 'call:1', last_ts: 1 })
  await chats.updateCallRecordPreview(db, 'c1', { ...call, text: 'answered', ts: 9 })
  expect(await preview()).toEqual({ last_preview: 'answered', last_ts: 9 })
})

it('deletes a conversation with its messages, and knows them where they come again', async () => {
  const db = await scene(chat('c1', { messages: [text('m1', 1), text('m2', 2)] }))
  await chats.deleteMessage(db, 'm1')
  expect(await chats.conversationHasMessages(db, 'c1')).toBe(true)
  await chats.deleteConversation(db, 'c1', ['unwritten'], ({ text }) => [`name of ${text}`])
  expect(await chats.conversationHasMessages(db, 'c1')).toBe(false)
  // `m1` is missing because it was deleted earlier: names are made only for messages that the
  // conversation still holds, and join those handed in.
  expect(await chats.deletedMessages(db)).toEqual(['unwritten', 'name of m2'])
})

describe('search', () => {
  const messages = [
    text('m1', 1, { text: 'Meet me at 100% "Café"' }),
    text('m2', 2, { text: 'media:5ec2e7 海边的日落 😀😀' }),
    text('m3', 3, { text: 'Meet me 海边', undecryptable: true }),
  ]

  // Blank queries find nothing, letter case is ignored, and a match may begin within a word. `%`
  // and `_` stand for themselves and are no wildcards, and a NUL in the query is passed over.
  // `5ec2e7` is part of the frame, not of the searched text. `m3` never turns up, because it is
  // marked undecryptable.
  it.each([
    ['  ', []],
    ['eet ME', ['m1']],
    ['% "caf', ['m1']],
    ['%', ['m1']],
    ['_', []],
    ['海边', ['m2']],
    ['海边的', ['m2']],
    ['😀😀', ['m2']],
    ['海边\0的', ['m2']],
    ['5ec2e7', []],
  ])('for %j finds %j', async (query, ids) => {
    const db = await scene(chat('c1', { messages }), chat('c2'))
    expect(idsOf(await chats.searchMessages(db, query))).toEqual(ids)
    expect(idsOf(await chats.searchMessages(db, query, 1, 'c1'))).toEqual(ids)
    expect(await chats.searchMessages(db, query, 1, 'c2')).toEqual([])
  })

  it('tells where a message was found', async () => {
    const db = await scene(chat('c1', { messages, name: 'Alice' }))
    expect(await chats.searchMessages(db, '日落')).toStrictEqual([
      {
        id: 'm2',
        convId: 'c1',
        peerDid: ALICE,
        convName: 'Alice',
        text: 'media:5ec2e7 海边的日落 😀😀',
        searchText: '海边的日落 😀😀',
        ts: 2,
        fromMe: false,
      },
    ])
  })
})

it('lists the files that were sent, the newest first', async () => {
  const own = (id: string, ts: number, frame: string, status: ChatMessage['status'] = 'sent') =>
    text(id, ts, { fromMe: true, text: frame, status })
  // Only `m1` and `m2` qualify: the others failed, have a frame that is not ready, are an image,
  // or came from the peer. `m2` has no name, so its MIME type `ready` is shown instead.
  const db = await scene(
    chat('c1', {
      messages: [
        own('m1', 1, 'file:ready:a.pdf'),
        own('m2', 2, 'file:ready:'),
        own('m3', 3, 'file:ready:c.pdf', 'failed'),
        own('m4', 4, 'file:broken:d.pdf'),
        own('m5', 5, 'image:ready:e.png'),
        text('m6', 6, { text: 'file:ready:f.pdf' }),
      ],
    }),
  )
  const files = await chats.recentSentFiles(db)
  expect(files.map(({ msgId, name, size }) => [msgId, name, size])).toEqual([
    ['m2', 'ready', 7],
    ['m1', 'a.pdf', 7],
  ])
  expect(await chats.recentSentFiles(db, 1)).toHaveLength(1)
})

it('knows whose device sent the last direct message', async () => {
  const order = (seq: number) => ({ order: { l: seq, c: 0, dev: DEVICE, seq } })
  const db = await scene(
    chat('c1', { messages: [text('m1', 1, order(1))] }),
    chat('c2', { messages: [text('m2', 2, order(2))], did: '', kind: 'group' }),
  )
  // `m2` is later, but it stands in a group, so the answer comes from `m1`.
  expect(await chats.peerDidBySenderDevice(db, DEVICE)).toBe(ALICE)
  expect(await chats.peerDidBySenderDevice(db, 'ff')).toBeNull()
  expect(await chats.peerDidBySenderDevice(db, '')).toBeNull()
})

it('never reads through all messages to find a few', async () => {
  const db = await scene(chat('c1', { messages: [text('m1', 1)] }))
  const plans: string[] = []
  const explained: DesktopDatabase = {
    ...db,
    // Asks for the plan with the same values first, then runs the query itself, so the DAO gets
    // real rows to go on with.
    async getAllAsync<Row>(sql: string, ...values: SqlValue[]) {
      const steps = await db.getAllAsync<{ detail: string }>(`EXPLAIN QUERY PLAN ${sql}`, ...values)
      plans.push(...steps.map(({ detail }) => detail))
      return db.getAllAsync<Row>(sql, ...values)
    },
    // Goes through the method above, so that queries for a single row are recorded as well.
    getFirstAsync: async <Row>(sql: string, ...values: SqlValue[]) =>
      (await explained.getAllAsync<Row>(sql, ...values))[0] ?? null,
  }
  await newestPage(explained, 'c1')
  await chats.loadOlderMessages(explained, 'c1', cursorOf(text('m1', 1)))
  await chats.recentSentFiles(explained)
  await chats.peerDidBySenderDevice(explained, DEVICE)
  await unreadBeside(explained, 'c1', { messages: [], hasMore: true }, 1)
  // Choosing by id and choosing by device and status need different indexes. The callback returns
  // the message as it is.
  for (const which of [{ id: 'm1' }, { sentBy: [DEVICE], statuses: ['sent'] }] as const) {
    await chats.changeMessages(explained, 'c1', which, (message) => message)
  }
  await chats.findMessages(explained, 'c1', ['m1'])
  // The steps stand in the order of the calls above, without those for lists of values, subqueries
  // and unions. `SEARCH` jumps to the matching rows, while a `SCAN message` without an index would
  // read the whole table. The one scan that is expected walks along `idx_msg_own`.
  expect(plans.filter((step) => !/json_each|SUBQUERY|BLOOM|COMPOUND|UNION/.test(step))).toEqual([
    'SEARCH message USING INDEX idx_msg_conv_order (conv_id=?)',
    'SEARCH message USING INDEX idx_msg_conv_order (conv_id=? AND <expr><?)',
    'SCAN message USING INDEX idx_msg_own',
    'SEARCH m USING COVERING INDEX idx_msg_device (order_dev=?)',
    'SEARCH c USING INDEX sqlite_autoindex_conversation_1 (id=?)',
    'SEARCH message USING INDEX idx_msg_conv_ts (conv_id=? AND ts>?)',
    'SEARCH message USING INDEX sqlite_autoindex_message_1 (id=?)',
    'SEARCH message USING INDEX idx_msg_status (conv_id=? AND sent_dev=? AND status=?)',
    'SEARCH message USING INDEX sqlite_autoindex_message_1 (id=?)',
    'SEARCH message USING INDEX sqlite_autoindex_message_1 (id>? AND id<?)',
    'SEARCH message USING INDEX idx_msg_nonce (<expr>=?)',
  ])
})

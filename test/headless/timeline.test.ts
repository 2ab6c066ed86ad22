/*
 * Calls the message functions of a signed-in Alice directly, with Bob's messages handed in as if
 * they had just arrived, and checks rows, unread counts, receipts, edits and reactions. `heldChat`
 * starts a chat, `acquainted` gives it a session, and `buried` stores 70 texts and restarts, so
 * that only the newest are loaded. What Alice sends is read back through `heard`, and `restart`
 * shows what was really stored. Times are offsets from `START`, and a text of `fromBob` is by
 * default as many milliseconds later as its number.
 */
import { sessionIdOf } from '@quorl/app-core/domains/conversation'
import { decodeEnvelope, type MessageEnvelope } from '@quorl/app-core/domains/message/chat/wire'
import { bytesToHex } from '@quorl/app-core/lib'
import { MSG_TYPE } from '@quorl/app-core/lib/proto'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { eventually, fillDisk } from './conversation.ts'
import {
  BOBS_DEVICE,
  fromBob,
  type HeldChat,
  heldChat,
  marksIn,
  restart,
  START,
} from './held-relay.ts'

const { EDIT, REACTION, READ } = MSG_TYPE
const EVE = `did:vq:${'e'.repeat(32)}`
const BOBS_PHONE = 'b1'.repeat(16)

/**
 * Each device numbers its own messages, so number 1 of the phone and number 1 of Bob's other
 * device are two different messages.
 */
const fromPhone = (seq: number, ts: number) => fromBob(seq, 'from the phone', ts, BOBS_PHONE)

/** They have a session, in which receipts can go, and an empty chat. */
async function acquainted(): Promise<HeldChat> {
  const alice = await heldChat()
  await alice.sent()
  alice.deleteMessageLocal(alice.convId, alice.rows()[0].id)
  return alice
}

/** The id of the message that an edit or a reaction is for. */
const targetOf = ({ anchorMsgId }: MessageEnvelope) =>
  anchorMsgId && `${bytesToHex(anchorMsgId.senderDeviceId)}:${anchorMsgId.senderSeq}`

/** What Bob's devices were told to have been read, in the order of the receipts. */
const told = ({ heard }: HeldChat) => heard(READ).map(marksIn)

/**
 * The whole list is compared, so a doubled receipt or a wrong order fails. One that goes out after
 * the first match is no longer noticed.
 */
const expectTold = (alice: HeldChat, ...marks: ReturnType<typeof marksIn>[]) =>
  eventually(async () => expect(told(alice)).toEqual(marks))

describe('a message from the peer', () => {
  it('is shown and counted once, live and by pull', async () => {
    const { appendIncomingMessage, conversation, bob } = await heldChat()
    expect(appendIncomingMessage(bob, fromBob(1))).toBe('accepted')
    // The id decides, not the text: the repeat is accepted but changes neither the row nor the
    // count.
    expect(appendIncomingMessage(bob, fromBob(1, 'not the same'))).toBe('accepted')
    expect(conversation()).toMatchObject({ unread: 1, messages: [{ text: 'text 1' }] })
    expect(conversation()?.messages).toHaveLength(1)
  })

  it('takes the place of its placeholder', async () => {
    const alice = await heldChat()
    const { appendIncomingMessage, appendUndecryptable, conversation, bob } = alice
    const { id, ts, order } = fromBob(1)
    appendUndecryptable(bob, { id, ts, order })
    appendIncomingMessage(bob, fromBob(2))
    // The placeholder counts as unread like any message, so the text that replaces it must leave
    // the count at 2.
    expect(conversation()).toMatchObject({ unread: 2, messages: [{ text: '' }, {}] })
    appendIncomingMessage(bob, fromBob(1))
    // A report of failure that comes after the text must not empty the row again.
    appendUndecryptable(bob, { id, ts })
    const shown = { unread: 2, messages: [{ text: 'text 1' }, { text: 'text 2' }] }
    expect(conversation()).toMatchObject(shown)
    expect((await restart(alice)).conversation()).toMatchObject(shown)
  })

  it('is refused from whom the user blocked, and leaves no trace', async () => {
    const first = await heldChat()
    first.net.state.accounts.get(first.did)?.blocks.set(EVE, START)
    // The block is set in the network's account record, and the restarted program has to take it
    // from there.
    const { appendIncomingMessage, snapshot } = await restart(first)
    expect(appendIncomingMessage(EVE, fromBob(1))).toBe('rejected')
    // The one conversation is Bob's; a second one would be the trace that Eve left.
    expect(snapshot()).toHaveLength(1)
  })

  it('that comes late is old news, and hides nothing that is stored around it', async () => {
    const first = await heldChat()
    for (let seq = 2; seq <= 62; seq++) first.appendIncomingMessage(first.bob, fromBob(seq))
    first.markRead(first.convId)

    const { appendIncomingMessage, conversation, loadOlderMessages, convId, bob } =
      await restart(first)
    // After the restart the newest 30 rows, 33 to 62, are loaded. If number 1 became the point
    // from which older pages are fetched, 2 to 32 would never appear. Its time lies before the
    // last read one, so it does not count as unread.
    appendIncomingMessage(bob, fromBob(1))
    expect(conversation()).toMatchObject({ unread: 0, hasMore: true })
    await loadOlderMessages(convId)
    await loadOlderMessages(convId)
    const seqs = conversation()?.messages.map(({ order }) => order?.seq)
    expect(seqs).toEqual(Array.from({ length: 62 }, (_, i) => i + 1))
  })

  it('brings a hidden conversation back, which an own one does not', async () => {
    const { appendIncomingMessage, appendSyncedSent, conversation, data, did, bob } =
      await heldChat()
    const { setHidden, isConvVisible } = data.prefs
    const chat = conversation()
    const sessionId = (chat && sessionIdOf(chat, did)) ?? ''
    setHidden(sessionId, true)
    // The sender is another device of the account itself, so this text arrives without bringing
    // the hidden conversation back.
    appendSyncedSent(bob, { ...fromBob(1, 'hi', START, 'aa'.repeat(16)), seq: 1 })
    expect(isConvVisible(sessionId)).toBe(false)
    appendIncomingMessage(bob, fromBob(1))
    expect(isConvVisible(sessionId)).toBe(true)
  })

  // The columns are: open, window focused, unread after the first text, and the numbers in the
  // receipts. A receipt covers all up to its number. In sight, the first text is confirmed at
  // once, which gives 1 and then 2. Behind other windows it counts as read, but Bob hears nothing
  // until `markRead` confirms both texts with 2.
  it.each([
    ['in sight', true, true, 0, [1, 2]],
    ['open behind other windows', true, false, 0, [2]],
    ['closed', false, true, 1, [2]],
  ])('in a conversation that is %s', async (_, isOpen, isForeground, unread, receipts) => {
    const alice = await acquainted()
    const { appendIncomingMessage, setActiveConversation, convId, window, conversation } = alice
    window.turn(isForeground)
    if (isOpen) setActiveConversation(convId)
    appendIncomingMessage(alice.bob, fromBob(1))
    expect(conversation()?.unread).toBe(unread)
    // Whatever went out for the first one is ahead of this.
    appendIncomingMessage(alice.bob, fromBob(2))
    alice.markRead(convId)
    await expectTold(alice, ...receipts.map((seq) => [{ deviceHex: BOBS_DEVICE, seq }]))
  })

  it('of an earlier build may be a reaction', async () => {
    const { appendIncomingMessage, rows, snapshot, bob } = await heldChat()
    appendIncomingMessage(bob, fromBob(1))
    const react = (seq: number, e: string) =>
      appendIncomingMessage(bob, fromBob(seq, `\0\0react:{"t":"${BOBS_DEVICE}:1","e":"${e}"}`))
    react(2, '👍')
    expect(rows()).toMatchObject([{ reactions: { [bob]: ['👍'] } }])
    // An empty emoji takes the reaction back, and the field goes with the last one.
    react(3, '')
    expect(rows()[0].reactions).toBeUndefined()
    // A reaction to a message that does not exist is accepted, but must not open a conversation
    // with its sender.
    expect(appendIncomingMessage(EVE, fromBob(4, '\0\0react:{"t":"x","e":"👍"}'))).toBe('accepted')
    expect(snapshot()).toHaveLength(1)
  })
})

it('shows what another device of the account wrote as sent, and ready for receipts', async () => {
  const { appendSyncedSent, markSentRead, rows, bob } = await heldChat()
  const device = 'aa'.repeat(16)
  const message = { ...fromBob(3, 'hi', START, device), seq: 3 }
  appendSyncedSent(bob, message)
  // The same message twice must still give a single row.
  appendSyncedSent(bob, message)
  const sent = { fromMe: true, text: 'hi', sentSeq: 3, sentDev: device }
  expect(rows()).toEqual([expect.objectContaining({ ...sent, status: 'sent' })])
  // The receipt names the device in capitals while the row has it in small letters, so the
  // comparison must ignore case.
  markSentRead(bob, [{ deviceHex: device.toUpperCase(), seq: 3 }])
  expect(rows()).toMatchObject([{ status: 'read' }])
})

describe('a conversation', () => {
  /** Three messages wait for Alice. */
  async function unread(): Promise<HeldChat> {
    const alice = await acquainted()
    for (const seq of [1, 2, 3]) alice.appendIncomingMessage(alice.bob, fromBob(seq))
    return alice
  }
  // One mark stands for everything up to its number from one device: reading 1, 2 and 3 gives a
  // single mark with 3.
  const upTo = (seq: number, deviceHex = BOBS_DEVICE) => [{ deviceHex, seq }]

  it('that is opened is read, and each device of the peer hears of it once', async () => {
    const alice = await unread()
    const { setActiveConversation, appendIncomingMessage, convId, conversation } = alice
    setActiveConversation(convId)
    // Opening the conversation again must not send the receipt for 3 a second time.
    setActiveConversation(convId)
    expect(conversation()).toMatchObject({ unread: 0, lastReadTs: START + 3 })
    // The phone's number 1 needs a mark of its own, although 3 is already confirmed for the other
    // device.
    appendIncomingMessage(alice.bob, fromPhone(1, START + 1000))
    await expectTold(alice, upTo(3), upTo(1, BOBS_PHONE))
  })

  it('can be read in silence, and be marked as unread again', async () => {
    const alice = await unread()
    const { appendIncomingMessage, markRead, markUnread, convId, conversation, bob } = alice
    markRead(convId, { sendReceipt: false })
    expect(conversation()).toMatchObject({ unread: 0 })
    expect(markUnread(convId)).toBe(true)
    // Marking as unread moves the read time to just before the newest text, from `START + 3` to
    // `START + 2`, so exactly one text counts again.
    expect(conversation()).toMatchObject({ unread: 1, lastReadTs: START + 2 })
    appendIncomingMessage(bob, fromBob(4))
    markRead(convId)
    // The silent reading of 1 to 3 left no receipt; the one for 4 is the first that Bob gets, and
    // it covers them too.
    await expectTold(alice, upTo(4))
  })

  it('is read in silence by who hides that', async () => {
    const first = await unread()
    Object.assign(first.net.state.accounts.get(first.did)?.privacy ?? {}, { hideReadReceipt: true })
    const alice = await restart(first)
    alice.markRead(alice.convId)
    expect(alice.conversation()?.unread).toBe(0)
    await alice.sent() // behind any receipt
    expect(told(alice)).toEqual([])
  })

  it('that is read while nobody can be told is confirmed later, as far as it was read', async () => {
    const alice = await unread()
    // Not awaited, so that the reading falls into the time without a connection.
    const connecting = alice.reconnect()
    alice.markRead(alice.convId)
    // Arrives after the reading and stays unread, so the receipt that is sent later must say 3,
    // not the newest number. The second reconnect must not repeat it.
    alice.appendIncomingMessage(alice.bob, fromBob(4))
    await connecting
    await alice.reconnect()
    await expectTold(alice, upTo(3))
  })

  it('is not read by an own text, however far its clock ran ahead', async () => {
    const first = await heldChat()
    // Eight hours ahead. If reading set the read time to that of this own text, Bob's next one at
    // `START + 1` would count as read already.
    const ahead = START + 8 * 3_600_000
    const device = 'aa'.repeat(16)
    first.appendSyncedSent(first.bob, { ...fromBob(1, 'hi', ahead, device), seq: 1 })
    const alice = await restart(first)
    alice.markRead(alice.convId)
    alice.appendIncomingMessage(alice.bob, fromBob(1))
    expect(alice.conversation()?.unread).toBe(1)
  })

  it('that is not there leaves none that is looked at', async () => {
    const { setActiveConversation, appendIncomingMessage, ...alice } = await unread()
    setActiveConversation(alice.convId)
    // An unknown id clears the active conversation. If the former one stayed active, the text that
    // follows would be read on arrival and unread would be 0.
    setActiveConversation('gone')
    expect(alice.activeConversationId()).toBeNull()
    appendIncomingMessage(alice.bob, fromBob(4))
    expect(alice.conversation()?.unread).toBe(1)
  })
})

describe('an edit', () => {
  it('changes an own text here and there, and keeps what stood before', async () => {
    const { sent, editMessage, convId, rows, clock, heard, deviceId } = await heldChat()
    // `sent` gives the sequence number, and device and number together make the id, in the form
    // that `targetOf` builds.
    const id = `${deviceId}:${await sent('one')}`
    clock.now = START + 2000
    expect(editMessage(convId, id, ' two ')).toBe(true)
    // The edit before was trimmed to 'two', so this one changes nothing and is refused, as is a
    // text that is blank once trimmed.
    expect(editMessage(convId, id, 'two')).toBe(false)
    expect(editMessage(convId, id, ' ')).toBe(false)
    clock.now = START + 3000
    editMessage(convId, id, 'three')
    // The history starts with the original text and its time, so two edits make three entries.
    const edits = [
      { text: 'one', ts: START },
      { text: 'two', ts: START + 2000 },
      { text: 'three', ts: START + 3000 },
    ]
    expect(rows()).toMatchObject([{ text: 'three', editedAt: START + 3000, edits }])
    await eventually(async () => {
      const changes = heard(EDIT).map((body) => decodeEnvelope(body))
      // Only the accepted edits go out, and both name the original message rather than the edit
      // before them.
      expect(changes.map(({ bodyInline }) => bodyInline)).toEqual(['two', 'three'])
      expect(changes.map(targetOf)).toEqual([id, id])
    })
  })

  it('comes from the author only, and the newest counts', async () => {
    const { appendIncomingMessage, applyIncomingEditByPeer, editMessage, convId, rows, bob } =
      await heldChat()
    const { id } = fromBob(1)
    const edit = (text: string, at: number, did = bob) =>
      applyIncomingEditByPeer(bob, id, text, START + at, { did })
    appendIncomingMessage(bob, fromBob(1))
    expect(editMessage(convId, id, 'not mine')).toBe(false)
    edit('forged', 5000, EVE)
    edit('third', 4000)
    // Comes last but was made at 3000, before the edit of 4000 that is already shown, so it must
    // not replace that.
    edit('second', 3000)
    expect(rows()).toMatchObject([{ text: 'third', editedAt: START + 4000 }])
    const preview = { url: 'https://a.example/', title: 'A' }
    // The same text with a link preview adds the preview only: the edit time stays at 4000, and
    // the history keeps its two entries, the original and 'third'.
    applyIncomingEditByPeer(bob, id, 'third', START + 6000, { did: bob }, preview)
    const previewed = { editedAt: START + 4000, linkPreview: preview, edits: [{}, {}] }
    expect(rows()).toMatchObject([previewed])
  })
})

it('finds a message whose id a stranger had taken first', async () => {
  const { appendIncomingMessage, applyIncomingEditByPeer, applyIncomingReaction, rows, bob } =
    await heldChat()
  const { id } = fromBob(1)
  // The row is stored under an id with a suffix, while Bob's edit and reaction name the plain id
  // and still have to reach it.
  appendIncomingMessage(bob, { ...fromBob(1), id: `${id}~b0b` })
  applyIncomingEditByPeer(bob, id, 'edited', START + 2000, { did: bob })
  applyIncomingReaction(bob, id, bob, '👍', 'add')
  expect(rows()).toMatchObject([{ text: 'edited', reactions: { [bob]: ['👍'] } }])
})

it('adds a reaction and takes it back, on both sides', async () => {
  const { appendIncomingMessage, applyIncomingReaction, sendReaction, convId, rows, bob, heard } =
    await heldChat()
  const { id } = fromBob(1)
  appendIncomingMessage(bob, fromBob(1))
  applyIncomingReaction(bob, id, bob, '🎉', 'add')
  // Adding the same emoji twice leaves it there once.
  applyIncomingReaction(bob, id, bob, '🎉', 'add')
  expect(sendReaction(convId, id, '👍')).toBe(true)
  expect(rows()[0].reactions).toEqual({ [bob]: ['🎉'], me: ['👍'] })
  // The same emoji again takes the own reaction back, and the result is false. Both steps go out,
  // the first as op 1 and the second as op 2.
  expect(sendReaction(convId, id, '👍')).toBe(false)
  applyIncomingReaction(bob, id, bob, '🎉', 'remove')
  // With the last reaction the whole field goes, instead of an empty object staying behind.
  expect(rows()[0].reactions).toBeUndefined()
  await eventually(async () => {
    const changes = heard(REACTION).map((body) => decodeEnvelope(body))
    expect(changes.map(({ reaction }) => reaction)).toMatchObject([
      { emoji: '👍', op: 1 },
      { emoji: '👍', op: 2 },
    ])
    expect(changes.map(targetOf)).toEqual([id, id])
  })
})

describe('above the loaded rows', () => {
  /** The next run of a program in which 70 unread texts have come after whatever it did first. */
  async function buried(first: (alice: HeldChat) => unknown = () => {}): Promise<HeldChat> {
    const alice = await acquainted()
    await first(alice)
    for (let seq = 1; seq <= 70; seq++) alice.appendIncomingMessage(alice.bob, fromBob(seq))
    return restart(alice)
  }

  async function allRows({ conversation, loadOlderMessages, convId, rows }: HeldChat) {
    while (conversation()?.hasMore) await loadOlderMessages(convId)
    return rows()
  }

  it('unread texts count once, however many pages are loaded', async () => {
    const alice = await buried()
    expect(alice.conversation()).toMatchObject({ unread: 70, messages: { length: 30 } })
    await alice.loadOlderMessages(alice.convId)
    // Numbers 1 and 20 are among the 70 already, loaded or not, so only 71 raises the count.
    for (const seq of [1, 20, 71]) alice.appendIncomingMessage(alice.bob, fromBob(seq))
    expect(alice.conversation()?.unread).toBe(71)
  })

  it('unread texts are read with the others, and their senders are told', async () => {
    // The phone's text is older than the 70 and not loaded after the restart, so its mark has to
    // come from the store. One receipt carries the marks of both devices.
    const alice = await buried(({ appendIncomingMessage, bob }) =>
      appendIncomingMessage(bob, fromPhone(9, START - 100)),
    )
    alice.markRead(alice.convId)
    await expectTold(alice, [
      { deviceHex: BOBS_PHONE, seq: 9 },
      { deviceHex: BOBS_DEVICE, seq: 70 },
    ])
    expect((await restart(alice)).conversation()?.unread).toBe(0)
  })

  it('a text that comes late hides nothing that is stored below it', async () => {
    const alice = await buried()
    // This becomes the oldest row in memory, above number 41. If older pages were fetched from its
    // time on, numbers 1 to 40 would be lost to view.
    alice.appendIncomingMessage(alice.bob, fromPhone(9, START - 100))
    expect(alice.conversation()?.unread).toBe(71)
    expect(await allRows(alice)).toHaveLength(71)
  })

  // The time, as an offset from `START`, and the index expected in the end. At 30 the text has the
  // same time as Bob's number 30 and comes after it, behind 30 rows, so at index 30. At -100 it is
  // the oldest, so at index 0.
  it.each([
    ['within it', 30, 30],
    ['above all that is stored', -100, 0],
  ])('a text shows that comes while a page is on the way: %s', async (_, ts, place) => {
    const alice = await buried()
    if (place === 0) await alice.loadOlderMessages(alice.convId)
    // Awaited only after the late text is in, so the page arrives at rows that have changed since
    // it was asked for.
    const page = alice.loadOlderMessages(alice.convId)
    const late = fromPhone(9, START + ts)
    alice.appendIncomingMessage(alice.bob, late)
    await page
    const ids = (await allRows(alice)).map(({ id }) => id)
    const shown = [ids.length, ids.indexOf(late.id), alice.conversation()?.unread]
    expect(shown).toEqual([71, place, 71])
  })

  it.each(['read', 'own'])(
    'a text that is %s shows that comes while its page is on the way',
    async (kind) => {
      const alice = await buried()
      const late = fromPhone(9, START + 30)
      // With everything read, the late text adds nothing to the unread count in either case. It
      // must still get its place, at index 30 behind the text of the same time.
      alice.markRead(alice.convId)
      const page = alice.loadOlderMessages(alice.convId)
      if (kind === 'own') alice.appendSyncedSent(alice.bob, { ...late, seq: 9 })
      else alice.appendIncomingMessage(alice.bob, late)
      await page
      const ids = (await allRows(alice)).map(({ id }) => id)
      expect([ids.length, ids.indexOf(late.id)]).toEqual([71, 30])
    },
  )

  it('a row is raised by the receipts that confirm it', async () => {
    const seqs: number[] = []
    // These four are sent before the 70 texts, so after the restart their rows are not loaded and
    // the receipts must change them in the store.
    const alice = await buried(async ({ sent }) => {
      for (const text of '1234') seqs.push(await sent(text))
    })
    const { bob, deviceId: deviceHex } = alice
    alice.markSentRead(bob, [{ deviceHex, seq: seqs[0] }])
    // A range with equal ends refuses just one number. Delivery is confirmed up to the third, so
    // the second stays 'sent' because it was refused, and the fourth because it lies above the
    // mark.
    const refused = { [deviceHex]: [[seqs[1], seqs[1]] satisfies [number, number]] }
    alice.markSentDelivered(bob, [{ deviceHex, seq: seqs[2] }], refused)
    const own = (await allRows(await restart(alice))).filter(({ fromMe }) => fromMe)
    expect(own.map(({ status }) => status)).toEqual(['read', 'sent', 'delivered', 'sent'])
  })

  it.each([
    ['at rest', false],
    ['while its page is on the way', true],
  ])('a row is edited by its author alone, and reacted to: %s', async (_, isLoading) => {
    let seq = 0
    const alice = await buried(async ({ sent }) => {
      seq = await sent('mine')
    })
    const { applyIncomingEditByPeer, bob, deviceId } = alice
    const { id } = fromBob(20)
    // Not awaited, so that the edits and the reaction meet a page that is still being read.
    if (isLoading) void alice.loadOlderMessages(alice.convId)
    applyIncomingEditByPeer(bob, id, 'better', START + 2000, { did: bob })
    // Names Alice's own message as its target, but comes from Bob, so 'mine' has to stay.
    applyIncomingEditByPeer(bob, `${deviceId}:${seq}`, 'forged', START + 2000, { did: bob })
    alice.applyIncomingReaction(bob, id, bob, '👍', 'add')
    await alice.data.messages.flushWrites()

    const changed = { text: 'better', edits: { length: 2 }, reactions: { [bob]: ['👍'] } }
    // Checked first in the running program and then after a restart, since a change might reach
    // only the memory or only the store.
    for (const rows of [await allRows(alice), await allRows(await restart(alice))]) {
      expect(rows[0]).toMatchObject({ fromMe: true, text: 'mine' })
      expect(rows.find((row) => row.id === id)).toMatchObject(changed)
    }
  })
})

describe('on a full disk', () => {
  async function withoutRoom() {
    const alice = await heldChat()
    return { ...alice, ...(await fillDisk(alice.data, 'message')) }
  }

  it('rows are known not to be written, and are in their latest form once there is room', async () => {
    const alice = await withoutRoom()
    const { data, makeRoom, bob } = alice
    const { flushWrites } = data.messages
    for (const seq of [1, 2, 3]) alice.appendIncomingMessage(bob, fromBob(seq))
    // False tells that some rows are still unwritten; they are kept for another try.
    expect(await flushWrites()).toBe(false)
    alice.applyIncomingEditByPeer(bob, fromBob(2).id, 'better', START + 2000, { did: bob })
    // Numbers 2 and 3 change while their rows still wait to be written. The later write must store
    // number 2 as edited and must not bring number 3 back.
    alice.deleteMessageLocal(alice.convId, fromBob(3).id)
    expect(await flushWrites()).toBe(false)

    await makeRoom()
    expect(await flushWrites()).toBe(true)
    const { rows } = await restart(alice)
    expect(rows().map(({ text }) => text)).toEqual(['text 1', 'better'])
  })

  it('rows that had to be left are written although nothing else happens', async () => {
    const { appendIncomingMessage, data, makeRoom, convId, bob } = await withoutRoom()
    // Only these two timer functions are faked, so the pending retry can be set off by hand while
    // promises go on as usual.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    appendIncomingMessage(bob, fromBob(1))
    await data.messages.flushWrites()
    await makeRoom()
    vi.runOnlyPendingTimers()
    const db = data.messages.persistable()
    expect(db && (await data.chats.hasMessage(db, fromBob(1).id, convId))).toBe(true)
  })

  it('the rows of a conversation are given up that was deleted meanwhile', async () => {
    const alice = await withoutRoom()
    const { flushWrites } = alice.data.messages
    alice.appendIncomingMessage(alice.bob, fromBob(1))
    alice.removeConversation(alice.convId)
    await eventually(async () => expect(alice.conversation()).toBeUndefined())
    await flushWrites()
    // If the row of the removed conversation were kept for another try, flushing would go on
    // returning false.
    expect(await flushWrites()).toBe(true)
  })
})

/*
 * Sends texts and pictures from a chat whose relay holds every attempt until the test answers it
 * with ack or fail, and checks the rows shown, the queue kept on disk and what was tried. A sent
 * text gets a local row and a queue entry; an attempt gives it a number, and the acknowledgement
 * renames its row after device and number. Restarts carry on from the state of the program before,
 * so they show what the disk alone preserves. Time is a variable that the tests move, and attempts
 * are counted from 0 anew in each started program.
 */
import { frameMedia, suffixedRowId } from '@quorl/app-core/domains/message'
import { describe, expect, it } from 'vitest'
import { immortal, type Life, mortal } from '../../packages/app-core/src/storage/testing/life.ts'
import { eventually, fillDisk } from './conversation.ts'
import { BOBS_DEVICE, fromBob, type HeldChat, heldChat, restart, START } from './held-relay.ts'

/**
 * Failing with this ends a text for good: its row turns to 'failed' and the next text may leave.
 * Other errors here, such as 'offline', leave it in the queue with a higher retry count.
 */
const GIVEN_UP = 'ERR_CALL_NOT_ALLOWED'

/** From a device whose clock runs a minute ahead. */
const AHEAD = {
  ...fromBob(1, 'hi'),
  order: { l: START + 60_000, c: 4, dev: BOBS_DEVICE, seq: 1 },
}

/** Her program starts again, and can write so many more rows once it is doomed. */
async function doomed(before: HeldChat, writes: number) {
  // The count must not start while the program is still starting, so the restart runs on an
  // immortal life and doom() swaps in the mortal one. That works because the life handed over
  // looks up fate at each call. Writes other than 'rows' are passed on as reads, so that they do
  // not use up the count.
  const { life: end, death } = mortal(writes)
  let fate = immortal
  const life: Life = {
    read: (make) => fate.read(make),
    write: (what, make) => (what === 'rows' ? fate.write(what, make) : fate.read(make)),
  }
  const dying = await restart(before, { life })
  const doom = () => {
    fate = end
  }
  return { dying, doom, death }
}

/**
 * Each line is a tuple of row id, text and status, in the order in which the rows stand. A
 * received message has undefined as its status.
 */
const statuses = ({ lines }: HeldChat) => lines().map(([, , status]) => status)

/** "one" has failed, and its next attempt is a second away. */
async function waiting() {
  const alice = await heldChat()
  alice.sendMessage(alice.convId, 'one')
  ;(await alice.attempt(0)).fail('offline')
  // The failure has to be in the queue before a test goes on, or it would race with what the test
  // does next. The pattern also demands exactly one entry. As 'one' has used up attempt 0, tests
  // that go on in this run count from attempt(1).
  await eventually(async () => expect(await alice.queue()).toMatchObject([{ retry: 1 }]))
  return alice
}

describe('a text', () => {
  // The text is trimmed, and one of nothing but white space makes no row and uses up no local
  // number: the two rows that remain have consecutive ones, although a blank text was sent between
  // them.
  it('is there at once, and keeps its place when it is acknowledged', async () => {
    const { sendMessage, convId, lines, rows, attempt, deviceId } = await heldChat()
    sendMessage(convId, '  hello\n')
    sendMessage(convId, ' \n')
    sendMessage(convId, 'again')
    const [id, next] = rows().map((row) => row.id)
    expect(lines()).toEqual([
      [id, 'hello', 'sending'],
      [next, 'again', 'sending'],
    ])
    const sequences = [id, next].map((local) => Number(local.split('-')[1]))
    expect(sequences[1]).toBe(sequences[0] + 1)
    // Until it leaves, a text is ordered by the clock at writing, with '~~' in place of a device
    // and its local number as the sequence. The acknowledgement changes the row's id, but must not
    // move it.
    expect(rows()[0].order).toEqual({ l: START, c: 0, dev: '~~', seq: sequences[0] })

    const { seq, ack } = await attempt(0)
    ack()
    await eventually(async () =>
      expect(lines()[0]).toEqual([`${deviceId}:${seq}`, 'hello', 'sent']),
    )
    expect(lines()[1]).toEqual([next, 'again', 'sending'])
  })

  // Others know the text only by device and number, while its row still has the local id. Reaction
  // and edit must find it nevertheless, and the acknowledgement that comes last must not put the
  // old 'helo' back.
  it('takes what others make of it before its own answer has come', async () => {
    const chat = await heldChat()
    chat.sendMessage(chat.convId, 'helo')
    const { seq, ack } = await chat.attempt(0)
    const id = `${chat.deviceId}:${seq}`
    chat.applyIncomingReaction(chat.bob, id, chat.bob, '👍', 'add')
    chat.applyIncomingEditByPeer(chat.bob, id, 'hello', START + 1, { did: chat.did })
    ack()
    await eventually(async () =>
      expect(chat.rows()).toMatchObject([
        { id, text: 'hello', status: 'sent', reactions: { [chat.bob]: ['👍'] } },
      ]),
    )
  })

  // By the clock alone 'hello' would stand above 'hi', which claims to be 60 seconds later. A new
  // text has to be ordered after the last row, whatever the clock says.
  it('stands below what a device has written whose clock runs ahead', async () => {
    const { sendMessage, appendIncomingMessage, convId, rows, bob } = await heldChat()
    appendIncomingMessage(bob, AHEAD)
    sendMessage(convId, 'hello')
    expect(rows().map(({ text }) => text)).toEqual(['hi', 'hello'])
  })

  it('stands below the one from before a restart, while that clock is still ahead', async () => {
    const first = await heldChat()
    first.appendIncomingMessage(first.bob, AHEAD)
    await first.sent()

    const { sendMessage, convId, rows } = await restart(first)
    sendMessage(convId, 'later')
    expect(rows().map(({ text }) => text)).toEqual(['hi', 'hello', 'later'])
  })

  // The order follows the time of leaving, but stays between the row above (3000) and the time of
  // writing (9000). Leaving at 5000 gives 5000; leaving at 2000 gives 3000, since it may not pass
  // 'hi'; leaving at 12,000 gives 9000, since it may not move down either.
  it.each([
    ['goes back to the clock that it left with', 5000, 5000],
    ['goes back no further than the row above', 2000, 3000],
    ['stays when it leaves later than it was written', 12_000, 9000],
  ])('has an order that %s', async (_, leftAt, stands) => {
    const { sendMessage, appendIncomingMessage, convId, rows, attempt, clock, bob } =
      await heldChat()
    appendIncomingMessage(bob, fromBob(1, 'hi', START + 3000))
    clock.now = START + 9000
    sendMessage(convId, 'hello')
    clock.now = START + leftAt
    await attempt(0)
    const order = { l: START + stands, c: 0 }
    expect(rows()).toMatchObject([{ text: 'hi' }, { text: 'hello', order }])
  })

  // The own copy arrives under device and number while the row still has its local id. Both must
  // be recognised as the same text, or the acknowledgement would leave 'hello' there twice.
  it('is one row, even if the own copy is faster than the acknowledgement', async () => {
    const { sendMessage, appendSyncedSent, convId, lines, attempt, deviceId, bob } =
      await heldChat()
    sendMessage(convId, 'hello')
    const { seq, ack } = await attempt(0)
    appendSyncedSent(bob, { ...fromBob(seq, 'hello', START + 1, deviceId), seq })
    ack()
    await eventually(async () => expect(lines()).toEqual([[`${deviceId}:${seq}`, 'hello', 'sent']]))
  })

  // Here the same id comes from the peer, with another text. The forged message keeps the plain
  // id, and the own row gets one with a suffix after '~', so neither replaces the other. Compare
  // the own copy above, which has to merge.
  it('is not taken for a message that the peer forged in its name', async () => {
    const { sendMessage, appendIncomingMessage, convId, lines, attempt, deviceId, bob } =
      await heldChat()
    sendMessage(convId, 'hello')
    const { seq, ack } = await attempt(0)
    appendIncomingMessage(bob, fromBob(seq, 'forged', START + 1, deviceId))
    ack()
    await eventually(async () =>
      expect(lines()).toEqual([
        [expect.stringContaining(`${deviceId}:${seq}~`), 'hello', 'sent'],
        [`${deviceId}:${seq}`, 'forged', undefined],
      ]),
    )
  })

  // Each round allows one more row write than the last: 0, 1, 2 and so on. The loop ends with the
  // first round that the program survives, so that every point at which it can die between two row
  // writes has had its turn.
  it('is confirmed by its receipt, wherever the program died while it left', async () => {
    let last = await heldChat()
    for (let writes = 0, hasDied = true; hasDied; writes++) {
      const { dying, doom, death } = await doomed(last, writes)
      doom()
      hasDied = false
      const ended = death.then(() => {
        hasDied = true
      })
      dying.sendMessage(dying.convId, 'hello')
      await eventually(async () => expect(hasDied || dying.tried().length > 0).toBe(true))
      // A dead program may not get to the end of its writes, so its death counts as an end too.
      // Without the race the loop could hang here.
      await Promise.race([ended, dying.data.messages.flushWrites()])
      await dying.kill()

      // The first screen never comes, so this program sends nothing by itself. The status
      // 'delivered' can then only be the work of the receipt, applied to what the dead program
      // left on disk.
      last = await restart(dying, { firstScreen: new Promise(() => {}) })
      // If it died before anything left, there is no number that a receipt could name, and nothing
      // to check in this round.
      if (dying.tried().length > 0) {
        const { seq } = await dying.attempt(0)
        last.markSentDelivered(last.bob, [{ deviceHex: last.deviceId, seq }])
        expect(statuses(last), `after ${writes} rows`).toEqual(['delivered'])
      }
      // The next round expects exactly one status, so the rows of this one have to go.
      for (const { id } of last.rows()) last.deleteMessageLocal(last.convId, id)
    }
  })

  // Doom falls between the attempt and its acknowledgement, so the single write allowed is the
  // first that the acknowledgement makes. It has to be enough: after the restart the queue empties
  // without the test answering another attempt, and the row has its final id.
  it('survives a program that ends after the first write of its acknowledgement', async () => {
    const { dying: alice, doom, death } = await doomed(await heldChat(), 1)
    alice.sendMessage(alice.convId, 'hello')
    const { seq, ack } = await alice.attempt(0)
    doom()
    ack()
    await death
    await alice.kill()

    alice.clock.now += 1000
    const { lines, queue, deviceId } = await restart(alice)
    await eventually(async () => expect(await queue()).toEqual([]))
    expect(lines()).toEqual([[`${deviceId}:${seq}`, 'hello', 'sent']])
  })

  // The row says 'sent' in memory, but the disk could not take that. The queue entry must
  // therefore outlive the acknowledgement, and the restart sends the text again. It does so under
  // the same number, which makes it the same row in the end and not a second one.
  it('stays on the disk that had no room for its acknowledgement', async () => {
    const alice = await heldChat()
    alice.sendMessage(alice.convId, 'hello')
    const { seq, ack } = await alice.attempt(0)
    await fillDisk(alice.data, 'message')
    ack()
    await eventually(async () => expect(alice.lines()[0][2]).toBe('sent'))

    alice.clock.now += 1000
    const { attempt, lines, queue, deviceId } = await restart(alice)
    const again = await attempt(0)
    expect(again).toMatchObject({ text: 'hello', seq })
    again.ack()
    await eventually(async () => expect(await queue()).toEqual([]))
    expect(lines()).toEqual([[`${deviceId}:${seq}`, 'hello', 'sent']])
  })

  // With no room for the message itself, the queue entry is the only copy on disk, and the next
  // start has to restore the row from it. A deletion must remove that entry as well, or the text
  // would come back; then no attempt follows, and none is awaited.
  it.each([
    ['comes back with the next start', false],
    ['stays away where it was deleted since', true],
  ])('that the disk had room for in the queue alone %s', async (_, isDeleted) => {
    const alice = await heldChat()
    await fillDisk(alice.data, 'message')
    alice.sendMessage(alice.convId, 'hello')
    const { seq, ack } = await alice.attempt(0)
    ack()
    await eventually(async () => expect(alice.lines()[0][2]).toBe('sent'))
    if (isDeleted) alice.deleteMessageLocal(alice.convId, alice.rows()[0].id)

    alice.clock.now += 1000
    const { attempt, lines, queue, deviceId } = await restart(alice)
    if (!isDeleted) (await attempt(0)).ack()
    await eventually(async () => expect(await queue()).toEqual([]))
    expect(lines()).toEqual(isDeleted ? [] : [[`${deviceId}:${seq}`, 'hello', 'sent']])
  })

  // Tries before the first screen count as failures in the queue, but do not reach the relay,
  // which is why the first real attempt is still attempt(0). The clock moves on first, so that the
  // second of waiting is over when the gate opens.
  it('that was written before messages may pass leaves once they do', async () => {
    const { promise: firstScreen, resolve: start } = Promise.withResolvers<void>()
    const { sendMessage, convId, lines, queue, clock, attempt } = await restart(await heldChat(), {
      firstScreen,
    })
    sendMessage(convId, 'hello')
    await eventually(async () => expect(await queue()).toMatchObject([{ retry: 1 }]))
    expect(lines()[0][2]).toBe('sending')
    clock.now += 1000
    start()
    expect(await attempt(0)).toMatchObject({ text: 'hello' })
  })

  // A text that left without a queue entry would be forgotten if the program ended before the
  // answer. So it fails at once, with the disk's error on its row, and nothing is tried.
  it('without a place in the queue does not leave', async () => {
    const alice = await heldChat()
    await fillDisk(alice.data, 'outbox')
    alice.sendMessage(alice.convId, 'hello')
    await eventually(async () => expect(statuses(alice)).toEqual(['failed']))
    expect([alice.tried(), alice.rows()[0].error]).toEqual([
      [],
      expect.stringContaining('disk is full'),
    ])
  })

  // The resent text keeps its number and its place above 'and more', although its time becomes
  // that of the resending. The old error is cleared at once, not when the acknowledgement comes.
  it('that failed is sent again under its number, at its place', async () => {
    const { sendMessage, resend, convId, lines, rows, clock, attempt, deviceId } = await heldChat()
    sendMessage(convId, 'hello')
    sendMessage(convId, 'and more')
    const { seq, fail } = await attempt(0)
    fail(GIVEN_UP)
    ;(await attempt(1)).ack()
    await eventually(async () => expect(lines()[1][2]).toBe('sent'))
    expect(rows()[0]).toMatchObject({ status: 'failed', error: GIVEN_UP })
    clock.now += 5000
    const resent = resend(convId, rows()[0].id)
    expect(rows()[0]).toMatchObject({ status: 'sending', ts: clock.now, error: undefined })
    const again = await attempt(2)
    expect(again).toMatchObject({ text: 'hello', seq })
    again.ack()
    await resent
    expect(lines()[0]).toEqual([`${deviceId}:${seq}`, 'hello', 'sent'])
  })

  // The deletion comes while the attempt is still open. Its late acknowledgement must neither
  // bring the row back nor block the queue, which the second text shows by leaving and being the
  // only row at the end.
  it('that waits is deleted here and in the queue, whatever becomes of it', async () => {
    const { sendMessage, deleteMessageLocal, convId, lines, rows, attempt, queue } =
      await heldChat()
    sendMessage(convId, 'hello')
    const { ack } = await attempt(0)
    expect(await queue()).toMatchObject([{ id: rows()[0].id }])
    deleteMessageLocal(convId, rows()[0].id)
    expect(await queue()).toEqual([])
    ack()
    sendMessage(convId, 'and more')
    ;(await attempt(1)).ack()
    await eventually(async () => expect(await queue()).toEqual([]))
    expect(lines().map(([, text]) => text)).toEqual(['and more'])
  })

  // The store gives no answer at all here, so the queue entry has to go without waiting for one.
  it('that waits goes with its chat, also while the store is silent', async () => {
    const { net, removeConversation, convId, queue } = await waiting()
    net.faults.on({ path: '/v1/messages' }, 'silent')
    removeConversation(convId)
    await eventually(async () => expect(await queue()).toEqual([]))
  })

  // While transfers are held, a try that is due still raises the count from 1 to 2, but nothing
  // reaches the relay: 'hello' was tried just once.
  it('is not tried again while the account sends nothing', async () => {
    const { sendMessage, convId, attempt, tried, queue, data, clock } = await heldChat()
    sendMessage(convId, 'hello')
    ;(await attempt(0)).fail('offline')
    await eventually(async () => expect(await queue()).toMatchObject([{ retry: 1 }]))
    data.transfers.hold()
    // The next attempt comes by the timer that the failed one has set.
    clock.now += 1000
    await eventually(async () => expect(await queue()).toMatchObject([{ retry: 2 }]))
    expect(tried()).toEqual(['hello'])
  })
})

describe('a text whose chat is deleted as it is about to leave, and begins anew,', () => {
  // Compared by identity below: the cases that use this very array begin with a fresh chat, and
  // the one with an empty list begins with 'one' waiting after its failure.
  const last = ['so', 'bye']
  // Deleting a chat does not call back texts that are on their way for the first time: 'so' and
  // 'bye' still leave. A text that was deleted by itself stays, and so does one that had failed
  // before; in that case 'one' in the list is only the earlier attempt.
  it.each([
    ['leaves', last, [...last, 'hello again']],
    ['stays here that was deleted by itself', last, ['so', 'hello again']],
    ['stays here that had failed before', [], ['one', 'hello again']],
  ])('%s', async (what, texts, expected) => {
    const alice = texts === last ? await heldChat() : await waiting()
    const { net, convId, bob, rows, clock, attempt, tried, queue, snapshot } = alice
    function before(): void {
      if (what.includes('by itself')) alice.deleteMessageLocal(convId, rows()[1].id)
      clock.now += 1
      alice.removeConversation(convId)
    }
    // The hook runs when the devices are asked for, which is after the text was picked for sending
    // and before it leaves. That is the one moment this test is about, hence the single hit.
    const asked = net.faults.on({ path: '/v1/devices', times: 1 }, { before })
    clock.now += 1000
    for (const text of texts) alice.sendMessage(convId, text)
    await eventually(async () => expect([asked.hits, snapshot()]).toEqual([1, []]))

    alice.sendMessage(alice.addConversation(bob), 'hello again')
    for (const index of expected.keys()) (await attempt(index)).ack()
    expect(tried()).toEqual(expected)
    await eventually(async () => expect(await queue()).toEqual([]))
    expect(snapshot()).toMatchObject([{ messages: [{ text: 'hello again', status: 'sent' }] }])
  })
})

// A new text does not overtake an older one of its chat, but sets off its next try. The clock
// moves by 1 ms only, far less than the second that 'one' has to wait, and each text leaves only
// after the one before it was acknowledged.
describe('a text behind one that waits', () => {
  it.each([
    ['in the same run', false],
    ['after a restart', true],
  ])('takes that along, and leaves after it: %s', async (_, isRestarted) => {
    const first = await waiting()
    const alice = isRestarted ? await restart(first) : first
    const { sendMessage, convId, attempt, tried, clock } = alice
    // In the same run the failed attempt is already on the list, so index 0 means attempt(1). A
    // restarted program has an empty list, and index 0 means attempt(0).
    const before = isRestarted ? [] : tried()
    clock.now += 1
    sendMessage(convId, 'two')
    sendMessage(convId, 'three')
    const expected = ['one', 'two', 'three']
    for (const index of expected.keys()) {
      const { ack } = await attempt(before.length + index)
      expect(tried()).toEqual([...before, ...expected.slice(0, index + 1)])
      ack()
    }
  })

  // Both entries fail twice at the closed gate and become due together. Their order must then
  // still be that of writing, and not depend on which retry comes first.
  it('stays behind it, although both were tried before messages could pass', async () => {
    const { promise: firstScreen, resolve: start } = Promise.withResolvers<void>()
    const alice = await restart(await waiting(), { firstScreen })
    const { sendMessage, convId, attempt, tried, queue, clock } = alice
    clock.now += 1
    sendMessage(convId, 'two')
    await eventually(async () => expect(await queue()).toMatchObject([{ retry: 1 }, { retry: 1 }]))
    clock.now += 1000
    // By the timer that the failure has set.
    await eventually(async () => expect(await queue()).toMatchObject([{ retry: 2 }, { retry: 2 }]))

    clock.now += 4000
    start()
    for (const index of [0, 1]) (await attempt(index)).ack()
    expect(tried()).toEqual(['one', 'two'])
  })

  // The try that 'two' has set off does not raise the count of 'one' to 2. Both end at retry 1 and
  // are due again at the same time, 1000 ms from now, and 'two' itself never left.
  it('fails with it, at the cost of none of its attempts', async () => {
    const { sendMessage, convId, rows, attempt, tried, queue, clock } = await waiting()
    sendMessage(convId, 'two')
    ;(await attempt(1)).fail('still offline')
    const wait = rows().map(({ id }) => ({ id, retry: 1, nextAt: clock.now + 1000 }))
    await eventually(async () => expect(await queue()).toMatchObject(wait))
    expect(tried()).toEqual(['one', 'one'])
  })

  it('leaves once that is given up', async () => {
    const { sendMessage, convId, attempt, tried, lines } = await waiting()
    sendMessage(convId, 'two')
    ;(await attempt(1)).fail(GIVEN_UP)
    await attempt(2)
    expect([tried(), lines()[0][2]]).toEqual([['one', 'one', 'two'], 'failed'])
  })

  it('stays here when it is deleted meanwhile', async () => {
    const { sendMessage, deleteMessageLocal, convId, rows, attempt, tried } = await waiting()
    sendMessage(convId, 'two')
    const one = await attempt(1)
    deleteMessageLocal(convId, rows()[1].id)
    one.ack()
    sendMessage(convId, 'three')
    await attempt(2)
    expect(tried()).toEqual(['one', 'one', 'three'])
  })

  // The order holds within a chat only: 'elsewhere' leaves while 'one' goes on waiting, and does
  // not set off a try of it.
  it('does not hold up other conversations', async () => {
    const { sendMessage, addConversation, carol, attempt, tried } = await waiting()
    sendMessage(addConversation(carol), 'elsewhere')
    await attempt(1)
    expect(tried()).toEqual(['one', 'elsewhere'])
  })
})

describe('a picture that is forwarded', () => {
  const ref = { ck: 'a', nonce: 'b', sha256: 'c', size: 1 }
  const picture = frameMedia({ ref, mediaType: 'image', mime: 'image/jpeg' })

  // A picture waits until the texts above it were tried, not until they got through. Attempt 1 is
  // 'one', which fails; attempt 2 is the picture all the same; then come 'one' and 'two', in that
  // order. The rows keep the order of writing, although the picture left first.
  it('follows the texts above it once they were tried, and does not fail with them', async () => {
    const { sendMessage, convId, attempt, tried, lines } = await waiting()
    sendMessage(convId, picture)
    sendMessage(convId, 'two')
    ;(await attempt(1)).fail('still offline')
    for (const index of [2, 3, 4]) (await attempt(index)).ack()
    expect(tried()).toEqual(['one', 'one', picture, 'one', 'two'])
    await eventually(async () =>
      expect(lines().map(([, ...line]) => line)).toEqual(
        ['one', picture, 'two'].map((text) => [text, 'sent']),
      ),
    )
  })

  it('holds up nobody once it is deleted', async () => {
    const { sendMessage, deleteMessageLocal, convId, rows, attempt, tried } = await heldChat()
    for (const text of ['one', picture, 'two']) sendMessage(convId, text)
    const one = await attempt(0)
    deleteMessageLocal(convId, rows()[1].id)
    one.ack()
    await attempt(1)
    expect(tried()).toEqual(['one', 'two'])
  })

  it('can be interrupted while it waits', async () => {
    const alice = await heldChat()
    for (const text of ['one', picture]) alice.sendMessage(alice.convId, text)
    const { fail } = await alice.attempt(0)
    // Started while 'one' is under way, and awaited only after its answer. An 'offline' that would
    // normally lead to another try now ends in 'failed', and the picture fails without having
    // left.
    const interrupted = alice.data.transfers.interrupt()
    fail('offline')
    await interrupted
    expect([statuses(alice), alice.tried()]).toEqual([['failed', 'failed'], ['one']])
  })
})

describe('a queued text above the loaded rows', () => {
  /** It left just before the program ended, with many messages below it. */
  async function buried(texts: readonly string[]) {
    const alice = await heldChat()
    for (const text of texts) alice.sendMessage(alice.convId, text)
    const { seq } = await alice.attempt(0)
    // A restarted program begins with 30 rows, so 70 messages push the text well out of what is
    // loaded. Its queue entry then points to a row that has to be fetched from the history.
    for (let nth = 1; nth <= 70; nth++) alice.appendIncomingMessage(alice.bob, fromBob(nth))
    return { alice, seq, id: alice.rows()[0].id }
  }

  it('is found and sent under its number', async () => {
    const { alice, seq } = await buried(['long ago'])
    alice.clock.now += 1000
    const { attempt, lines, deviceId } = await restart(alice)
    const again = await attempt(0)
    expect(again).toMatchObject({ text: 'long ago', seq })
    again.ack()
    await eventually(async () =>
      expect(lines()[0]).toEqual([`${deviceId}:${seq}`, 'long ago', 'sent']),
    )
  })

  // Both texts lie on the same older page. A text that finds the page already being loaded has to
  // wait for it; a retry of 1 would mean that this was counted as a failure.
  it('loses no attempt when another one asks for the same page', async () => {
    const { alice } = await buried(['one', 'two'])
    alice.clock.now += 10_000
    const { attempt, tried, queue } = await restart(alice)
    for (const index of [0, 1]) {
      const { ack } = await attempt(index)
      expect((await queue()).map(({ retry }) => retry)).not.toContain(1)
      ack()
    }
    expect(tried()).toEqual(['one', 'two'])
  })

  it('that was deleted leaves the queue without a search through the history', async () => {
    const { alice, id, seq } = await buried(['long ago'])
    const { promise: firstScreen, resolve: start } = Promise.withResolvers<void>()
    alice.clock.now += 1000
    const { data, rows, queue } = await restart(alice, { firstScreen })
    const name = suffixedRowId({ id: `${alice.deviceId}:${seq}`, text: 'long ago' })
    // The deletion is written straight to the store, under the local id and under the name made of
    // number and text, and flushed before the gate opens. The entry must then go because of that
    // record: the 30 rows at the end show that no older page was loaded.
    data.messages.persistDelMsg(id, name)
    await data.messages.flushWrites()
    start()
    await eventually(async () => expect(await queue()).toEqual([]))
    expect(rows()).toHaveLength(30)
  })
})

describe('a receipt', () => {
  // A receipt for the third number covers the first three, except for the refused range, which
  // includes both its ends. The later receipt without refusals confirms the second text too, but
  // does not lower the first from 'read' to 'delivered'. A restart finds the same statuses.
  it('confirms all texts up to its number but those that were refused', async () => {
    const alice = await heldChat()
    const { sent, markSentDelivered, markSentRead, bob, deviceId } = alice
    const seqs: number[] = []
    for (const text of '1234') seqs.push(await sent(text))
    const mark = (nth: number) => [{ deviceHex: deviceId, seq: seqs[nth] }]

    markSentDelivered(bob, mark(2), { [deviceId]: [[seqs[1], seqs[1]]] })
    expect(statuses(alice)).toEqual(['delivered', 'sent', 'delivered', 'sent'])
    markSentRead(bob, mark(0))
    markSentDelivered(bob, mark(2))
    const after = ['read', 'delivered', 'delivered', 'sent']
    expect(statuses(alice)).toEqual(after)
    expect(statuses(await restart(alice))).toEqual(after)
  })

  // The receipt proves that the text arrived, so neither answer may take 'read' back, not even a
  // final failure. Only the id differs: the acknowledgement renames the row, and after the failure
  // it keeps its local one.
  it.each([
    ['the acknowledgement', true],
    ['a failure', false],
  ])('that is faster than %s holds', async (_, isSent) => {
    const { sendMessage, markSentRead, attempt, queue, convId, lines, ...alice } = await heldChat()
    sendMessage(convId, 'hello')
    const [[id]] = lines()
    const { seq, ack, fail } = await attempt(0)
    markSentRead(alice.bob, [{ deviceHex: alice.deviceId, seq }])
    expect(lines()).toEqual([[id, 'hello', 'read']])
    if (isSent) ack()
    else fail(GIVEN_UP)
    await eventually(async () => expect(await queue()).toEqual([]))
    expect(lines()).toEqual([[isSent ? `${alice.deviceId}:${seq}` : id, 'hello', 'read']])
  })

  // The resent 'hello' keeps its lower number, so a receipt up to 'and more' would seem to cover
  // it. It does not while the text is 'sending'; only a receipt for its own number confirms such a
  // text, as in the test above.
  it('for a later text does not confirm one that is being sent again', async () => {
    const alice = await heldChat()
    const { sendMessage, markSentRead, attempt, rows, convId, sent, resend, bob, deviceId } = alice
    sendMessage(convId, 'hello')
    ;(await attempt(0)).fail(GIVEN_UP)
    await eventually(async () => expect(statuses(alice)).toEqual(['failed']))
    const seq = await sent('and more')

    void resend(convId, rows()[0].id)
    markSentRead(bob, [{ deviceHex: deviceId, seq }])
    expect(statuses(alice)).toEqual(['sending', 'read'])
  })
})

import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { ALICE, BOB } from '../testing/account.ts'
import { chat, fromBob } from '../testing/chat.ts'
import { createMessenger, OWN_DEVICE, scriptedSender } from '../testing/messenger.ts'

it('sends a failed text again under its number, at its place', async () => {
  const { sendMessage, markSendFailed, resend, convId, lines, rows, clock, attempts } = await chat()
  sendMessage(convId, 'hello')
  sendMessage(convId, 'and more')
  const [{ id }] = rows(convId)
  markSendFailed(convId, id, 'ERR_TIMEOUT')
  expect(rows(convId)[0]).toMatchObject({ status: 'failed', error: 'ERR_TIMEOUT' })
  clock.now = 5000
  const resent = resend(convId, id, 7)
  expect(rows(convId)[0]).toMatchObject({ status: 'sending', ts: 5000, error: undefined })
  expect(attempts[1]).toMatchObject({ text: 'hello', options: { reuseSeq: 7 } })
  attempts[1].ack(7)
  await resent
  expect(lines()[0]).toEqual([`${OWN_DEVICE}:7`, 'hello', 'sent'])
})

describe('a text behind one that waits', () => {
  /** "one" has failed, and its next attempt is a second away. */
  async function waiting() {
    const alice = await chat()
    const fail = vi.spyOn(alice.outbox, 'fail')
    const failures = (count: number) => vi.waitFor(() => expect(fail).toHaveResolvedTimes(count))
    const attempt = (index: number) => vi.waitUntil(() => alice.attempts[index])
    const tried = () => alice.attempts.map(({ text }) => text)
    alice.sendMessage(alice.convId, 'one')
    alice.attempts[0].fail(new Error('offline'))
    await failures(1)
    return { ...alice, failures, attempt, tried }
  }

  it.each([
    ['in the same run', false],
    ['after a restart', true],
  ])('takes that along, and leaves after it: %s', async (_, isRestarted) => {
    const first = await waiting()
    if (isRestarted) await first.leave()
    const alice = isRestarted ? await chat(first.installation) : first
    const { sendMessage, convId, attempts, clock } = alice
    clock.now += 1
    attempts.length = 0
    sendMessage(convId, 'two')
    sendMessage(convId, 'three')
    for (const [index, text] of ['one', 'two', 'three'].entries()) {
      await vi.waitFor(() => expect(attempts[index]?.text).toBe(text))
      expect(attempts).toHaveLength(index + 1)
      attempts[index].ack(index + 1)
    }
  })

  it('stays behind it, although both were tried before the queue was resumed', async () => {
    const first = await waiting()
    await first.leave()
    const { sender, attempts } = scriptedSender()
    const alice = createMessenger(first.installation.start())
    onTestFinished(alice.leave)
    const fail = vi.spyOn(alice.outbox, 'fail')
    await alice.storage.loadChatForDid(ALICE)
    alice.clock.now += 1
    alice.sendMessage(first.convId, 'two')
    await vi.waitFor(() => expect(fail).toHaveResolvedTimes(1))
    alice.clock.now += 1000
    await alice.outbox.tick()
    await vi.waitFor(() => expect(fail).toHaveResolvedTimes(3))

    alice.far.text = sender
    alice.clock.now += 4000
    await alice.outbox.resume()
    for (const index of [0, 1]) (await vi.waitUntil(() => attempts[index])).ack(index + 1)
    expect(attempts.map(({ text }) => text)).toEqual(['one', 'two'])
  })

  it('fails with it, at the cost of none of its attempts', async () => {
    const { sendMessage, convId, rows, attempt, failures, tried, accounts, outboxRows, clock } =
      await waiting()
    sendMessage(convId, 'two')
    ;(await attempt(1)).fail(new Error('still offline'))
    await failures(3)

    expect(tried()).toEqual(['one', 'one'])
    const db = accounts.getAccountDb()
    expect(db && (await outboxRows.dueOutbox(db, clock.now + 1000))).toMatchObject(
      rows(convId).map(({ id }) => ({ id, retry: 1, nextAt: clock.now + 1000 })),
    )
  })

  it('leaves once that is given up', async () => {
    const { sendMessage, convId, attempt, tried, lines } = await waiting()
    sendMessage(convId, 'two')
    ;(await attempt(1)).fail(new Error('ERR_CALL_NOT_ALLOWED'))
    await attempt(2)
    expect([tried(), lines()[0][2]]).toEqual([['one', 'one', 'two'], 'failed'])
  })

  it('stays here when it is deleted meanwhile', async () => {
    const { sendMessage, deleteMessageLocal, convId, rows, attempt, tried } = await waiting()
    sendMessage(convId, 'two')
    const one = await attempt(1)
    deleteMessageLocal(convId, rows(convId)[1].id)
    one.ack(1)
    sendMessage(convId, 'three')
    await attempt(2)
    expect(tried()).toEqual(['one', 'one', 'three'])
  })

  it('does not hold up other conversations', async () => {
    const { sendMessage, addConversation, tried } = await waiting()
    sendMessage(addConversation(`did:vq:${'c'.repeat(32)}`), 'elsewhere')
    expect(tried()).toEqual(['one', 'elsewhere'])
  })
})

it('deletes a text that waits, here and in the queue, whatever becomes of it', async () => {
  const { sendMessage, deleteMessageLocal, convId, lines, rows, attempts, accounts, outboxRows } =
    await chat()
  const queued = async () => {
    const db = accounts.getAccountDb()
    return db && [...(await outboxRows.outboxIds(db))]
  }
  sendMessage(convId, 'hello')
  const [{ id }] = rows(convId)
  expect(await queued()).toEqual([id])
  deleteMessageLocal(convId, id)
  expect(await queued()).toEqual([])
  attempts[0].ack(7)
  await vi.waitFor(async () => expect([lines(), await queued()]).toEqual([[], []]))
})

it('sends no file that was never uploaded', async () => {
  const { sendMessage, resend, convId, rows, attempts } = await chat()
  const ref = { ck: '', nonce: '', sha256: '', size: 0 }
  sendMessage(convId, `\0\0media:${JSON.stringify({ mediaType: 'image', mime: 'image/png', ref })}`)
  await resend(convId, rows(convId)[0].id)
  expect(rows(convId)).toMatchObject([{ status: 'failed', error: 'MEDIA_SOURCE_UNAVAILABLE' }])
  expect(attempts).toHaveLength(1)
})

describe('a queued text above the loaded rows', () => {
  /** It left under number 7 just before the program ended, with many messages below it. */
  async function buried() {
    const first = await chat()
    first.sendMessage(first.convId, 'long ago')
    const [{ id }] = first.rows(first.convId)
    await first.attempts[0].options.rememberSeq?.(7)
    for (let seq = 1; seq <= 70; seq++) first.appendIncomingMessage(BOB, fromBob(seq))
    await first.leave()
    const next = await chat(first.installation)
    next.clock.now += 1000
    return { ...next, id }
  }

  it('is found and sent under its number', async () => {
    const { outbox, attempts, lines } = await buried()
    await outbox.tick()
    await vi.waitFor(() => expect(attempts).toMatchObject([{ options: { reuseSeq: 7 } }]))
    attempts[0].ack(7)
    await vi.waitFor(() => expect(lines()[0]).toEqual([`${OWN_DEVICE}:7`, 'long ago', 'sent']))
  })

  it('whose row is gone leaves the queue without a search through the history', async () => {
    const { outbox, storage, id, rows, convId } = await buried()
    const done = vi.spyOn(outbox, 'done')
    storage.persistDelMsg(id)
    await outbox.tick()
    await vi.waitFor(() => expect(done).toHaveBeenCalledWith(id))
    expect(rows(convId)).toHaveLength(30)
  })
})

it('does not try a text again while the account sends nothing', async () => {
  const { sendMessage, convId, attempts, outbox, work, clock } = await chat()
  const fail = vi.spyOn(outbox, 'fail')
  sendMessage(convId, 'hello')
  const { promise: isHeld, resolve } = Promise.withResolvers<void>()
  // As the timer does that a failed attempt sets.
  const retried = work.run(() => isHeld.then(outbox.tick))
  attempts[0].fail(new Error('offline'))
  await vi.waitFor(() => expect(fail).toHaveResolved())
  work.hold()
  clock.now += 1000
  resolve()
  await retried
  await vi.waitFor(() => expect(fail).toHaveBeenCalledTimes(2))
  expect(attempts).toHaveLength(1)
})

it('takes a text out of the queue that is not on the timeline any more', async () => {
  const { resend, convId, outbox } = await chat()
  const done = vi.spyOn(outbox, 'done')
  await resend(convId, 'gone')
  expect(done).toHaveBeenCalledWith('gone')
})

/*
 * Checks that marking, answering, deleting and quoting go on working while a message changes its
 * id or the loaded ones vanish. In the tests with `heldChat`, `attempt(n)` yields a text on its
 * way out, and its `ack()` lets it count as sent. There `rows()` shows what is stored and
 * `chat.rows()` what the page sees, so the two can name one message differently. Deleting the
 * marked ones takes `request-delete` and then `confirm-delete`.
 */
import { parseReply } from '@quorl/app-core/domains/message'
import { shortDid } from '@quorl/app-core/lib'
import { expect, it, vi } from 'vitest'
import {
  aliceAndBob,
  alone,
  eventually,
  openChat,
  openOnly,
  restart,
} from '../../../../../test/headless/chats.ts'
import { fromBob, heldChat, START } from '../../../../../test/headless/held-relay.ts'

vi.setConfig({ testTimeout: 60_000 })

it('goes on with a text that was marked and answered before it left', async () => {
  const { desk, convId, sendMessage, attempt, rows } = await heldChat()
  const chat = await openChat(desk, convId)
  sendMessage(convId, 'hello')
  const first = await attempt(0)
  // The id from before the acknowledgement, which the page goes on using as the name.
  const [{ id: before }] = rows()
  await chat.run({ action: 'begin-reply', messageId: before })
  await chat.run({ action: 'select', messageIds: [before] })

  first.ack()
  await eventually(() => expect(rows()[0].status).toBe('sent'))
  const [{ id }] = rows()
  expect(id).not.toBe(before)
  // The stored row has a new id by now, yet the page still gets the old name, so its marks and its
  // answer need no change.
  expect(await chat.rows()).toMatchObject([{ id: before }])
  const target = { messageId: before, available: true }
  expect(await chat.view()).toMatchObject({ selection: { ids: [before] }, composer: { target } })
  expect(await chat.write('again')).toMatchObject({ ok: true })
  await chat.run({ action: 'request-delete' })
  await chat.run({ action: 'confirm-delete' })
  // Only the marked text is gone. The answer to it was never marked and stays.
  expect(await chat.texts()).toEqual(['again'])
})

it('goes on with a text that leaves once more, as where a group has not heard it', async () => {
  const { desk, convId, sendMessage, resend, attempt, rows } = await heldChat()
  const chat = await openChat(desk, convId)
  sendMessage(convId, 'hello')
  const [{ id: name }] = rows()
  await chat.run({ action: 'select', messageIds: [name] })
  for (const time of [0, 1, 2]) {
    // Round 0 takes the send from above; rounds 1 and 2 send the row again. Its id is read afresh
    // each time, since an acknowledgement may have changed it.
    if (time > 0) void resend(convId, rows()[0].id)
    const { seq, ack } = await attempt(time)
    ack()
    // The status alone could still be that of the round before. `sentSeq` tells that this round's
    // acknowledgement has been taken in.
    await eventually(() => expect(rows()).toMatchObject([{ sentSeq: seq, status: 'sent' }]))
  }

  expect(await chat.rows()).toMatchObject([{ id: name }])
  await chat.run({ action: 'request-delete' })
  await chat.run({ action: 'confirm-delete' })
  expect(await chat.texts()).toEqual([])
})

it('knows a text by both its names whose own copy was faster than the acknowledgement', async () => {
  const { desk, convId, sendMessage, appendSyncedSent, attempt, rows, deviceId, bob } =
    await heldChat()
  const chat = await openChat(desk, convId)
  sendMessage(convId, 'hello')
  const { seq, ack } = await attempt(0)
  // The copy carries the `seq` of the text that is still held, so both stand for one message,
  // though nothing has joined them yet.
  appendSyncedSent(bob, { ...fromBob(seq, 'hello', START + 1, deviceId), seq })
  const messageIds = (await chat.rows()).map(({ id }) => id)
  // Until the acknowledgement the page shows the pending text and its copy as two rows, and both
  // names get marked.
  expect(messageIds).toHaveLength(2)
  await chat.run({ action: 'select', messageIds })
  ack()
  await eventually(() => expect(rows()).toHaveLength(1))

  const [{ id }] = await chat.rows()
  // Two marked names now lead to one message, and the selection shows it once.
  expect((await chat.view()).selection.ids).toEqual([id])
  // Either of the earlier names still finds the message, and the composer shows the one name that
  // is left.
  for (const messageId of messageIds) {
    await chat.run({ action: 'begin-reply', messageId })
    const target = { messageId: id, available: true }
    expect((await chat.view()).composer).toMatchObject({ target })
  }
})

it('sends an answer that was begun before its text left, in a chat that was closed meanwhile', async () => {
  const { desk, convId, sendMessage, attempt, rows } = await heldChat()
  const chat = await openChat(desk, convId)
  sendMessage(convId, 'hello')
  const first = await attempt(0)
  await chat.run({ action: 'begin-reply', messageId: rows()[0].id })
  await chat.run({ action: 'set-text', text: 'again' })
  // Closed before the acknowledgement, so the id changes while no thread is there to follow it.
  chat.thread.close()
  first.ack()
  await eventually(() => expect(rows()[0].status).toBe('sent'))

  const again = await openChat(desk, convId)
  // The new thread has its own name for the message, and the saved draft has to point to that one.
  const [{ id }] = await again.rows()
  const composer = { text: 'again', target: { messageId: id, available: true } }
  expect(await again.view()).toMatchObject({ composer })
  expect(await again.run({ action: 'submit-composer' })).toMatchObject({ ok: true })
  expect((await again.rows())[1].reply).toMatchObject({ messageId: id, available: true })
})

it('answers a text that has yet to leave by the id that the others will know', async () => {
  const { desk, convId, sendMessage, attempt, rows } = await heldChat()
  const chat = await openChat(desk, convId)
  sendMessage(convId, 'hello')
  const first = await attempt(0)
  await chat.run({ action: 'begin-reply', messageId: rows()[0].id })
  await chat.write('again')
  first.ack()
  // The answer was written while its text was held, but it is looked at only after that text has
  // got its final id.
  const answer = await attempt(1)
  // The quote inside the outgoing text has to carry the id as it is after the acknowledgement; the
  // earlier one would mean nothing to the others.
  expect(parseReply(answer.text)).toMatchObject({ text: 'again', quote: { id: rows()[0].id } })
  const [{ id: messageId }, { reply }] = await chat.rows()
  expect(reply).toMatchObject({ messageId, available: true })
})

it.each(['one by one', 'all at once'])(
  'leads to the older messages after all that are loaded were deleted %s',
  async (way) => {
    const { net, desk, ids } = await alone(70)
    const again = await restart(net, desk)
    const chat = await openOnly(again)
    const loaded = (await chat.rows()).map(({ id }) => id)
    if (way === 'all at once') {
      await chat.run({ action: 'select', messageIds: loaded })
      await chat.run({ action: 'request-delete' })
      await chat.run({ action: 'confirm-delete' })
    } else for (const messageId of loaded) await chat.run({ action: 'delete-local', messageId })

    // What is older than the loaded ones. Had 30 of the 70 been loaded, these would be the first
    // 40, and the page would then show the last 30 of them.
    const rest = ids.slice(0, -loaded.length)
    const left = async (opened = chat) => (await opened.rows()).map(({ id }) => id)
    await eventually(async () => expect(await left()).toEqual(rest.slice(-30)))
    expect((await chat.view()).selection.active).toBe(false)
    // After another restart the deleted ones must not come back.
    expect(await left(await openOnly(await restart(net, again)))).toEqual(rest.slice(-30))
  },
)

it('quotes people by the names that they have given themselves', async () => {
  const { alice, bob } = await aliceAndBob()
  const { messages } = alice.desk.core()
  // Only Alice gives herself a name. Bob has none, so a quote of him falls back to his short DID.
  await alice.desk.data().myProfile.setNickname('Alice')
  await bob.chat.write('hi')
  await eventually(async () => expect(await alice.chat.texts()).toEqual(['hello', 'hi']))
  for (const { id } of await alice.chat.rows()) {
    await alice.chat.run({ action: 'begin-reply', messageId: id })
    await alice.chat.write('yes')
  }
  const rows = messages.getConversation(alice.chat.conversationId)?.messages ?? []
  // The last two rows are the two answers, in the order of the texts that they quote.
  const senders = rows.slice(-2).map(({ text }) => parseReply(text)?.quote.sender)
  expect(senders).toEqual(['Alice', shortDid(bob.did)])
})

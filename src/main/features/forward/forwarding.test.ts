/*
 * Exercises forwarding through the commands and views of open chats, from the choice of messages
 * to what arrives. Some cases run several signed-in accounts on one network and wait until the
 * texts show up. Others answer each sending attempt by hand, so that they can look at the states
 * in between, fail one target or close the dialog midway. One case drives the forward object
 * directly, to compare a private source with an ordinary one.
 */
import { frameReply } from '@quorl/app-core/domains/message'
import { frameMention } from '@quorl/app-core/domains/message/chat/wire'
import { expect, it, vi } from 'vitest'
import {
  alone,
  type Chat,
  chatWith,
  eventually,
  openChat,
  openNetwork,
  peerOf,
  receive,
  refused,
  signedIn,
} from '../../../../test/headless/chats.ts'
import { managementOf, threeIn } from '../../../../test/headless/groups.ts'
import { heldChat } from '../../../../test/headless/held-relay.ts'
import type { TargetQuery } from '../../../bridge/chat/index.ts'
import { createChatForward } from './chat-forward.ts'

vi.setConfig({ testTimeout: 60_000 })

const ACCEPTED = { ok: true }

/**
 * Follows `nextCursor` until it is null and returns the targets of all pages together. A refused
 * page throws its code, so a test can't mistake it for a short list.
 */
async function targets({ thread }: Chat, source: TargetQuery['source'], query = '') {
  const found = []
  let cursor: string | null = null
  do {
    const page: Awaited<ReturnType<typeof thread.targets>> = await thread.targets({
      source,
      query,
      cursor,
    })
    if (!page.ok) throw new Error(page.error.code)
    found.push(...page.value.items)
    cursor = page.value.nextCursor
  } while (cursor)
  return found
}

it('brings messages to each chat once and in their order, also to a contact without a chat', async () => {
  const net = await openNetwork()
  const people = []
  for (let count = 0; count < 4; count++) people.push(await signedIn(net))
  const [alice, bob, carol, dave] = people
  const chat = await chatWith(alice.desk, bob.did)
  await (await chatWith(alice.desk, carol.did)).write('hi')
  await alice.desk.data().contacts.contacts.addContact(dave.did, 'Dave')
  await chat.write('one')
  await chat.write('two')
  await eventually(async () => expect(await chat.statuses()).toEqual(['delivered', 'delivered']))

  const [first, second] = (await chat.rows()).map(({ id }) => id)
  // The ids are given in reverse. The view below has them in the order of the chat, which is also
  // the order they must arrive in.
  expect(await chat.run({ action: 'begin-forward', messageIds: [second, first] })).toMatchObject(
    ACCEPTED,
  )
  expect(await chat.view()).toMatchObject({
    forward: { status: 'choosing', messageIds: [first, second] },
  })
  const recent = await targets(chat, 'recent')
  // The term has a leading space and a small letter, yet has to find "Dave": the search trims it
  // and ignores case.
  const contacts = await targets(chat, 'contacts', ' dave')
  expect(contacts).toMatchObject([{ name: 'Dave', kind: 'direct', selectable: true }])
  // Dave's id is in the list twice on purpose. He must still get each message once, as his texts
  // below show.
  const targetIds = [...recent, ...contacts, ...contacts].map(({ id }) => id)
  expect(await chat.run({ action: 'submit-forward', targetIds }, 'send')).toMatchObject(ACCEPTED)
  await eventually(async () =>
    expect(await chat.view()).toMatchObject({
      forward: { status: 'closed' },
      operations: { send: { status: 'succeeded' } },
    }),
  )
  // Bob already has "one" and "two" from the chat itself, so the forwarded pair follows them.
  // Carol has her earlier "hi" first, and Dave starts with nothing.
  for (const [{ desk }, texts] of [
    [bob, ['one', 'two', 'one', 'two']],
    [carol, ['hi', 'one', 'two']],
    [dave, ['one', 'two']],
  ] as const) {
    const theirs = await chatWith(desk, alice.did)
    await eventually(async () => expect(await theirs.texts()).toEqual(texts))
  }
})

it('tells which chat got nothing, and sends to that alone again', async () => {
  const { desk, convId, carol, addConversation, sendMessage, attempt, tried, rows } =
    await heldChat()
  const other = addConversation(carol)
  sendMessage(other, 'hi')
  ;(await attempt(0)).ack()
  // The attempts are numbered in the order they are made: 0 was "hi", 1 is this "hello", 2 and 3
  // are its copies to the two targets, and 4 is the repeated one.
  sendMessage(convId, 'hello')
  const chat = await openChat(desk, convId)
  const hello = await attempt(1)
  const messageIds = [rows()[0].id]
  // The choice is made while the message is still on its way, so that its id changes under an open
  // dialog.
  await chat.run({ action: 'begin-forward', messageIds })
  hello.ack() // and the message has another id from now on
  await eventually(() => expect(rows()[0].status).toBe('sent'))
  const forward = async () => (await chat.view()).forward
  // The view goes on naming the message by the id it was chosen with, and submitting by that name
  // still works.
  expect(await forward()).toEqual({ status: 'choosing', messageIds })

  await chat.run({ action: 'submit-forward', targetIds: [convId, other] }, 'send')
  ;(await attempt(2)).ack()
  ;(await attempt(3)).fail('ERR_CALL_NOT_ALLOWED')
  await eventually(async () =>
    expect((await chat.view()).operations.send).toEqual({
      status: 'failed',
      error: { code: 'ERR_SEND_FAILED' },
    }),
  )
  const partial = await forward()
  if (partial.status !== 'partial-failure') throw new Error(partial.status)
  // Sorted, because only the outcomes matter here and not which of the two targets failed.
  expect(partial.items.map(({ status }) => status).sort()).toEqual(['failed', 'succeeded'])

  await chat.run({ action: 'retry-forward', batchId: partial.batchId }, 'again')
  ;(await attempt(4)).ack()
  await eventually(async () => expect(await forward()).toEqual({ status: 'closed' }))
  expect((await chat.view()).operations.again).toEqual({ status: 'succeeded' })
  // Four times "hello": the first message, a copy for each of the two targets and one repeated
  // copy. Had the retry gone to both targets, there would be a fifth.
  expect(tried()).toEqual(['hi', 'hello', 'hello', 'hello', 'hello'])
  const sent = [convId, other].map((id) => desk.core().messages.getConversation(id)?.messages)
  // The repeated copy doesn't leave a failed row beside it: each chat holds just one forwarded
  // "hello", and it is sent.
  expect(sent.map((rows) => rows?.map(({ text, status }) => `${text} ${status}`))).toEqual([
    ['hello sent', 'hello sent'],
    ['hi sent', 'hello sent'],
  ])
})

it('goes on with what was sent after its dialog was closed, and fails with a deleted text', async () => {
  const { desk, convId, sent, attempt, rows } = await heldChat()
  await sent()
  const chat = await openChat(desk, convId)
  // Closes the dialog right after submitting, while the attempt is still unanswered. The request
  // id lets the test follow the outcome in `operations`, since the forward view is closed by then.
  const forward = async (requestId: string) => {
    await chat.run({ action: 'begin-forward', messageIds: [rows()[0].id] })
    await chat.run({ action: 'submit-forward', targetIds: [convId] }, requestId)
    await chat.run({ action: 'close-forward' })
  }
  const outcomeOf = (requestId: string, status: string) =>
    eventually(async () =>
      expect((await chat.view()).operations[requestId]).toMatchObject({ status }),
    )
  await forward('first')
  const first = await attempt(1)
  expect(await chat.view()).toMatchObject({ forward: { status: 'closed' } })
  first.ack()
  await outcomeOf('first', 'succeeded')

  await forward('second')
  const second = await attempt(2)
  // The last row is the forwarded copy, still waiting for its answer. Once it is deleted, even an
  // acknowledged attempt has to count as failed.
  await chat.run({ action: 'delete-local', messageId: rows().at(-1)?.id ?? '' })
  second.ack()
  await outcomeOf('second', 'failed')
})

it('names nobody from a privacy group, and keeps quotes and mentions of other chats', async () => {
  const { desk, convId, sent, rows } = await heldChat()
  await sent()
  const mention = frameMention('@Ann hi', [{ did: peerOf('a'), start: 0, end: 4 }])
  const reply = frameReply('yes', { id: 'x', sender: 'Ann', digest: 'hi' })
  const written = [mention, reply].map((text) => ({ name: text, text }))
  // Both rounds write to the same chat, so the order of the expected texts depends on the private
  // source coming first.
  for (const privacySource of [true, false]) {
    const [core, data] = [desk.core(), desk.data()]
    const forward = createChatForward({ core, data, source: () => written, privacySource })
    forward.begin([mention, reply])
    // Not awaited, because nobody answers these attempts. The rows are read right after the loop,
    // so they must be written before `submit` first waits.
    void forward.submit([convId])
  }
  const texts = rows().map(({ text }) => text)
  // The private source gives bare texts, without the mention's DID or the quote. The ordinary one
  // hands on both framed texts unchanged.
  expect(texts).toEqual(['hello', '@Ann hi', 'yes', mention, reply])
})

it.each(['group', 'privacy'] as const)('reaches a group of the kind "%s"', async (kind) => {
  const net = await openNetwork()
  const { alice, bob } = await threeIn(net, kind)
  await alice.canWrite()
  const { desk } = alice
  const reply = frameReply('yes', { id: 'x', sender: 'Ann', digest: 'hi' })
  const messageId = receive(desk, peerOf('b'), 1, reply)
  // The reply comes from a direct chat. What differs between the two runs is the kind of group it
  // goes to, and a privacy group gets just "yes" without the quote.
  const chat = await chatWith(desk, peerOf('b'))
  const target = (await targets(chat, 'recent')).find((each) => each.kind === kind)
  expect(target).toMatchObject({ selectable: true })
  await chat.run({ action: 'begin-forward', messageIds: [messageId] })
  await chat.run({ action: 'submit-forward', targetIds: [target?.id ?? ''] }, 'send')
  await bob.shows(kind === 'privacy' ? 'yes' : reply)
  await eventually(async () =>
    expect((await chat.view()).operations.send).toEqual({ status: 'succeeded' }),
  )

  await managementOf(alice, kind).dissolve()
  // A dissolved group may stay in the list, but then not as one that can be selected.
  const left = (await targets(chat, 'recent')).filter((each) => each.kind === kind)
  expect(left.filter(({ selectable }) => selectable)).toEqual([])
})

// The steps build on each other: the refused `begin` calls leave no choice behind, and the
// accepted one stays open through the refusals after it until it is closed.
it('refuses what cannot be forwarded, or not there', async () => {
  const { chat, ids } = await alone(2)
  const begin = (...messageIds: string[]) => chat.run({ action: 'begin-forward', messageIds })
  const submit = (...targetIds: string[]) => chat.run({ action: 'submit-forward', targetIds })
  expect(await begin()).toEqual(refused('ERR_EMPTY_SELECTION'))
  expect(await begin('gone')).toEqual(refused('ERR_MESSAGE_NOT_FOUND'))
  expect(await begin(...ids)).toMatchObject(ACCEPTED)
  expect(await begin(...ids)).toEqual(refused('ERR_BUSY'))
  expect(await submit('nowhere')).toEqual(refused('ERR_FORBIDDEN'))
  expect(await chat.run({ action: 'retry-forward', batchId: 'x' })).toEqual(
    refused('ERR_INVALID_STATE'),
  )
  // The message was there when the choice began. Submitting looks it up again, so a deletion in
  // between is noticed.
  await chat.run({ action: 'delete-local', messageId: ids[0] })
  expect(await submit(chat.conversationId)).toEqual(refused('ERR_MESSAGE_NOT_FOUND'))
  await chat.run({ action: 'close-forward' })
  expect(await chat.view()).toMatchObject({ forward: { status: 'closed' } })
})

it('lists more chats than fit on a page, with cursors for one search only', async () => {
  const { desk, chat } = await alone(1)
  for (let count = 0; count < 120; count++) {
    // The number is padded to 32 characters, so that every round has a peer of its own and begins
    // another chat.
    receive(desk, `did:vq:${String(count).padStart(32, 'c')}`, 1)
  }
  // 120 new chats and the one already open make 121, which takes a page of 100 and one of 21.
  // Counting distinct ids shows that the pages neither repeat nor skip any.
  expect(new Set((await targets(chat, 'recent')).map(({ id }) => id)).size).toBe(121)
  const query = { source: 'recent', query: '', cursor: null } as const
  const page = await chat.thread.targets(query)
  const cursor = page.ok ? page.value.nextCursor : null
  expect(await chat.thread.targets({ ...query, cursor })).toMatchObject(ACCEPTED)
  // A single space finds the same chats as the empty query, yet the cursor is refused, because it
  // is bound to the exact text.
  expect(await chat.thread.targets({ ...query, query: ' ', cursor })).toEqual(
    refused('ERR_CURSOR_INVALID'),
  )
})

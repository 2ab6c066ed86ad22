/*
 * Runs the conversation list end to end on headless desks, with machines whose disk can be full,
 * damaged or cut off in the middle of a write. The tests act through the same `perform`,
 * `getSnapshot` and `subscribe` that a page uses, and look into the core only to see what was
 * stored. Restarts on the same disk show what survives. Since much of it happens in the
 * background, expectations are mostly wrapped in `eventually`.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import {
  immortal,
  type Life,
  mortal,
} from '../../../../packages/app-core/src/storage/testing/life.ts'
import {
  aliceAndBob,
  alone,
  chatWith,
  entryOf,
  eventually,
  listOf,
  peerOf,
  receive,
  refused,
  restart,
} from '../../../../test/headless/chats.ts'
import { type Desk, startDesk } from '../../../../test/headless/desk.ts'
import { createMachine } from '../../../../test/headless/machine.ts'
import type { ConversationListData } from '../../../bridge/conversations/index.ts'
import type { SnapshotChange } from '../../../bridge/index.ts'

vi.setConfig({ testTimeout: 60_000 })

type Action =
  | { action: 'hide' | 'delete' | 'mark-read' }
  | { action: 'set-pinned' | 'set-muted'; value: boolean }

/**
 * The session is read at the time of the call, so this helper acts for the current account. A test
 * of an outdated session has to call `perform` on the desk itself.
 */
const perform = (desk: Desk, conversationId: string, action: Action) =>
  desk.conversations.perform({ session: desk.session(), conversationId, ...action })

// A disk that is full at the start makes the whole list fail, while one that fills up later leaves
// the list readable and only raises `isDiskFull`.
it.each([
  [
    'was full at the start',
    true,
    {
      connection: 'unknown',
      conversations: { status: 'failed', error: { code: 'ERR_DISK_FULL' } },
    },
  ],
  [
    'has filled up since',
    false,
    { connection: 'connected', isDiskFull: true, conversations: { status: 'ready' } },
  ],
])('says that the disk %s, and goes on by itself', async (_, isFullAtStart, shown) => {
  const { net, desk } = await alone(0)
  const peer = peerOf('1')
  receive(desk, peer, 1)
  const id = desk.core().messages.addConversation(peer)
  // The message has to be on the disk before the desk stops, as the second desk starts from that
  // disk.
  await desk.data().messages.flushWrites()
  await desk.stop()

  let isFull = isFullAtStart
  const full = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  const life: Life = {
    ...immortal,
    // Only writes of 'rows' fail. The flag is looked at on each write, so the test can fill the
    // disk and free it again while the desk runs.
    write: (what, make) => (isFull && what === 'rows' ? Promise.reject(full) : make()),
  }
  const again = await startDesk(net, createMachine({ disk: desk.disk, life }))
  const shows = (data: object) =>
    eventually(async () =>
      expect(await again.conversations.getSnapshot()).toMatchObject({ ok: true, value: { data } }),
    )
  if (!isFullAtStart) {
    await shows({ connection: 'connected', conversations: { status: 'ready' } })
    isFull = true
    // The pin is there to cause a write that meets the full disk; its answer is not checked.
    await perform(again, id, { action: 'set-pinned', value: true })
  }
  await shows(shown)
  expect((await perform(again, id, { action: 'delete' })).ok).toBe(false)
  // From here on the test only asks for snapshots, so the recovery must come from the desk itself.
  // The conversation is still listed, which shows that the refused delete took nothing away.
  isFull = false
  const conversations = { status: 'ready', value: [{ id }] }
  await shows({ connection: 'connected', isDiskFull: false, conversations })
})

it('keeps drafts, pins, mutes, what is hidden or deleted, and the order, also offline', async () => {
  const { net, desk } = await alone(0)
  const peers = [...'123456'].map(peerOf)
  // Peer '1' sends message 1 and so on up to 6, and the ids are named by the position of the peer,
  // so the order of these names has to match the actions below.
  const [pinned, drafted, muted, plain, hidden, deleted] = peers.map((peer, index) => {
    receive(desk, peer, index + 1)
    return desk.core().messages.addConversation(peer)
  })
  await perform(desk, pinned, { action: 'set-pinned', value: true })
  await (await chatWith(desk, peers[1])).run({ action: 'set-text', text: ' later' })
  await perform(desk, muted, { action: 'set-muted', value: true })
  await perform(desk, hidden, { action: 'hide' })
  await perform(desk, deleted, { action: 'delete' })
  const list = await listOf(desk)
  // The pin comes first despite the oldest message, and the draft lifts the second chat above the
  // fourth. Of the other two, the one with message 4 stands before the muted one with message 3.
  // The hidden and the deleted chat are absent.
  expect(list).toMatchObject([
    { id: pinned, pinned: true, name: '111…111', unread: 1 },
    { id: drafted, draftText: ' later', preview: { text: 'text 2' } },
    { id: plain, muted: false },
    { id: muted, muted: true },
  ])
  // Four chats are listed with one received message each, and the muted one does not count: 4 - 1
  // = 3.
  await eventually(() => expect(desk.badge).toHaveBeenLastCalledWith(3))

  await desk.stop()
  // With the network closed, the list of the next desk can only come from its storage, and it must
  // equal the earlier one in full.
  await net.close()
  const again = await restart(net, desk)
  expect(await listOf(again)).toEqual(list)
  await eventually(() => expect(again.data().connection()).toBe('failed'))

  const { messages } = again.core()
  const lengths = [hidden, deleted].map((id) => messages.getConversation(id)?.messages.length)
  // Hiding keeps the one message in the core, while deleting leaves no conversation at all. Both
  // are refused below in the same way, because neither is listed.
  expect(lengths).toEqual([1, undefined])
  for (const id of [hidden, deleted]) {
    const answer = await perform(again, id, { action: 'set-pinned', value: true })
    expect(answer).toEqual(refused('ERR_CONVERSATION_NOT_FOUND'))
  }
})

it('leaves a pin that is set again where it is', async () => {
  const { desk, chat } = await alone()
  const pin = () => perform(desk, chat.conversationId, { action: 'set-pinned', value: true })
  await pin()
  const before = desk.data().prefs.getSnapshot()
  await pin()
  // `toBe` compares identity: the second pin must not even produce an equal copy of the
  // preferences.
  expect(desk.data().prefs.getSnapshot()).toBe(before)
})

it('marks a conversation as read without telling the peer', async () => {
  const { alice, bob } = await aliceAndBob()
  await perform(bob.desk, bob.chat.conversationId, { action: 'mark-read' })
  expect(await entryOf(bob.desk)).toMatchObject({ unread: 0 })
  expect((await entryOf(alice.desk)).preview?.receipt).toBe('sent')
  // Bob's message is sent after the marking, so once Alice has it, a receipt sent earlier would
  // have reached her too. Her own message still stands at 'delivered', which the list shows as
  // 'sent'.
  await bob.chat.write('hi') // behind any receipt
  await eventually(async () => expect(await alice.chat.statuses()).toEqual(['delivered', null]))
  // The last message is now Bob's, and only a message of one's own carries a receipt.
  expect((await entryOf(alice.desk)).preview?.receipt).toBeUndefined()
})

it('brings a deleted conversation back with the next message, and with that alone', async () => {
  const { alice, bob } = await aliceAndBob()
  await bob.chat.run({ action: 'set-text', text: 'never sent' })
  await perform(bob.desk, bob.chat.conversationId, { action: 'delete' })
  await eventually(() => expect(bob.desk.core().messages.snapshot()).toEqual([]))
  // A sync started after the deletion must not fetch the old messages back; only Alice's next
  // message makes the chat reappear, with an unread count of 1 and without the old draft.
  await bob.desk.core().messages.syncOffline({ afterCurrent: true })
  expect(await listOf(bob.desk)).toEqual([])
  await alice.chat.write('again')
  const entry = { unread: 1, preview: { text: 'again' } }
  await eventually(async () => expect(await listOf(bob.desk)).toMatchObject([entry]))
  expect((await entryOf(bob.desk)).draftText).toBeUndefined()
})

it('never hides what it has not deleted, wherever the program dies', async () => {
  const { net, bob } = await aliceAndBob()
  const { conversationId } = bob.chat
  await bob.desk.stop()
  // Each round lets the program make one more write before it dies: 0, then 1, then 2. The loop
  // ends with the first round after which the chat is no longer listed, so each earlier point of
  // the deletion has been tried.
  for (let writes = 0, isListed = true; isListed; writes++) {
    const { life, death } = mortal(writes)
    // The desk starts and connects with a life that does not end. The mortal one is put in just
    // before the deletion, so that the writes of the start are not counted.
    let fate = immortal
    const machine = createMachine({
      disk: bob.desk.disk,
      life: { read: (make) => fate.read(make), write: (...write) => fate.write(...write) },
    })
    const dying = await startDesk(net, machine)
    await dying.data().ready
    await eventually(() => expect(dying.data().connection()).toBe('connected'))
    fate = life
    // Not awaited, because the program dies on the way and an answer may never come; `death` is
    // what the test waits for.
    void perform(dying, conversationId, { action: 'delete' })
    await death
    await machine.kill()

    const again = await startDesk(net, createMachine(dying))
    await again.data().ready
    const chats = again.core().messages.snapshot()
    isListed = (await listOf(again)).length > 0
    // List and stored chats must agree after each death: one chat if it is listed, none if it is
    // not. A chat that is stored but missing from the list would fail here.
    expect(chats, `after ${writes} writes`).toHaveLength(isListed ? 1 : 0)
    await again.stop()
  }
})

it('tells the page what the user has written, once that is done', async () => {
  const { desk, chat } = await alone()
  const drafts: (string | undefined)[] = []
  await desk.conversations.subscribe((change) => {
    const list = change.kind === 'snapshot' ? change.snapshot.data.conversations : undefined
    if (list?.status === 'ready') drafts.push(list.value[0].draftText)
  })
  for (const text of ['h', 'he', 'hey']) await chat.run({ action: 'set-text', text })
  await eventually(() => expect(drafts.at(-1)).toBe('hey'))
  // The middle step 'he' must not reach the page, as the writing went on past it. Whether 'h' is
  // seen is left open.
  expect(drafts).not.toContain('he')
})

it('tells the page of each change, without frames, and of another account', async () => {
  const { desk, peer } = await alone()
  const changes: SnapshotChange<ConversationListData>[] = []
  await desk.conversations.subscribe((change) => changes.push(change))
  // The text holds NUL characters, so the preview must be empty although the unread count rises to
  // 2.
  receive(desk, peer, 2, '\0\0poll:{"secret":1}')
  const conversations = { value: [{ unread: 2, preview: { text: '' } }] }
  await eventually(() =>
    expect(changes.at(-1)).toMatchObject({ snapshot: { data: { conversations } } }),
  )

  // Kept from before the switch, so that the last command comes with a session that has ended. It
  // is refused as stale, whatever conversation it names.
  const session = desk.session()
  await desk.owner.switchAccount(null)
  expect(changes).toContainEqual({ kind: 'invalidated' })
  const error = { kind: 'error', error: { code: 'ERR_UNAUTHENTICATED' } }
  await eventually(() => expect(changes.at(-1)).toEqual(error))
  const late = await desk.conversations.perform({ session, conversationId: 'c', action: 'hide' })
  expect(late).toEqual(refused('ERR_STALE_SESSION'))
})

it('says so when the database cannot be read, and takes no messages that it would lose', async () => {
  const { net, desk, chat } = await alone()
  const { conversationId } = chat
  await desk.stop()
  const directory = desk.disk.databases
  // Each database file is overwritten with 8192 letters, so none can be opened as a database any
  // more.
  for (const file of readdirSync(directory)) writeFileSync(join(directory, file), 'x'.repeat(8192))
  // With a delay of 0 this changes nothing in the traffic and serves to count the requests to that
  // path. The count must still be 0 after the reconnect.
  const admissions = net.faults.on({ path: '/v1/privacy/get' }, { delay: 0 })

  const again = await startDesk(net, createMachine(desk))
  await again.data().ready
  await again.core().messages.reconnect()
  const conversations = { status: 'failed', error: { code: 'ERR_STORAGE_CORRUPT' } }
  expect(await again.conversations.getSnapshot()).toMatchObject({
    value: { data: { connection: 'unknown', conversations } },
  })
  // Commands and opening a chat fail with codes of their own, ERR_CONVERSATIONS_LOAD and
  // ERR_MESSAGES_LOAD, while the list names the cause, ERR_STORAGE_CORRUPT.
  const answer = await perform(again, conversationId, { action: 'hide' })
  expect(answer).toEqual(refused('ERR_CONVERSATIONS_LOAD'))
  await expect(again.open(conversationId)).rejects.toThrow('ERR_MESSAGES_LOAD')
  expect(admissions.hits).toBe(0)
})

/*
 * Drives chat threads through the commands a page would send and reads the result from their
 * views, rows and recorded changes. Most tests start from a headless desk with a given number of
 * received messages; some restart it to see what was stored and what is no longer loaded. Edits
 * and reactions can be replaced by scripted ones, so a test decides when they end. Work that goes
 * on after a command was answered is awaited with `eventually`.
 */
import { shortDid } from '@quorl/app-core/lib'
import { describe, expect, it, vi } from 'vitest'
import {
  alone,
  type Chat,
  chatWith,
  eventually,
  openOnly,
  receive,
  refused,
  restart,
} from '../../../../../test/headless/chats.ts'
import type { Desk } from '../../../../../test/headless/desk.ts'
import type { ThreadCommand, ThreadSnapshot } from '../../../../bridge/chat/index.ts'
import type { SnapshotChange } from '../../../../bridge/index.ts'

vi.setConfig({ testTimeout: 60_000 })

const ACCEPTED = { ok: true, value: { outcome: 'accepted' } }
/**
 * One visible character made of four emoji and three joiners, 11 UTF-16 units in all. It shows
 * that the limit counts characters as a reader sees them: 20,000 of these pass although the string
 * is 220,000 units long.
 */
const FAMILY = '👩‍👩‍👧‍👦'

const composerOf = async (chat: Chat) => (await chat.view()).composer

/** A text that another device of the account has sent, so that it may be edited. */
function sentElsewhere(desk: Desk, peer: string, text: string): string {
  const order = { l: 1_700_000_001_000, c: 0, dev: 'a'.repeat(32), seq: 1 }
  // The id is the device and the sequence number joined by a colon, so it has to agree with
  // `order`.
  const id = `${order.dev}:1`
  desk.core().messages.appendSyncedSent(peer, { id, text, ts: order.l, order, seq: 1 })
  return id
}

/** Edits and reactions wait until the test says what becomes of them. */
function scriptActions(desk: Desk) {
  const { actions, install } = desk.data()
  // One promise serves all calls, so settling it ends every edit and reaction that is under way.
  const outcome = Promise.withResolvers<void>()
  const send = vi.fn((..._: unknown[]) => outcome.promise)
  // Only these two are replaced; the other actions stay as they were.
  install({ actions: { ...actions, edit: send, react: send } })
  return { send, ...outcome }
}

async function changesOf({ thread }: Chat) {
  // The array is returned while it still grows, so tests look at its last entry after each step.
  const changes: SnapshotChange<ThreadSnapshot>[] = []
  await thread.subscribe((change) => changes.push(change))
  return changes
}

describe('the composer', () => {
  // An undefined code stands for a text that is accepted. A refused text has to stay in the
  // composer, and an accepted one leaves it empty.
  it.each([
    ['blanks', '  \n ', 'ERR_EMPTY_TEXT'],
    ['20,000 characters', FAMILY.repeat(20_000), undefined],
    ['one more', FAMILY.repeat(20_001), 'ERR_MESSAGE_TOO_LONG'],
  ])('sends what is a text: %s', async (_, text, code) => {
    const { chat } = await alone(0)
    expect(await chat.write(text)).toMatchObject(code ? refused(code) : ACCEPTED)
    expect(await chat.rows()).toHaveLength(code ? 0 : 1)
    expect((await composerOf(chat)).text).toBe(code ? text : '')
  })

  it('sends once for one request, and takes no other command under its id', async () => {
    const { chat } = await alone(0)
    const submit = () => chat.run({ action: 'submit-composer' }, 'the same')
    expect(await submit()).toEqual(refused('ERR_EMPTY_TEXT')) // which leaves the id free
    // Both rounds use the id 'the same'. The first sends ' first ' without its blanks; the second
    // is accepted as a repeat and sends nothing, so 'second' is still in the composer.
    for (const text of [' first ', 'second']) {
      await chat.run({ action: 'set-text', text })
      expect(await submit()).toMatchObject(ACCEPTED)
    }
    // The same id with another action is a conflict and not a repeat, and it leaves the recorded
    // success untouched.
    const other = await chat.run({ action: 'cancel-composer' }, 'the same')
    expect(other).toEqual(refused('ERR_REQUEST_CONFLICT'))
    expect(await chat.texts()).toEqual(['first'])
    expect(await chat.view()).toMatchObject({
      composer: { text: 'second' },
      lastComposerSendRequestId: 'the same',
      operations: { 'the same': { status: 'succeeded' } },
    })
  })

  it('keeps a text that the account refuses to send', async () => {
    const { desk, chat } = await alone(0)
    // While this hold lasts the account answers ERR_BUSY. The text must survive that, so that a
    // bare submit can send it after the release.
    const release = desk.data().transfers.hold()
    expect(await chat.write('not now')).toEqual(refused('ERR_BUSY'))
    expect([await chat.rows(), (await composerOf(chat)).text]).toEqual([[], 'not now'])
    release()
    expect(await chat.run({ action: 'submit-composer' })).toMatchObject(ACCEPTED)
    expect(await chat.texts()).toEqual(['not now'])
  })

  it('keeps a draft with what it answers over a restart, and blanks only while open', async () => {
    const { net, desk, peer, chat, ids } = await alone()
    const target = { messageId: ids[0], author: shortDid(peer), summary: 'text 1', available: true }
    // A blank text is kept by the open thread but not stored, so the second thread opened below
    // sees neither the blank nor the answer it belongs to.
    await chat.run({ action: 'set-text', text: ' ' })
    await chat.run({ action: 'begin-reply', messageId: ids[0] })
    expect(await composerOf(chat)).toEqual({ mode: 'reply', text: ' ', target })
    expect(await composerOf(await chatWith(desk, peer))).toEqual({ mode: 'text', text: '' })

    // With real words the draft is stored together with its target, blank at the end included, and
    // both are back after the restart.
    await chat.run({ action: 'set-text', text: 'yes ' })
    const again = await openOnly(await restart(net, desk))
    expect(await composerOf(again)).toEqual({ mode: 'reply', text: 'yes ', target })
    // Cancelling a reply drops the target and keeps the words.
    await again.run({ action: 'cancel-composer' })
    expect(await composerOf(again)).toEqual({ mode: 'text', text: 'yes ' })
  })

  it('answers what is not loaded any more after a restart, unless it was deleted', async () => {
    const { net, desk, peer, chat, ids } = await alone(40)
    // The two oldest of 40 messages, which are not among those loaded after a restart.
    const [messageId, deletedId] = ids
    await chat.run({ action: 'begin-reply', messageId })
    await chat.run({ action: 'set-text', text: 'yes' })
    const next = await restart(net, desk)
    const again = await openOnly(next)
    const target = { messageId, author: shortDid(peer), summary: 'text 1', available: true }
    // The target has to be looked up first, so it may appear only some time after the thread was
    // opened.
    await eventually(async () => expect(await composerOf(again)).toMatchObject({ target }))
    await again.run({ action: 'submit-composer' })
    const sent = { body: { text: 'yes' }, reply: { messageId, summary: 'text 1' } }
    await eventually(async () => expect((await again.rows()).at(-1)).toMatchObject(sent))

    // Brings the second message back into reach, since the next steps answer it and then delete
    // it.
    await next.core().messages.loadOlderMessages(again.conversationId)
    await again.run({ action: 'begin-reply', messageId: deletedId })
    await again.run({ action: 'set-text', text: 'no' })
    await again.run({ action: 'delete-local', messageId: deletedId })
    const last = await openOnly(await restart(net, next))
    const gone = { text: 'no', target: { available: false, summary: '消息已删除' } }
    await eventually(async () => expect(await composerOf(last)).toMatchObject(gone))
    await last.run({ action: 'submit-composer' }, 'refused')
    const failed = { status: 'failed', error: { code: 'ERR_MESSAGE_NOT_FOUND' } }
    // The failure is read from the operation named 'refused', and the composer must still hold the
    // text with its lost target.
    const view = { composer: gone, operations: { refused: failed } }
    await eventually(async () => expect(await last.view()).toMatchObject(view))
  })

  // Crosses two questions: whether the answered message still exists, and whether the user closes
  // the thread before the search for it has ended.
  it.each([
    { user: 'goes on', isThere: true, leaves: false },
    { user: 'goes on, but it is gone', isThere: false, leaves: false },
    { user: 'leaves', isThere: true, leaves: true },
    { user: 'leaves, but it is gone', isThere: false, leaves: true },
  ])('looks for what an answer is about while the user $user', async ({ isThere, leaves }) => {
    const { net, desk, peer, chat, ids } = await alone(40)
    const [messageId] = ids
    await chat.run({ action: 'begin-reply', messageId })
    await chat.run({ action: 'set-text', text: 'yes' })
    if (!isThere) await chat.run({ action: 'delete-local', messageId })
    const next = await restart(net, desk)
    const before = await openOnly(next)

    // Not awaited on purpose: the next text has to be set while the first answer is still looking
    // for its message.
    void before.run({ action: 'submit-composer' })
    void before.run({ action: 'set-text', text: ' and' })
    // The composer is free at once, although 'yes' has not been sent yet.
    expect(await composerOf(before)).toEqual({ mode: 'text', text: ' and' })
    const answers = [{ body: { text: 'yes' }, reply: { messageId } }]
    if (leaves && isThere) {
      // A second answer, to the newest message, goes in behind the waiting one. The expected rows
      // fix the order: 'yes' first, then 'and' without its blank.
      void before.run({ action: 'begin-reply', messageId: ids[39] })
      void before.run({ action: 'submit-composer' })
      answers.push({ body: { text: 'and' }, reply: { messageId: ids[39] } })
    }
    if (leaves) before.thread.close()

    const after = leaves ? await chatWith(next, peer) : before
    // Where the message is found, the composer holds what was typed since, or nothing if that was
    // sent too. Where it is gone, the unsent text returns in front of the newer one: 'yes' and '
    // and' become 'yes and', again as a reply.
    const composer = isThere
      ? { mode: 'text', text: leaves ? '' : ' and' }
      : { mode: 'reply', text: 'yes and', target: { available: false } }
    await eventually(async () => {
      // On leaving, this is a new thread, so the text must have outlived the closed one.
      expect(await composerOf(after)).toMatchObject(composer)
      const own = (await after.rows()).filter(({ fromMe }) => fromMe)
      expect(own).toMatchObject(isThere ? answers : [])
    })
  })

  it('quotes the beginning of what it answers, and nothing that was deleted', async () => {
    const { desk, peer, chat } = await alone(0)
    const messageId = receive(desk, peer, 1, 'x'.repeat(70))
    await chat.run({ action: 'begin-reply', messageId })
    await chat.write('yes')
    // Of the 70 characters the quote keeps the first 60.
    const reply = { messageId, summary: 'x'.repeat(60), available: true }
    expect((await chat.rows())[1]).toMatchObject({ body: { text: 'yes' }, reply })

    await chat.run({ action: 'begin-reply', messageId })
    await chat.run({ action: 'delete-local', messageId })
    expect(await chat.write('no')).toEqual(refused('ERR_MESSAGE_NOT_FOUND'))
    // The reply sent earlier keeps its quoted words and is only marked as no longer available,
    // while the composer replaces the summary with a note.
    expect(await chat.rows()).toMatchObject([{ reply: { ...reply, available: false } }])
    const target = { available: false, summary: '消息已删除' }
    expect(await composerOf(chat)).toMatchObject({ text: 'no', target })
  })
})

describe('an edit', () => {
  it('that fails keeps its text, and the draft below it', async () => {
    const { desk, peer, chat } = await alone(0)
    const { send, reject } = scriptActions(desk)
    const messageId = sentElsewhere(desk, peer, 'helo')
    await chat.run({ action: 'set-text', text: 'a draft' })
    await chat.run({ action: 'begin-edit', messageId })
    await chat.run({ action: 'set-text', text: 'hello ' })
    await chat.run({ action: 'submit-composer' }, 'saving')
    // The edit goes out without the blank at the end, but the composer keeps 'hello ' as it was
    // typed.
    expect(send.mock.calls).toEqual([[chat.conversationId, messageId, 'hello']])
    // While the edit is being saved it can neither be sent again nor dropped.
    for (const action of ['submit-composer', 'cancel-composer'] as const) {
      expect(await chat.run({ action })).toEqual(refused('ERR_BUSY'))
    }

    // The page gets the code ERR_SEND_FAILED in the composer and in the operation, not the words
    // of this error.
    reject(new Error('with words that are not for the page'))
    const failed = { status: 'failed', error: { code: 'ERR_SEND_FAILED' } }
    const view = { composer: { text: 'hello ', ...failed }, operations: { saving: failed } }
    await eventually(async () => expect(await chat.view()).toMatchObject(view))
    // Now that the edit has failed it can be cancelled, which brings back the draft written before
    // it began.
    await chat.run({ action: 'cancel-composer' })
    expect(await composerOf(chat)).toEqual({ mode: 'text', text: 'a draft' })
  })

  it('keeps the quote of a reply, and sends nothing for the same words', async () => {
    const { desk, peer, chat } = await alone(0)
    const { send } = scriptActions(desk)
    const reply = (text: string) => `\0\0reply:{"t":"${text}","q":{"i":"m1","s":"Bob","d":"so?"}}`
    const messageId = sentElsewhere(desk, peer, reply('yes'))
    // ' yes ' is the old text once its blanks are cut, so nothing is sent. 'no' goes out in the
    // full reply form with the quote unchanged. The check at the start of the second round also
    // shows that the first edit was closed.
    for (const text of [' yes ', 'no']) {
      expect(await composerOf(chat)).toMatchObject({ mode: 'text' })
      await chat.run({ action: 'begin-edit', messageId })
      await chat.write(text)
    }
    expect(send.mock.calls).toEqual([[chat.conversationId, messageId, reply('no')]])
  })

  it('leaves the mentions of a text as they are while its words are', async () => {
    const { desk, peer, chat } = await alone(0)
    const { send } = scriptActions(desk)
    const mention = '\0\0mention:{"t":"hi @bob","m":[{"d":"ab","s":3,"e":7}]}'
    const messageId = sentElsewhere(desk, peer, mention)
    await chat.run({ action: 'begin-edit', messageId })
    expect(await composerOf(chat)).toMatchObject({ mode: 'edit', text: 'hi @bob' })
    await chat.run({ action: 'submit-composer' })
    expect([send.mock.calls, (await composerOf(chat)).mode]).toEqual([[], 'text'])
  })

  it('ends when the user begins an answer', async () => {
    const { desk, peer, chat, ids } = await alone()
    await chat.run({ action: 'begin-edit', messageId: sentElsewhere(desk, peer, 'helo') })
    // Accepted without cancelling first: the open edit gives way to the reply.
    await chat.run({ action: 'begin-reply', messageId: ids[0] })
    expect(await composerOf(chat)).toMatchObject({ mode: 'reply', target: { messageId: ids[0] } })
  })
})

it('fetches the reactions to what it shows until it is closed', async () => {
  const { desk, peer, chat, ids } = await alone()
  const { actions, install } = desk.data()
  const reconcile = vi.fn(async () => {})
  install({ actions: actions && { ...actions, reconcile } })
  // Opened after the replacement was installed, so that this thread works with the mock.
  const { thread } = await chatWith(desk, peer)
  // The mock keeps a reference to the object it was given. The one recorded call can therefore
  // show `cancelled` as false now and as true after the close, without a second call.
  const until = (cancelled: boolean) =>
    expect(reconcile).toHaveBeenCalledExactlyOnceWith(chat.conversationId, ids, { cancelled })
  until(false)
  thread.close()
  await eventually(() => until(true))
})

it('sends a reaction once, and none that changes nothing', async () => {
  const { desk, chat, ids } = await alone()
  const { send, resolve } = scriptActions(desk)
  const react = (selected: boolean) =>
    chat.run({ action: 'set-reaction', messageId: ids[0], emoji: '👍', selected })
  // Taking away a reaction that was never set is accepted but sends nothing, which is why one call
  // is counted further down.
  expect(await react(false)).toMatchObject(ACCEPTED)
  expect(await react(true)).toMatchObject(ACCEPTED)
  expect(await react(true)).toEqual(refused('ERR_BUSY'))
  expect(send).toHaveBeenCalledTimes(1)
  resolve()
  // Refused as busy until the first reaction has ended, hence the repeated tries.
  await eventually(async () => expect(await react(true)).toMatchObject(ACCEPTED))
})

it('refuses what a message or the program does not offer, and keeps no record of it', async () => {
  const { desk, chat, ids } = await alone()
  const [messageId] = ids
  const cases: [ThreadCommand, string][] = [
    [{ action: 'set-text', text: 'a\0b' }, 'ERR_ARGUMENT'],
    [{ action: 'begin-edit', messageId }, 'ERR_FORBIDDEN'],
    [{ action: 'retry-message', messageId }, 'ERR_FORBIDDEN'],
    [{ action: 'copy', messageId: 'gone' }, 'ERR_MESSAGE_NOT_FOUND'],
    [{ action: 'request-delete' }, 'ERR_EMPTY_SELECTION'],
    [{ action: 'confirm-delete' }, 'ERR_CONFIRMATION_REQUIRED'],
    [{ action: 'load-older', cursor: 'made up' }, 'ERR_CURSOR_INVALID'],
    [{ action: 'submit-forward', targetIds: ids }, 'ERR_INVALID_STATE'],
    [{ action: 'submit-attachments' }, 'ERR_INVALID_STATE'],
  ]
  for (const [command, code] of cases) {
    expect(await chat.run(command), command.action).toEqual(refused(code))
  }
  // None of the refused commands may leave an entry behind.
  expect((await chat.view()).operations).toEqual({})
  await chat.run({ action: 'copy', messageId })
  expect(desk.copied).toEqual(['text 1'])
})

it('deletes a selection once that is confirmed, all of it or nothing', async () => {
  const { chat, ids } = await alone(4)
  const select = (...messageIds: string[]) => chat.run({ action: 'select', messageIds })
  // The second message is named twice and counts once, in the place where it first came: the
  // selection is the second message, then the first.
  await select(ids[1], ids[0], ids[1])
  await chat.run({ action: 'request-delete' })
  const confirming = { active: true, ids: [ids[1], ids[0]], confirmingDelete: true }
  expect(await select(ids[2])).toEqual(refused('ERR_BUSY'))
  // Takes one selected message away behind the open question. Confirming then deletes nothing, so
  // 'text 2' stays, and the question remains open with both ids.
  await chat.run({ action: 'delete-local', messageId: ids[0] })
  expect(await chat.run({ action: 'confirm-delete' })).toEqual(refused('ERR_MESSAGE_NOT_FOUND'))
  expect((await chat.view()).selection).toEqual(confirming)
  expect(await chat.texts()).toEqual(['text 2', 'text 3', 'text 4'])

  await chat.run({ action: 'cancel-delete' })
  // Replaces the earlier selection, so the deleted id is gone from it and the confirmation can
  // succeed.
  await select(ids[1], ids[3])
  await chat.run({ action: 'request-delete' })
  await chat.run({ action: 'confirm-delete' })
  expect(await chat.texts()).toEqual(['text 3'])
  expect((await chat.view()).selection).toEqual({ active: false, ids: [], confirmingDelete: false })
})

it('leads to older messages page by page, with a cursor that is good for one', async () => {
  const { net, desk, ids } = await alone(70)
  const chat = await openOnly(await restart(net, desk))
  // The first page leads to 60 messages, and the second brings the last 10, after which there is
  // no cursor left.
  for (const length of [60, 70]) {
    const cursor = (await chat.view()).olderCursor ?? ''
    // Reading the view again must not change the cursor, or the page could hold one that is
    // already void.
    expect((await chat.view()).olderCursor).toBe(cursor)
    await chat.run({ action: 'load-older', cursor })
    await eventually(async () => expect(await chat.rows()).toHaveLength(length))
    expect(await chat.run({ action: 'load-older', cursor })).toEqual(refused('ERR_CURSOR_INVALID'))
  }
  expect((await chat.rows()).map(({ id }) => id)).toEqual(ids)
  expect((await chat.view()).olderCursor).toBeNull()
})

describe('the page', () => {
  it('hears once of many changes, and keeps the messages that did not change', async () => {
    const { desk, peer, chat } = await alone(2)
    const changes = await changesOf(chat)
    // Collects the message lists of all snapshots so far, leaving out errors and lists that are
    // still loading.
    const shown = () =>
      changes.flatMap((change) => {
        const messages = change.kind === 'snapshot' ? change.snapshot.data.messages : undefined
        return messages?.status === 'ready' ? [messages.value] : []
      })
    await chat.run({ action: 'set-text', text: 'h' })
    const typed = { snapshot: { data: { composer: { text: 'h' } } } }
    await eventually(() => expect(changes.at(-1)).toMatchObject(typed))
    const [before] = shown().slice(-1)

    // Three messages arrive without a pause. Lists of 2 and 5 are seen but none of 3 or 4, so the
    // changes were told together.
    for (const seq of [3, 4, 5]) receive(desk, peer, seq)
    await eventually(() => expect(shown().at(-1)).toHaveLength(5))
    expect(new Set(shown().map(({ length }) => length))).toEqual(new Set([2, 5]))
    // Compared by identity: the row that did not change must be the same object, not an equal
    // copy.
    expect(shown().at(-1)?.[1]).toBe(before[1])
  })

  it('is told while the conversation is hidden, and goes on when it is back', async () => {
    const { desk, peer, chat } = await alone()
    const { conversationId } = chat
    const changes = await changesOf(chat)
    await desk.conversations.perform({ session: desk.session(), conversationId, action: 'hide' })
    const error = { kind: 'error', error: { code: 'ERR_FORBIDDEN' } }
    await eventually(() => expect(changes.at(-1)).toEqual(error))
    expect(await chat.write('hello')).toEqual(refused('ERR_FORBIDDEN'))
    // A hidden conversation cannot be opened anew either.
    await expect(desk.open(conversationId)).rejects.toThrow('ERR_FORBIDDEN')

    // A new message is enough to bring the conversation back, and the old subscription goes on
    // with snapshots after its error.
    receive(desk, peer, 2)
    await eventually(() => expect(changes.at(-1)?.kind).toBe('snapshot'))
  })

  it('can do nothing more once the account is left', async () => {
    const { desk, chat } = await alone()
    const changes = await changesOf(chat)
    await desk.owner.switchAccount(null)
    // The invalidation has to be the last thing a subscriber hears, and later commands fail by
    // their old session.
    expect(changes.at(-1)).toEqual({ kind: 'invalidated' })
    expect(await chat.write('hello')).toEqual(refused('ERR_STALE_SESSION'))
  })
})

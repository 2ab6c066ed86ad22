/*
 * Runs the message service against a headless desk and checks its rules through the answers that a
 * page would get. The first group follows which conversation counts as looked at, and reads the
 * unread count or the core's active conversation as proof. The others take sending, retrying,
 * deleting and paging through their refusals as well as their successes. Several steps build on
 * the state left by the step before, so their order matters.
 */
import { describe, expect, it, vi } from 'vitest'
import {
  alone,
  chatWith,
  connected,
  entryOf,
  eventually,
  peerOf,
  receive,
  refused,
  restart,
} from '../../../../test/headless/chats.ts'
import type { MessagesThread, MessagesThreadData } from '../../../bridge/chat/index.ts'
import type { SnapshotChange } from '../../../bridge/index.ts'

vi.setConfig({ testTimeout: 60_000 })

/**
 * Throws on a failed snapshot, so a test does not go on with empty data. Messages that are still
 * loading give no lines.
 */
async function viewOf(thread: MessagesThread) {
  const answer = await thread.getSnapshot()
  if (!answer.ok) throw new Error(answer.error.code)
  const { data } = answer.value
  return { ...data, lines: data.messages.status === 'ready' ? data.messages.value : [] }
}

describe('the conversation on the screen', () => {
  it('is read only while the window is in front', async () => {
    const { desk, chat } = await alone()
    const unread = async () => (await entryOf(desk)).unread
    // Minimized before the look: the service notes the conversation but does not make it active,
    // so the one message stays unread. The restore event then activates it without another call
    // from the page.
    desk.window.minimized = true
    expect(await chat.look()).toMatchObject({ ok: true })
    expect(await unread()).toBe(1)
    desk.window.minimized = false
    desk.window.emit('restore')
    expect(await unread()).toBe(0)
  })

  it('is none after one was refused', async () => {
    const { desk, peer, chat } = await alone()
    await chat.look()
    // The refused call has already forgotten the earlier conversation when it fails, so turning to
    // the window afterwards marks nothing as read.
    const answer = await desk.messages.setVisibleConversation('gone', desk.session())
    expect(answer).toEqual(refused('ERR_MESSAGE_CONVERSATION'))
    receive(desk, peer, 2)
    desk.window.turn(true)
    expect(await entryOf(desk)).toMatchObject({ unread: 1 })
  })

  it('is the last one that the page has named', async () => {
    const { desk, chat } = await alone()
    const other = await chatWith(desk, peerOf('c'))
    // Both calls start before either has loaded. The first finds its ticket outdated and returns
    // without activating anything, which leaves its message unread.
    await Promise.all([chat.look(), other.look()])
    expect(desk.core().messages.activeConversationId()).toBe(other.conversationId)
    expect(await entryOf(desk)).toMatchObject({ unread: 1 })
  })

  it('is none once the page is gone', async () => {
    const { desk, chat } = await alone()
    await chat.look()
    desk.window.page.emit('navigated')
    expect(desk.core().messages.activeConversationId()).toBeNull()
  })
})

it('sends a text once for a request, and clears the draft that it was', async () => {
  const { desk, chat } = await alone(0)
  const { conversationId } = chat
  const thread = desk.messages.thread(conversationId)
  const send = (text: string, requestId: string) =>
    desk.messages.sendText({ conversationId, text, requestId })

  // These three are refused before the request log is asked, so the id 'a' is still free for the
  // accepted send below.
  expect(await send(' \n', 'a')).toEqual(refused('ERR_MESSAGE_ARGUMENT'))
  expect(await send('\0\0react:{}', 'a')).toEqual(refused('ERR_MESSAGE_ARGUMENT'))
  expect(await send('x'.repeat(20_001), 'a')).toEqual(refused('ERR_MESSAGE_TOO_LONG'))
  await thread.setDraft('hi ')
  const accepted = { ok: true, value: { outcome: 'accepted', requestId: 'a' } }
  // The second call has the same id and the same text: it is accepted again, but only one line
  // appears. The draft 'hi ' stays, as it differs from 'hi' by a blank.
  expect([await send('hi', 'a'), await send('hi', 'a')]).toEqual([accepted, accepted])
  expect(await send('ho', 'a')).toEqual(refused('ERR_MESSAGE_REQUEST_REUSED'))
  expect(await viewOf(thread)).toMatchObject({ draftText: 'hi ', lines: [{ text: 'hi' }] })
  // Now the sent text equals the draft to the letter, so the draft is cleared, though the line
  // itself shows 'hi' without the blank.
  await send('hi ', 'b')
  expect(await viewOf(thread)).toMatchObject({ draftText: '', lines: [{}, { text: 'hi' }] })
})

it('tries again only what has failed, and deletes only what is there', async () => {
  const { desk, chat } = await alone(0)
  const { conversationId } = chat
  await chat.write('hello')
  const [{ id: messageId }] = await chat.rows()
  const retry = () => desk.messages.retry({ conversationId, messageId, requestId: 'a' })
  // The refusal is thrown inside the logged run, so the id 'a' is not recorded and the same
  // request can succeed after the interruption.
  expect(await retry()).toEqual(refused('ERR_MESSAGE_NOT_RETRYABLE'))
  await desk.data().transfers.interrupt()
  expect(await retry()).toMatchObject({ ok: true })
  expect(await chat.statuses()).toEqual(['sending'])

  const remove = () => desk.messages.deleteLocal(conversationId, messageId)
  expect([await remove(), await remove()]).toEqual([{ ok: true }, refused('ERR_MESSAGE_NOT_FOUND')])
  await eventually(async () => expect(await desk.data().transfers.hasPending()).toBe(false))
})

it('shows lines of text page by page, until the account is left', async () => {
  const { net, peer, chat, ...first } = await alone(40)
  const desk = await restart(net, first.desk)
  const thread = desk.messages.thread(chat.conversationId)
  const changes: SnapshotChange<MessagesThreadData>[] = []
  await thread.subscribe((change) => changes.push(change))
  const cursor = (await viewOf(thread)).olderCursor ?? ''
  expect(await thread.loadOlder(cursor)).toEqual({ ok: true })
  // A cursor is used up by the page it loaded, so the second use is refused.
  expect(await thread.loadOlder(cursor)).toEqual(refused('ERR_MESSAGE_CURSOR'))

  await connected(desk)
  // A body that is not plain text arrives as the 41st line, after the 40 earlier ones, and must
  // show no trace of its content.
  const id = receive(desk, peer, 41, '\0\0poll:{"secret":1}')
  const { lines, olderCursor } = await viewOf(thread)
  const other = { id, kind: 'other', fromMe: false, timestamp: expect.any(Number) }
  expect([lines.length, lines.at(-1), olderCursor]).toEqual([41, other, null])
  const data = { messages: { value: lines } }
  await eventually(() => expect(changes.at(-1)).toMatchObject({ snapshot: { data } }))

  await desk.owner.switchAccount(null)
  expect(changes.at(-1)).toEqual({ kind: 'invalidated' })
  expect(await thread.getSnapshot()).toMatchObject({ ok: false })
})

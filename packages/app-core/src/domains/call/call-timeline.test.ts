/*
 * Runs the call timeline against real conversation state and storage in a temporary installation,
 * which a second run can open again to show what was kept. Records go in through one helper, and
 * the snapshots of the state show the rows and unread counts that result. A hook between storing
 * and showing a row lets a test act in just that gap.
 */
import { CallResult, type CallTerminal, TerminalSource } from '@quorl/protocol-ts'
import { expect, it, onTestFinished, vi } from 'vitest'
import { openConversations } from '../conversation/testing/conversations.ts'
import { ALICE, BOB } from '../message/testing/account.ts'
import { temporaryInstallation } from '../message/testing/temporary.ts'
import { type CallRecord, createCallTimeline } from './call-timeline.ts'
import { MEETING, missed } from './testing/events.ts'

const CAROL = `did:vq:${'ca'.repeat(16)}`
/**
 * Spread over a terminal, this makes it the word of the server side, which outranks a peer's in
 * the tests below.
 */
const SERVED = {
  source: TerminalSource.TERMINAL_SOURCE_SIDECAR,
  instanceId: new Uint8Array(16).fill(1),
  stateVersion: 1n,
}

/** Alice's calls, as one run of her program has them. */
async function calls(installation = temporaryInstallation()) {
  const run = installation.start()
  const { state, storage, chats, stop } = run
  const { timeline: conversations } = await openConversations(run, ALICE)
  onTestFinished(stop)
  const app = { isForeground: true, whileStored: async (_convId: string) => {} }
  const { appendCallRecord } = createCallTimeline(state, {
    ...storage,
    ...chats,
    ...conversations,
    // The hook runs when the row is in the database but not yet in the state, where a page load
    // can get in between.
    async upsertMessage(db, convId, row) {
      await chats.upsertMessage(db, convId, row)
      await app.whileStored(convId)
    },
    isAppForeground: () => app.isForeground,
    notifyCallRecord() {},
  })

  // By default this is a missed call from Bob, told by the peer. Fields of the terminal and of the
  // record can be changed apart from each other.
  function add(more: Partial<CallTerminal> = {}, peerDid = BOB, record: Partial<CallRecord> = {}) {
    const terminal = missed(more)
    const { meetingId } = terminal
    const isTalk = terminal.result === CallResult.CALL_RESULT_ANSWERED
    return appendCallRecord(peerDid, {
      meetingId,
      ts: Number(terminal.endedAtMs),
      observation: { origin: 'peer', terminal },
      result: isTalk ? 'answered' : 'missed',
      mediaType: 'audio',
      durationMs: 0,
      outgoing: false,
      text: isTalk ? 'a talk' : 'missed',
      ...record,
    })
  }
  return { ...conversations, state, storage, app, add, stop, installation }
}

it('writes a call once, keeps it, and lets only a stronger word change it', async () => {
  const first = await calls()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // All three carry one meeting id. The first makes the row and the others find it, so the end at
  // 5 does not move the row from 61_000.
  await Promise.all([first.add(), first.add(), first.add({ endedAtMs: 5n })])
  expect(first.state.snapshot()).toMatchObject([
    { did: BOB, unread: 1, messages: [{ id: `call:${MEETING}`, text: 'missed', ts: 61_000 }] },
  ])
  await first.stop()

  const { state, add } = await calls(first.installation)
  const talk = {
    result: CallResult.CALL_RESULT_ANSWERED,
    connectedAtMs: 1000n,
    durationMs: 60_000n,
  }
  await add({ ...SERVED, ...talk })
  // The weaker word comes last and must not turn the talk back into a missed call.
  await add()
  const [{ unread, messages }] = state.snapshot()
  expect([unread, messages]).toMatchObject([0, [{ text: 'a talk', call: { result: 'answered' } }]])
  // The meeting id is already taken by the row in Bob's conversation.
  await expect(add({}, CAROL)).rejects.toThrow('call history peer mismatch')
})

// The columns are whether the chat is open, whether the app is in front, and the unread count
// expected. A call counts as seen when both are true.
it.each([
  ['in front of the user', true, true, 0],
  ['behind their back', true, false, 1],
  ['in another chat', false, true, 1],
])('counts a missed call %s', async (_, isOpen, isForeground, unread) => {
  const { add, app, state, addConversation } = await calls()
  const id = addConversation(BOB)
  Object.assign(app, { isForeground })
  if (isOpen) state.activeConversationId = id
  await add()
  expect(state.snapshot()).toMatchObject([{ unread }])
})

it('shows a call of long ago once, and counts it until somebody has answered it', async () => {
  const first = await calls()
  const id = first.addConversation(BOB)
  // These rows, at 70_001 to 70_031, are all later than the call at 61_000, so the next run starts
  // with a page that does not reach back to it.
  for (let seq = 1; seq <= 31; seq++) {
    const text = { id: `later:${seq}`, fromMe: true, text: 'later', ts: 70_000 + seq }
    first.state.replace(id, (chat) => ({ ...chat, messages: [...chat.messages, text] }))
    first.storage.persistMsg(id, text)
  }
  // The rows were handed over without waiting, so they have to reach the disk before the run
  // stops.
  await first.storage.flushWrites()
  await first.stop()

  const { state, storage, app, add } = await calls(first.installation)
  await add()
  expect(state.snapshot()).toMatchObject([{ unread: 1, hasMore: true }])
  const talk = { result: CallResult.CALL_RESULT_ANSWERED, connectedAtMs: 1000n }
  await add({ ...SERVED, ...talk, durationMs: 60_000n })
  expect(state.snapshot()).toMatchObject([{ unread: 0 }])

  app.whileStored = storage.loadOlderMessages // the user scrolls up
  // Another meeting id makes a new row. The page loaded in the gap already brings it, and it must
  // not stand there twice.
  await add({ meetingId: 'N'.repeat(22) })
  const [{ messages }] = state.snapshot()
  expect(messages.flatMap(({ call, id }) => (call ? [id] : []))).toHaveLength(2)
})

it('drops what belonged to an account that was left meanwhile', async () => {
  const { add, state } = await calls()
  // The owner is noted at the call itself, so clearing the state before the queue is done makes
  // the record void without an error.
  const adding = add()
  state.clear()
  await adding
  // This record names its account, and with no such owner in place it fails instead of being
  // dropped.
  await expect(add({}, BOB, { accountDid: ALICE })).rejects.toThrow('account is not ready')
  expect(state.snapshot()).toEqual([])
})

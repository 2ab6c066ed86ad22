import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { type Conversation, conversationOf, withUnread } from '../../message/index.ts'
import { ALICE, BOB } from '../../message/testing/account.ts'
import { temporaryInstallation } from '../../message/testing/temporary.ts'
import { openConversations } from '../testing/conversations.ts'

const done = async () => {}

/** Alice's conversations as one run of the program has them, with Bob's opened. */
async function chat(installation = temporaryInstallation()) {
  const run = installation.start()
  const { state, storage, chats, accounts, stop } = run
  const { prefs, timeline } = await openConversations(run, ALICE)
  await timeline.afterAccountLoaded(ALICE, done(), done())
  onTestFinished(stop)

  function change(convId: string, update: (conversation: Conversation) => Conversation): void {
    state.replace(convId, (conversation) => withUnread(update(conversation)))
    state.persistConversation(convId)
  }
  const convId = timeline.addConversation(BOB)

  return {
    ...timeline,
    state,
    storage,
    chats,
    accounts,
    prefs,
    change,
    convId,
    installation,
    leave: stop,
    rows: () => conversationOf(state, convId)?.messages,

    /** As when a message comes. */
    receive(peerDid: string, ts: number): void {
      const id = timeline.addConversation(peerDid)
      timeline.reviveConv(id)
      const row = { id: `${peerDid}:${ts}`, fromMe: false, text: `text ${ts}`, ts }
      change(id, (latest) => ({ ...latest, messages: [...latest.messages, row] }))
      storage.persistMsg(id, row)
    },
  }
}

describe('opening a conversation', () => {
  it('finds the one that is there, however the peer is written', async () => {
    const { addConversation, convId, state } = await chat()
    expect(addConversation(BOB.replace('did:vq:', 'did:vorlink:').toUpperCase(), 'Bob')).toBe(
      convId,
    )
    expect(addConversation('did:vq:c4', ' Carol ')).not.toBe(convId)
    expect(state.snapshot()).toMatchObject([{ name: 'Carol' }, { id: convId, name: undefined }])
  })

  it('makes a group anonymous once a message shows that it is, and never the reverse', async () => {
    const { addGroupConversation, conversationIdForGroup, state } = await chat()
    const id = addGroupConversation('ab', 'Sea')
    expect(addGroupConversation('ab', '', 'privacy')).toBe(id)
    expect(addGroupConversation('ab', '')).toBe(conversationIdForGroup('ab'))
    expect(state.snapshot()[0]).toMatchObject({ id, kind: 'privacy', name: 'Sea' })
  })
})

describe('a deleted conversation', () => {
  it('is gone for good, even if the program ends before the catch-up does', async () => {
    const { removeConversation, setCatchUpBeforeDelete, convId, prefs, ...alice } = await chat()
    const { persistMsg, persistRenamed } = alice.storage
    alice.receive(BOB, 1)
    const { promise: caughtUp, resolve: catchUp } = Promise.withResolvers<void>()
    setCatchUpBeforeDelete(() => caughtUp)
    prefs.setDeleted(alice.conversationSessionId(convId) ?? '', true)
    removeConversation(convId)
    const [row] = alice.rows() ?? []
    persistMsg(convId, row)
    const confirmed = { ...row, id: 'confirmed' }
    alice.change(convId, (latest) => ({ ...latest, messages: [confirmed] }))
    await persistRenamed(convId, row.id, confirmed)
    persistMsg(convId, confirmed)
    await alice.leave()

    const next = await chat(alice.installation)
    expect(next.rows()).toEqual([])
    expect(next.prefs.isConvVisible(next.conversationSessionId(next.convId) ?? '')).toBe(false)
    catchUp()
  })

  it('takes along what arrives during the catch-up, and comes back with the next message', async () => {
    const { removeConversation, setCatchUpBeforeDelete, convId, state, ...alice } = await chat()
    alice.receive(BOB, 1)
    const { promise: caughtUp, reject: goOffline } = Promise.withResolvers<void>()
    setCatchUpBeforeDelete(() => caughtUp)
    state.activeConversationId = convId
    removeConversation(convId)
    expect(state.activeConversationId).toBeNull()
    alice.receive(BOB, 2)
    goOffline(new Error('offline'))
    await vi.waitFor(() => expect(state.snapshot()).toEqual([]))
    alice.receive(BOB, 3)
    await alice.leave()

    const next = await chat(alice.installation)
    expect(next.state.snapshot()).toMatchObject([{ messages: [{ text: 'text 3' }] }])
    expect(next.rows()).toHaveLength(1)
  })

  it('is known where it comes again, also what is not loaded, and holds up no pull', async () => {
    const before = await chat()
    for (let ts = 1; ts <= 40; ts++) before.receive(BOB, ts)
    await before.leave()
    const { removeConversation, setCatchUpBeforeDelete, convId, state, storage } = await chat(
      before.installation,
    )
    let isWritten = false
    setCatchUpBeforeDelete(async () => {
      storage.persistMsg(convId, { id: `${BOB}:41`, fromMe: false, text: 'text 41', ts: 41 })
      isWritten = await storage.flushWrites()
    })
    removeConversation(convId)
    await vi.waitFor(() => expect(state.snapshot()).toEqual([]))
    const isKnown = await storage.wasDeleted({ id: `${BOB}:1`, text: 'text 1' })
    expect({ isWritten, isKnown }).toEqual({ isWritten: true, isKnown: true })
  })

  it('leaves alone what is written while the store is silent', async () => {
    const { removeConversation, setCatchUpBeforeDelete, convId, state, ...alice } = await chat()
    alice.receive(BOB, 1)
    const { promise: caughtUp, resolve: catchUp } = Promise.withResolvers<void>()
    setCatchUpBeforeDelete(() => caughtUp)
    removeConversation(convId)
    expect(alice.addConversation(BOB)).toBe(convId)
    const now = state.serverTimeNow()
    const next = alice.addConversation(BOB, undefined, now)
    expect(alice.addConversation(BOB, undefined, now)).toBe(next)
    alice.receive(BOB, 2)
    catchUp()
    await alice.leave()

    const again = await chat(alice.installation)
    expect(again.convId).toBe(next)
    expect(again.rows()).toMatchObject([{ text: 'text 2' }])
  })

  it('leaves nothing beside the one that took its place, even if the program ends meanwhile', async () => {
    const { removeConversation, setCatchUpBeforeDelete, convId, state, ...alice } = await chat()
    setCatchUpBeforeDelete(() => new Promise(() => {}))
    removeConversation(convId)
    alice.receive(BOB, 1)
    const next = alice.addConversation(BOB, undefined, state.serverTimeNow())
    alice.receive(BOB, 2)
    await alice.leave()

    const { state: later } = await chat(alice.installation)
    expect(later.snapshot()).toMatchObject([{ id: next, messages: [{ text: 'text 2' }] }])
  })

  it('goes as soon as there is room, and leaves the next one alone', async () => {
    const { removeConversation, convId, state, accounts, ...alice } = await chat()
    alice.receive(BOB, 1)
    const db = accounts.getAccountDb()
    const full = "BEGIN SELECT RAISE(FAIL, 'full'); END"
    await db?.execAsync(`CREATE TRIGGER no_room BEFORE DELETE ON conversation ${full}`)
    vi.useFakeTimers({ toFake: ['setTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    removeConversation(convId)
    await expect.poll(() => state.snapshot()).toEqual([])
    alice.receive(BOB, 2)
    await db?.execAsync('DROP TRIGGER no_room')
    vi.runAllTimers()
    await alice.leave()

    const { state: later } = await chat(alice.installation)
    expect(later.snapshot()).toMatchObject([{ messages: [{ text: 'text 2' }] }])
  })

  it('is a group that nobody has written in, or none', async () => {
    const { addGroupConversation, removeGroupConversationIfEmpty, state, chats, accounts } =
      await chat()
    const id = addGroupConversation('ab', 'Sea')
    const db = accounts.getAccountDb()
    if (!db) throw new Error('closed')
    await chats.upsertMessage(db, id, { id: 'm1', fromMe: false, text: 'hi', ts: 1 })
    expect(await removeGroupConversationIfEmpty('ab')).toBe(false)
    await chats.deleteMessage(db, 'm1')
    expect(await removeGroupConversationIfEmpty('ab')).toBe(true)
    expect(await removeGroupConversationIfEmpty('cd')).toBe(false)
    await vi.waitFor(() => expect(state.snapshot()).toHaveLength(1))
  })
})

it('takes over what another device has read, and never less', async () => {
  const { receive, applyRemoteWatermark, conversationSessionId, convId, state } = await chat()
  for (const ts of [1001, 1002, 1003]) receive(BOB, ts)
  const sessionId = conversationSessionId(convId) ?? ''
  applyRemoteWatermark([{ sessionId, readWatermark: 1002 }])
  expect(state.snapshot()).toMatchObject([{ unread: 1, lastReadTs: 1002 }])
  applyRemoteWatermark([{ sessionId, readWatermark: 1001 }])
  expect(state.snapshot()).toMatchObject([{ unread: 1, lastReadTs: 1002 }])
})

it('carries mutes and reading times of earlier builds over into the preferences', async () => {
  const first = await chat()
  first.receive(BOB, 1001)
  first.change(first.convId, (latest) => ({ ...latest, lastReadTs: 1001 }))
  const db = first.accounts.getAccountDb()
  if (!db) throw new Error('closed')
  await first.chats.setConversationMutedRow(db, first.convId, true)
  await db.runAsync('DELETE FROM conv_pref')
  await first.leave()

  const { prefs, conversationSessionId, convId, leave, installation } = await chat(
    first.installation,
  )
  const sessionId = conversationSessionId(convId) ?? ''
  expect(prefs.getPref(sessionId)).toMatchObject({ muted: true, readWatermark: 1001 })
  prefs.setMuted(sessionId, false)
  await leave()
  expect((await chat(installation)).prefs.isConvMuted(sessionId)).toBe(false)
})

it('lists conversations as they were, offline and after a restart', async () => {
  const { addConversation, receive, prefs, conversationSessionId, ...alice } = await chat()
  const dids = ['a1', 'a2', 'a3', 'a4'].map((hex) => `did:vq:${hex.repeat(16)}`)
  const sessions = dids.map((did, i) => {
    receive(did, 1001 + i)
    return conversationSessionId(addConversation(did)) ?? ''
  })
  prefs.setPinned(sessions[0], true)
  prefs.setMuted(sessions[1], true, 9000)
  prefs.setDraft(sessions[2], { text: 'later', updatedAt: 8000 })
  prefs.setHidden(sessions[3], true)
  await alice.leave()

  const next = await chat(alice.installation)
  const entries = next.state.snapshot().flatMap(({ id, messages }) => {
    const sessionId = next.conversationSessionId(id) ?? ''
    const { draft } = next.prefs.getPref(sessionId)
    const lastActiveAt = Math.max(draft?.updatedAt ?? 0, messages.at(-1)?.ts ?? 0)
    return next.prefs.isConvVisible(sessionId) && messages.length > 0
      ? [{ sessionId, lastActiveAt }]
      : []
  })
  const listed = next.prefs.sortSessionsForList(entries).map(({ sessionId }) => sessionId)
  expect(listed).toEqual([sessions[0], sessions[2], sessions[1]])
  expect(next.prefs.isConvMuted(sessions[1], 8999)).toBe(true)
})

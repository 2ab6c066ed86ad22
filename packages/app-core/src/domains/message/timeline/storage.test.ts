import { describe, expect, it, vi } from 'vitest'
import { ALICE, BOB } from '../testing/account.ts'
import { temporaryInstallation } from '../testing/temporary.ts'
import type { ChatMessage, Conversation } from './message.ts'
import { createMessageStorage } from './storage.ts'

const DEVICE = 'd0'.repeat(16)

const received = (seq: number, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: `${DEVICE}:${seq}`,
  fromMe: false,
  text: `text ${seq}`,
  ts: seq,
  order: { l: seq, c: 0, dev: DEVICE, seq },
  ...more,
})

const chat = (id: string, more: Partial<Conversation> = {}): Conversation => ({
  id,
  did: BOB,
  unread: 0,
  messages: [],
  hasMore: false,
  ...more,
})

/** An account that is loaded, with what another run has left there. */
async function loaded(...stored: Conversation[]) {
  const installation = temporaryInstallation()
  const before = installation.start()
  const db = await before.accounts.openAccountDb(ALICE)
  for (const conversation of stored) {
    await before.chats.upsertConversation(db, conversation, 1)
    for (const row of conversation.messages)
      await before.chats.upsertMessage(db, conversation.id, row)
  }
  // A build that knew no watermarks has left none.
  await db.runAsync("UPDATE conversation SET last_read_ts = 0 WHERE id = 'old'")
  await before.stop()
  const account = installation.start()
  await account.storage.loadChatForDid(ALICE)
  return { ...account, installation }
}

describe('an account', () => {
  it('comes back as it was left, its unread messages counted anew', async () => {
    const rows = [received(1), received(2, { fromMe: true, status: 'read' }), received(3)]
    const { state } = await loaded(
      chat('c1', { unread: 9, lastReadTs: 2, messages: rows }),
      chat('old', { messages: rows.map((row) => ({ ...row, id: `${row.id}0` })) }),
      // The program ended after the row was written, and before it was counted.
      chat('c2', { messages: [received(6, { id: 'x6' })] }),
      chat('c3', { unread: 2, messages: [received(5, { id: 'x5' })] }),
    )
    expect(state.snapshot()).toMatchObject([
      { id: 'c2', unread: 1, lastReadTs: 0 },
      { id: 'c3', unread: 1, lastReadTs: 0 },
      { id: 'c1', unread: 1, lastReadTs: 2, messages: rows },
      { id: 'old', unread: 0, lastReadTs: 3 },
    ])
    expect([state.isLoaded(), state.loading]).toEqual([true, false])
  })

  it('that is left while it loads leaves nothing on the next one', async () => {
    const account = temporaryInstallation().start()
    const { promise: aliceOpens, resolve: openAlice } = Promise.withResolvers<void>()
    const { state, ports } = account
    const storage = createMessageStorage(state, {
      ...ports,
      openAccountDb: async (did) => {
        if (did === ALICE) await aliceOpens
        return ports.openAccountDb(BOB)
      },
      loadChats: async () => [chat(`of ${state.ownerDid}`)],
    })
    const alice = storage.loadChatForDid(ALICE)
    await storage.loadChatForDid(BOB)
    openAlice()
    await alice
    expect(state.snapshot().map(({ id }) => id)).toEqual([`of ${BOB}`])
    expect(state).toMatchObject({ ownerDid: BOB, loading: false, loaded: true })
  })

  it('whose database does not open is empty, not loading for ever', async () => {
    const { state, ports } = temporaryInstallation().start()
    const notified = vi.fn()
    state.subscribe(notified)
    const openAccountDb = () => Promise.reject(new Error('damaged'))
    await createMessageStorage(state, { ...ports, openAccountDb }).loadChatForDid(ALICE)
    expect(state).toMatchObject({ conversations: [], loading: false, loaded: true })
    expect(notified).toHaveBeenCalledTimes(2)
  })
})

describe('messages', () => {
  const show = (
    state: Awaited<ReturnType<typeof loaded>>['state'],
    row: ChatMessage,
    convId: string,
  ) =>
    state.replace(convId, (conversation) => ({
      ...conversation,
      messages: [...conversation.messages, row],
    }))

  it('of a conversation that a batch has just opened are stored with it', async () => {
    const { state, storage, stop, installation } = await loaded()
    state.beginMergeBatch()
    state.conversations = [chat('c1', { messages: [received(1)] })]
    storage.persistConv('c1')
    storage.persistMsg('c1', received(1))
    state.endMergeBatch()
    await stop()

    const next = installation.start()
    await next.storage.loadChatForDid(ALICE)
    expect(next.state.snapshot()).toMatchObject([{ id: 'c1', messages: [received(1)] }])
  })

  it('of two accounts under one id are both kept', async () => {
    const victim = received(7, { text: 'from Bob' })
    const { state, storage, stop, installation } = await loaded(
      chat('c1', { messages: [victim] }),
      chat('c2', { did: 'did:vq:baad0000000000000000000000000000' }),
    )
    const forged = received(7, { text: 'from Mallory' })
    for (const _ of ['live', 'by pull']) {
      show(state, forged, 'c2')
      storage.persistMsg('c2', forged)
      await vi.waitUntil(() => state.snapshot()[1].messages.every(({ id }) => id !== forged.id))
    }
    await stop()

    const next = installation.start()
    await next.storage.loadChatForDid(ALICE)
    const texts = next.state.snapshot().map(({ messages }) => messages.map(({ text }) => text))
    expect(texts.sort()).toEqual([['from Bob'], ['from Mallory']])
  })

  it('are not written before the account is loaded, which is reported now and then', async () => {
    const { state, ports, clock } = temporaryInstallation().start()
    const pushLog = vi.fn()
    const storage = createMessageStorage(state, { ...ports, pushLog })
    for (const now of [1000, 2000, 11_000, 11_001]) {
      clock.now = now
      storage.persistMsg('c1', received(1))
    }
    expect(pushLog).toHaveBeenCalledTimes(2)
    expect(storage.isPersistReady()).toBe(false)
  })

  it('come back page by page, each once, however fast the user scrolls', async () => {
    const rows = Array.from({ length: 75 }, (_, i) => received(i + 1))
    const { state, ports } = await loaded(chat('c1', { messages: rows }))
    const daoLoadOlder = vi.fn(ports.daoLoadOlder)
    const storage = createMessageStorage(state, { ...ports, daoLoadOlder })
    expect(state.snapshot()).toMatchObject([{ hasMore: true, messages: { length: 30 } }])
    await Promise.all([storage.loadOlderMessages('c1'), storage.loadOlderMessages('c1')])
    await storage.loadOlderMessages('c1')
    await storage.loadOlderMessages('c1')
    expect(daoLoadOlder).toHaveBeenCalledTimes(2)
    expect(state.snapshot()).toEqual([expect.objectContaining({ hasMore: false, messages: rows })])
  })
})

it('prepares an account for what arrives, without its messages', async () => {
  const { state, storage, installation, stop } = await loaded(
    chat('c1', { messages: [received(1)] }),
  )
  await storage.prepareChatStorageForHeadless(BOB)
  expect(state.ownerDid).toBe(ALICE)
  await stop()
  const next = installation.start()
  await next.storage.prepareChatStorageForHeadless(ALICE)
  expect(next.state.snapshot()).toMatchObject([{ id: 'c1', messages: [], hasMore: true }])
  expect(next.storage.isPersistReady()).toBe(true)
})

import { expect, it, onTestFinished, vi } from 'vitest'
import { BOB } from '../testing/account.ts'
import { chat, fromBob } from '../testing/chat.ts'

/** Alice's program, whose database refuses new rows of this table until there is room again. */
async function withoutRoomIn(table: string) {
  const alice = await chat()
  const { dbWrite, getAccountDb } = alice.accounts
  const run = (sql: string) => dbWrite(async () => getAccountDb()?.execAsync(sql))
  await run(`CREATE TEMP TRIGGER no_room BEFORE INSERT ON ${table}
    BEGIN SELECT raise(ABORT, 'disk is full'); END`)
  return { ...alice, makeRoom: () => run('DROP TRIGGER no_room') }
}

it('says that rows are not written, and writes their latest form once there is room', async () => {
  const alice = await withoutRoomIn('message')
  const { storage, convId } = alice
  for (const seq of [1, 2, 3]) alice.appendIncomingMessage(BOB, fromBob(seq))
  expect(await storage.flushWrites()).toBe(false)
  alice.applyIncomingEditByPeer(BOB, fromBob(2).id, 'better', 2000, { did: BOB })
  alice.deleteMessageLocal(convId, fromBob(3).id)
  expect(await storage.flushWrites()).toBe(false)

  await alice.makeRoom()
  expect(await storage.flushWrites()).toBe(true)
  await alice.leave()
  const { lines } = await chat(alice.installation)
  expect(lines().map(([, text]) => text)).toEqual(['text 1', 'better'])
})

it('writes what it had to leave although nothing else happens', async () => {
  const { appendIncomingMessage, storage, makeRoom, chats, convId } = await withoutRoomIn('message')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  appendIncomingMessage(BOB, fromBob(1))
  await storage.flushWrites()
  await makeRoom()
  vi.runOnlyPendingTimers()
  const db = storage.persistable()
  expect(db && (await chats.hasMessage(db, fromBob(1).id, convId))).toBe(true)
})

it('gives up the rows of a conversation that was deleted meanwhile', async () => {
  const alice = await withoutRoomIn('message')
  alice.appendIncomingMessage(BOB, fromBob(1))
  alice.removeConversation(alice.convId)
  await vi.waitUntil(() => !alice.conversation())
  await alice.storage.flushWrites()
  expect(await alice.storage.flushWrites()).toBe(true)
})

it('lets no text leave that has no place in the queue', async () => {
  const { sendMessage, convId, attempts } = await withoutRoomIn('outbox')
  sendMessage(convId, 'hello')
  await expect(attempts[0].options.rememberSeq?.(1)).rejects.toThrow('disk is full')
})

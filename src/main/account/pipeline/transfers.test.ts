/*
 * Interrupts an account's texts while they are on their way and checks what becomes of them, both
 * after a restart and with a database that refuses the change. A fault on pushes lets a text take
 * its number yet keeps it unconfirmed, so it stays pending for as long as the test needs.
 */
import { expect, it, vi } from 'vitest'
import { aliceAndBob, eventually, restart } from '../../../../test/headless/chats.ts'
import type { Desk } from '../../../../test/headless/desk.ts'

vi.setConfig({ testTimeout: 60_000 })

function transfersOf(desk: Desk) {
  const { transfers } = desk.data()
  if (transfers) return transfers
  throw new Error('the pipeline has installed nothing')
}

function rowsWith(desk: Desk, peerDid: string) {
  const conversations = desk.core().messages.snapshot()
  return conversations.find(({ did }) => did === peerDid)?.messages ?? []
}

it('fails the texts on their way, loaded or not, and each keeps its number', async () => {
  const { net, alice, bob } = await aliceAndBob()
  expect(await transfersOf(alice.desk).hasPending()).toBe(false)
  const fault = net.faults.on({ push: true, account: alice.did }, { code: 'ERR_SERVER' })
  await alice.chat.write('above')
  // Row 0 is the 'hello' that the chat starts with, so 'above' is row 1.
  await eventually(() => expect(rowsWith(alice.desk, bob.did)[1].sentSeq).toBeDefined())
  // Thirty newer rows push 'above' out of what the restarted program loads, while 'loaded' stands
  // alone in Carol's chat. That gives `interrupt` one text of either sort.
  for (let seq = 1; seq <= 30; seq++) {
    const order = { l: Date.now() + seq, c: 0, dev: 'd'.repeat(32), seq }
    const copy = { id: `${order.dev}:${seq}`, text: 'elsewhere', ts: order.l, order, seq }
    alice.desk.core().messages.appendSyncedSent(bob.did, copy)
  }
  const carol = net.phone.createAccount()
  const { messages } = alice.desk.core()
  messages.sendMessage(messages.addConversation(carol.did), 'loaded')
  const both = (desk: Desk) => [rowsWith(desk, bob.did)[1], rowsWith(desk, carol.did)[0]]
  await eventually(() => expect(both(alice.desk)[1].sentSeq).toBeDefined())
  const failed = both(alice.desk).map(({ id, sentSeq }) => {
    return { id, sentSeq, status: 'failed', error: 'ERR_TRANSFER_INTERRUPTED' }
  })

  const desk = await restart(net, alice.desk)
  const transfers = transfersOf(desk)
  expect(await transfers.hasPending()).toBe(true)
  await transfers.interrupt()
  expect(await transfers.hasPending()).toBe(false)
  await desk.core().messages.loadOlderMessages(alice.chat.conversationId)
  expect(both(desk)).toMatchObject(failed)

  fault.lift()
  await desk.core().messages.resend(alice.chat.conversationId, failed[0].id)
  await eventually(async () => expect(await bob.chat.texts()).toEqual(['hello', 'above']))
  // Bob sees the number taken before the restart: sent again, the text did not get a new one.
  expect(rowsWith(bob.desk, alice.did)[1].order?.seq).toBe(failed[0].sentSeq)
})

it('fails either all texts on their way or none', async () => {
  const { net, alice, bob } = await aliceAndBob()
  net.faults.on({ push: true, account: alice.did }, { code: 'ERR_SERVER' })
  for (const text of ['one', 'two']) await alice.chat.write(text)
  await eventually(() => expect(rowsWith(alice.desk, bob.did)[1].sentSeq).toBeDefined())
  const { database } = alice.desk.data()
  const run = (sql: string) => database.dbWrite(async () => database.getAccountDb()?.execAsync(sql))
  // Makes deletes from `outbox` abort. `interrupt` changes the stored queue before it marks a row,
  // so the failure leaves both texts 'sending'.
  await run(`CREATE TEMP TRIGGER stuck BEFORE DELETE ON outbox
    BEGIN SELECT raise(ABORT, 'disk is full'); END`)

  const statuses = () => rowsWith(alice.desk, bob.did).map(({ status }) => status)
  await expect(transfersOf(alice.desk).interrupt()).rejects.toThrow()
  expect(statuses()).toEqual(['delivered', 'sending', 'sending'])
  // With the cause gone, the same call goes through: a failed interruption can be repeated.
  await run('DROP TRIGGER stuck')
  await transfersOf(alice.desk).interrupt()
  expect(statuses()).toEqual(['delivered', 'failed', 'failed'])
})

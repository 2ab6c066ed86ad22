/*
 * Checks what an interrupt does to texts still on their way, when one of them lies above the rows
 * loaded after a restart. A fault in the test network holds back two texts, and thirty rows
 * between them push the first out of the loaded page. Both must end as failed with their numbers
 * kept, so that a retry sends under the old number.
 */
import { expect, it, vi } from 'vitest'
import { aliceAndBob, eventually, openOnly, restart } from '../testing/chats.ts'
import type { Desk } from '../testing/headless.ts'

vi.setConfig({ testTimeout: 60_000 })

function transfersOf(desk: Desk) {
  const { transfers } = desk.data()
  if (transfers) return transfers
  throw new Error('the pipeline has installed nothing')
}

const rowsOf = (desk: Desk) => desk.core().messages.snapshot()[0].messages

it('fails the texts on their way, loaded or not, and each keeps its number', async () => {
  const { net, alice, bob } = await aliceAndBob()
  expect(await transfersOf(alice.desk).hasPending()).toBe(false)
  const fault = net.faults.on({ push: true, account: alice.did }, { code: 'ERR_SERVER' })
  await alice.chat.write('above')
  await eventually(() => expect(rowsOf(alice.desk)[1].sentSeq).toBeDefined())
  // These take the places 2 to 31, after the greeting at 0 and 'above' at 1, so that 'loaded'
  // lands at 32.
  for (let seq = 1; seq <= 30; seq++) {
    const order = { l: Date.now() + seq, c: 0, dev: 'd'.repeat(32), seq }
    const copy = { id: `${order.dev}:${seq}`, text: 'elsewhere', ts: order.l, order, seq }
    alice.desk.core().messages.appendSyncedSent(bob.did, copy)
  }
  await alice.chat.write('loaded')
  await eventually(() => expect(rowsOf(alice.desk)[32].sentSeq).toBeDefined())
  const failed = [1, 32].map((index) => {
    const { id, sentSeq } = rowsOf(alice.desk)[index]
    return { id, sentSeq, status: 'failed', error: 'ERR_TRANSFER_INTERRUPTED' }
  })

  const desk = await restart(net, alice.desk)
  const transfers = transfersOf(desk)
  expect(await transfers.hasPending()).toBe(true)
  await transfers.interrupt()
  expect(await transfers.hasPending()).toBe(false)
  const chat = await openOnly(desk)
  await desk.core().messages.loadOlderMessages(chat.conversationId)
  expect([rowsOf(desk)[1], rowsOf(desk)[32]]).toMatchObject(failed)

  fault.lift()
  await chat.run({ action: 'retry-message', messageId: failed[0].id })
  // Only the retried text arrives: lifting the fault does not send 'loaded', which stays failed.
  await eventually(async () => expect(await bob.chat.texts()).toEqual(['hello', 'above']))
  expect(rowsOf(bob.desk)[1].order?.seq).toBe(failed[0].sentSeq)
})

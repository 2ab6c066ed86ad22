import { expect, it, vi } from 'vitest'
import { chat } from '../testing/chat.ts'
import { OWN_DEVICE } from '../testing/messenger.ts'

it('sends a failed text again under its number, at its place', async () => {
  const { sendMessage, markSendFailed, resend, convId, lines, rows, clock, attempts } = await chat()
  sendMessage(convId, 'hello')
  sendMessage(convId, 'and more')
  const [{ id }] = rows(convId)
  markSendFailed(convId, id, 'ERR_TIMEOUT')
  expect(rows(convId)[0]).toMatchObject({ status: 'failed', error: 'ERR_TIMEOUT' })
  clock.now = 5000
  const resent = resend(convId, id, 7)
  expect(rows(convId)[0]).toMatchObject({ status: 'sending', ts: 5000, error: undefined })
  expect(attempts[2]).toMatchObject({ text: 'hello', options: { reuseSeq: 7 } })
  attempts[2].ack(7)
  await resent
  expect(lines()[0]).toEqual([`${OWN_DEVICE}:7`, 'hello', 'sent'])
})

it('deletes a text that waits, here and in the queue, whatever becomes of it', async () => {
  const { sendMessage, deleteMessageLocal, convId, lines, rows, attempts, accounts, outboxRows } =
    await chat()
  const queued = async () => {
    const db = accounts.getAccountDb()
    return db && [...(await outboxRows.outboxIds(db))]
  }
  sendMessage(convId, 'hello')
  const [{ id }] = rows(convId)
  expect(await queued()).toEqual([id])
  deleteMessageLocal(convId, id)
  expect(await queued()).toEqual([])
  attempts[0].ack(7)
  await vi.waitFor(async () => expect([lines(), await queued()]).toEqual([[], []]))
})

it('takes a text out of the queue that is not on the timeline any more', async () => {
  const { resend, convId, outbox } = await chat()
  const done = vi.spyOn(outbox, 'done')
  await resend(convId, 'gone')
  expect(done).toHaveBeenCalledWith('gone')
})

/*
 * Checks two ways in which a resend ends before anything is sent: the stored text is a media frame
 * that is not ready, or the row is gone. Both close the outbox entry with `done`, so that the
 * queue does not keep it.
 */
import { expect, it, vi } from 'vitest'
import { createMessageResends } from './resends.ts'
import { CONVERSATION, deliveryBy } from './testing/delivery.ts'

it('sends no file that was never uploaded', async () => {
  const send = vi.fn()
  const { state, ports, outbox, rows } = deliveryBy(send)
  const ref = { ck: '', nonce: '', sha256: '', size: 0 }
  const text = `\0\0media:${JSON.stringify({ mediaType: 'image', mime: 'image/png', ref })}`
  // Not confirmed yet, because `markSendFailed` leaves a confirmed row as it is.
  const row = { id: 'm1', fromMe: true, text, ts: 1, status: 'sending' } as const
  state.replace(CONVERSATION, (conversation) => ({ ...conversation, messages: [row] }))
  await createMessageResends(state, ports).resend(CONVERSATION, 'm1')
  expect(rows()).toMatchObject([{ status: 'failed', error: 'MEDIA_SOURCE_UNAVAILABLE' }])
  expect([outbox.done.mock.calls, send.mock.calls]).toEqual([[['m1']], []])
})

it('takes a text out of the queue that is not on the timeline any more', async () => {
  const { state, ports, outbox } = deliveryBy(vi.fn())
  await createMessageResends(state, ports).resend(CONVERSATION, 'gone')
  expect(outbox.done).toHaveBeenCalledWith('gone')
})

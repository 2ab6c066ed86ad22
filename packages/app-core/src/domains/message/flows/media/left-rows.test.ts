/*
 * Runs createLeftRows on two own messages that share a device and a number, and expects it to
 * write nothing.
 */
import { expect, it, vi } from 'vitest'
import { frameMedia } from '../../frames/index.ts'
import { suffixedRowId } from '../../timeline/index.ts'
import { CONVERSATION, deliveryBy } from '../testing/delivery.ts'
import { createLeftRows } from './left-rows.ts'

it('leaves a picture alone whose number another device of the account took, too', async () => {
  const { state, ports } = deliveryBy(vi.fn())
  const ref = { ck: 'a', nonce: 'b', sha256: 'c', size: 1 }
  const text = frameMedia({ ref, mediaType: 'image', mime: 'image/jpeg' })
  const sentDev = 'ab'.repeat(32)
  const other = { id: `${sentDev}:2`, fromMe: true, text: 'hello', ts: 1 }
  // The text has the plain id already, so the picture stands under one made from that id's message
  // with the picture's text.
  const id = suffixedRowId({ ...other, text })
  const row = { ...other, id, text, status: 'sent', sentDev, sentSeq: 2 } as const
  state.replace(CONVERSATION, (chat) => ({ ...chat, kind: 'privacy', messages: [other, row] }))
  // Settled once, it would be settled without end.
  const writeMessage = vi.fn(() => state.clear())
  const settle = createLeftRows(state, {
    ...ports,
    writeMessage,
    isSending: () => false,
    markSendFailed() {},
  })
  settle()
  // Settling is queued as a microtask. Checked at once, the expectation would hold before anything
  // had run.
  await new Promise(setImmediate)
  expect(writeMessage).not.toHaveBeenCalled()
})

/*
 * Checks how the message log pages through what was appended: late arrivals, cursors that a client
 * builds itself, and what stays out of the pages. One number serves as clock, sequence number and
 * hash text in `message`, so equal numbers mean the same message and the expected pages can be
 * written as plain clocks.
 */
import { expect, it } from 'vitest'
import type { Json } from '../lib/json.ts'
import { append, createLog, reactionsTo, readPage } from './message-log.ts'

const device = Buffer.alloc(16, 0xd1)

const message = (clock: number, messageType = 2) => ({
  messageId: { senderDeviceId: device, senderSeq: BigInt(clock) },
  hlc: { physicalTime: BigInt(clock), logicalCounter: 1 },
  messageHash: Buffer.from(`hash ${clock}`),
  messageType,
})

const clocks = (messages: readonly Json[]) =>
  messages.map(({ hlc }) => Number((hlc as { physicalTime: string }).physicalTime))

it('brings what arrived late, although the pages have passed its place', () => {
  const log = createLog()
  for (const clock of [10, 30, 40]) append(log, message(clock))
  const first = readPage(log, undefined, 2)
  expect([clocks(first.messages), first.reachedEnd]).toEqual([[10, 30], false])

  append(log, message(20))
  const second = readPage(log, first.maxPullIndex, 2)
  // 20 sorts before the 30 that was already read, yet it comes now, and 30 does not come again.
  expect([clocks(second.messages), second.reachedEnd]).toEqual([[20, 40], true])

  // Clients compare cursors as text to see that nothing came.
  const third = readPage(log, second.maxPullIndex, 2)
  expect(third).toEqual({ messages: [], maxPullIndex: second.maxPullIndex, reachedEnd: true })

  // 15 lies behind everything but 10, and is still brought exactly once.
  append(log, message(15))
  const late = readPage(log, third.maxPullIndex, 2)
  expect(clocks(late.messages)).toEqual([15])
  expect(readPage(log, late.maxPullIndex, 2).messages).toEqual([])
})

it('goes back to the message that a client names by itself', () => {
  const log = createLog()
  for (const clock of [10, 20, 30]) append(log, message(clock))
  // Eight bytes of physical time, 0a being 10, then two bytes of the logical counter 1: the clock
  // of the first message, which is itself not returned.
  const hlc = Buffer.from('000000000000000a0001', 'hex').toString('base64')
  const cursor = { hlc, senderDeviceId: device.toString('base64'), senderSeq: '10' }
  expect(clocks(readPage(log, cursor, 50).messages)).toEqual([20, 30])
})

it('keeps repeats and meeting signals out, and reactions with their message', () => {
  const log = createLog()
  append(log, message(1))
  append(log, message(1))
  append(log, message(2, 30))
  append(log, { ...message(3, 10), anchorMsgId: { senderDeviceId: device, senderSeq: 1n } })

  // Of four appends one is left: the repeat, type 30 and the reaction of type 10 are not in the
  // page.
  expect(clocks(readPage(log, undefined, 50).messages)).toEqual([1])
  // The device's 16 bytes and the sequence number 1 in eight, big end first, name the same message
  // as `anchorMsgId`.
  const target = Buffer.concat([device, Buffer.from('0000000000000001', 'hex')])
  expect(reactionsTo(log, target)).toMatchObject([{ messageType: 'MESSAGE_TYPE_REACTION' }])
})

/*
 * Checks, one row per kind of message, which sends go ahead in the queue for the session lock.
 */
import { expect, it } from 'vitest'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import { sendLockPriority } from './send-priority.ts'

it.each([
  ['a text', undefined, false, false, 'high'],
  ['an edit', MSG_TYPE.EDIT, false, false, 'high'],
  ['the end of a call', 25, true, false, 'high'],
  ['a receipt', MSG_TYPE.READ, false, true, 'normal'],
  ['a notice to the own devices', MSG_TYPE.ACCOUNT_SYNC, false, false, 'normal'],
  ['a group key', MSG_TYPE.GROUP_KEY_DIST, false, false, 'normal'],
])('lets people go first: %s', (_, type, urgent, isReceipt, priority) => {
  // READ is not among the order-free types, so the receipt is normal through its flag alone.
  expect(sendLockPriority(type, { urgent, isReceipt })).toBe(priority)
})

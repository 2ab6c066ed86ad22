/*
 * Makes a `call` body of what `callOf` reads from the row; without a call there is no body.
 */
import { callOf } from '@quorl/app-core/domains/call'
import type { CreateMessageBody } from '../chat/index.ts'

export const callBody: CreateMessageBody = () => (row) => {
  const call = callOf(row)
  return call && { body: { kind: 'call', ...call } }
}

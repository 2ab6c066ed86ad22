/*
 * Pins the exact topic strings for accounts and groups.
 */
import { expect, it } from 'vitest'
import { groupTopic, publishTopic } from './topics.ts'

const BODY = '0123456789abcdef0123456789abcdef'

it.each([`did:vq:${BODY}`, `did:vq:${BODY.toUpperCase()}`, `did:vorlink:${BODY}`, BODY])(
  'finds one inbox, however the account is written: %s',
  (did) => {
    expect(publishTopic(did)).toBe(`/im/1/0x${BODY}/proto`)
  },
)

it('writes every byte of a group with two digits', () => {
  // Ten is the single hex digit `a`, so a missing leading zero would show as a shorter address.
  const address = Uint8Array.from({ length: 32 }, () => 10)
  expect(groupTopic(address)).toBe(`/im/1/0x${'0a'.repeat(32)}/proto`)
})

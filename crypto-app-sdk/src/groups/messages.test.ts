/*
 * Checks group messages from sealing to opening, and the key ring that holds their keys. One key,
 * nonce and ciphertext made elsewhere serve as the fixed case, and the failing cases each change
 * one part of it.
 */
import { describe, expect, it } from 'vitest'
import { hexToBytes, utf8ToBytes } from '../primitives/index.ts'
import { failure } from '../testing/failure.ts'
import {
  addGroupKey,
  emptyKeyRing,
  groupMessageAad,
  openGroupMessage,
  pruneGroupKeys,
  sealGroupMessage,
  selectGroupKey,
} from './index.ts'

const key = new Uint8Array(32).fill(0x21)
const groupId = '0123456789abcdef0123456789abcdef'

describe('a message to a group', () => {
  const aad = groupMessageAad(groupId, 3)
  // The 21 bytes of the ciphertext below are 5 for "hello" and 16 for the tag.
  const nonce = new Uint8Array(24).fill(0x59)
  // Sealed by libsodium.
  const ciphertext = hexToBytes('0d43a4728aaf44c0af201d41551042d9f6ba0f0cf2')

  it('opens with the key of the group', () => {
    expect(openGroupMessage(key, nonce, ciphertext, aad)).toEqual(utf8ToBytes('hello'))

    // Sealing draws a fresh nonce, so its output can't be compared with fixed bytes, only opened
    // again.
    const own = sealGroupMessage(key, utf8ToBytes('hello'), aad)
    expect(openGroupMessage(key, own.nonce, own.ciphertext, aad)).toEqual(utf8ToBytes('hello'))
  })

  // The next epoch fails with the right key, since the epoch is part of the authenticated data.
  // Fifteen bytes are less than a tag alone.
  it.each([
    ['the next epoch', key, nonce, ciphertext, groupMessageAad(groupId, 4)],
    ['another key', key.with(0, 0), nonce, ciphertext, aad],
    ['a short key', key.subarray(1), nonce, ciphertext, aad],
    ['a flipped bit', key, nonce, ciphertext.with(0, ciphertext[0] ^ 1), aad],
    ['another nonce', key, nonce.map((byte) => byte ^ 1), ciphertext, aad],
    ['a short nonce', key, nonce.subarray(1), ciphertext, aad],
    ['a cut tag', key, nonce, ciphertext.subarray(0, 15), aad],
    ['nothing', key, nonce, new Uint8Array(), aad],
  ])('does not open with %s', (_, ...damaged) => {
    expect(() => openGroupMessage(...damaged)).toThrow(failure('GROUP_MSG_DECRYPT_FAILED'))
  })

  it.each([-1, 0.5])('has no epoch %s', (keyEpoch) => {
    expect(() => groupMessageAad(groupId, keyEpoch)).toThrow(failure('INVALID_INPUT'))
    expect(() => addGroupKey(emptyKeyRing(), keyEpoch, key)).toThrow(failure('INVALID_INPUT'))
  })
})

it('keeps the keys of several epochs, and never changes a ring', () => {
  const empty = emptyKeyRing()
  const ring = addGroupKey(addGroupKey(empty, 1, key), 2, key)
  // Epoch 3 is asked for but was never added; pruning ignores it and does not invent an entry.
  const pruned = pruneGroupKeys(ring, [2, 3])

  expect([empty, ring, pruned].map((each) => [...each.keys()])).toEqual([[], [1, 2], [2]])
  expect([selectGroupKey(ring, 2), selectGroupKey(ring, 3)]).toEqual([key, undefined])
})

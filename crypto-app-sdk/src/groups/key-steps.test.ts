/*
 * Pins the derived keys to values worked out by another implementation, so a change to a label,
 * the salt or the number encoding shows up here.
 */
import { expect, it } from 'vitest'
import { bytesToHex } from '../primitives/index.ts'
import { announcementKey, stepGroupKey } from './index.ts'

// Computed with Python's hmac module.
it.each([
  [stepGroupKey, 2, '431e205530ffbdaad9e3f75992a66f4644fdbed751d25fcc94a0b70fdc629e00'],
  [stepGroupKey, 2 ** 32 + 1, '8b5a2c1825ecda6c0f62e048555a1df27a08a380723d31a030988b2886e03053'],
  [announcementKey, 2, 'b9ad65a9726c88f35bf5ef306c1306ba1161d7f735080bcb60d03360d67bf0d2'],
])('derives the same keys as others: %o, epoch %i', (derive, epoch, derived) => {
  const key = Uint8Array.from({ length: 32 }, (_, index) => index)
  // Cut to 32 bits, epoch 2 ** 32 + 1 would become 1, so its row needs the full 64-bit number.
  expect(bytesToHex(derive(key, '0a'.repeat(16), epoch))).toBe(derived)
})

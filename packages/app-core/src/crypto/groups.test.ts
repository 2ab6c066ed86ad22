/*
 * Checks sealing in both directions: fixed bytes sealed by another library must open here, and
 * what is sealed here must open again. The first guards the format, the second shows that the two
 * halves agree. Refusals are expected with one error code, whether the epoch, the group or the
 * bytes are wrong.
 */
import { describe, expect, it } from 'vitest'
import { bytesToHex, hexToBytes, utf8 } from '../lib/index.ts'
import { openGroupText, openMyGk, sealGroupText, sealMyGk } from './index.ts'

const groupId = '0123456789abcdef0123456789abcdef'

/**
 * Matches by code alone, so the wording of the error may change.
 */
const failed = expect.objectContaining({ code: 'GROUP_MSG_DECRYPT_FAILED' })

it('seals a text for one group and epoch', () => {
  const key = new Uint8Array(32).fill(0x21)
  const nonce = new Uint8Array(24).fill(0x59)
  // Sealed by libsodium.
  const ciphertext = hexToBytes('0d43a4728aaf44c0af201d41551042d9f6ba0f0cf2')
  // Five bytes of text come as 21 bytes of ciphertext, since 16 of them are the authentication
  // tag.
  expect(openGroupText(key, nonce, ciphertext, groupId, 3)).toEqual(utf8('hello'))
  // Key, nonce and bytes are the same. The epoch in the authenticated data differs, and that is
  // enough to refuse.
  expect(() => openGroupText(key, nonce, ciphertext, groupId, 4)).toThrow(failed)

  const own = sealGroupText(key, utf8('hello'), groupId, 3)
  expect(openGroupText(key, own.nonce, own.ciphertext, groupId, 3)).toEqual(utf8('hello'))
})

describe('the own identity in a privacy group', () => {
  const pdk = hexToBytes('fed0ca623442a7dc5c3ed013bec8d2fc414f29bc63de9da2c835cab2a0adbf7d')
  // Sealed by libsodium.
  const blob = hexToBytes(
    '5d5d5d5d5d5d5d5d5d5d5d5d5d5d5d5d5d5d5d5d5d5d5d5d68e8adfdaca95ddb35d08e498d61547ae68432518e' +
      '7229e450f7b76902c32db0d7801a68e33430781827f7fe08ef0912118707f810eaaad961e7eb74de1f0cf663f4' +
      'f634143f10ebee8e29215eb0018e6265da65a6e9406cc1025453e88eaf93026897c1e372f1d957fb9fd5c0ca11' +
      'f2c50254b5ae9471e62d10438814f7b619264d7cbba37cf86c9293b4a19ca7a667d9f93f62be70b34ae23f12d7' +
      '4c98a4379705d9c87fe865def31beb188b8e009809f78be7b34bd0b40b6f6a2b4114298c28c59cc4a468f47f76' +
      '1b19e517bef90b62a8b7c95f37d2f4a394aa2d8d482bab8aed548ece28232c3b281dcaaf4ffd4c532c73c80128' +
      'af898104d178bb5c7e7f25bf964015f743bc308df0054d8d5333cac71021a66d03280d13f0dcda441d5741643d' +
      '59f671344d4a2dcecdbee81544d8e0faeb1432536d6c66d7b4d7748de26eec3c314d7fe84a71a4cbe9ed6cf3cc' +
      '85c921c17bac7eb8e68fd66f2a1f1bd0d65c26f58ebce2948317508e1e59eaa7c7c16a984b3676c66f',
  )

  it('opens on the other devices of the account', () => {
    const { gk, ownerAnon } = openMyGk(pdk, blob, groupId)

    expect([gk.sign.secretKey, gk.sign.publicKey, gk.box.secretKey].map(bytesToHex)).toEqual([
      '11'.repeat(32),
      'd04ab232742bb4ab3a1368bd4615e4e6d0224ab71a016baf8520a332c9778737',
      '33'.repeat(32),
    ])
    expect(bytesToHex(gk.box.publicKey)).toBe(
      '7b0d47d93427f8311160781c7c733fd89f88970aef490d8aa0ee19a4cb8a1b14',
    )
    expect(ownerAnon).toEqual(new Uint8Array(32).fill(0x25))
    const own = sealMyGk(pdk, gk, ownerAnon, groupId)
    // Both have 401 bytes: 24 of nonce, 361 of JSON and 16 of tag. Keys of fixed length, written
    // in hex, keep it so.
    expect(own).toHaveLength(blob.length)
    expect(openMyGk(pdk, own, groupId)).toEqual({ gk, ownerAnon })
  })

  // The nonce takes bytes 0 to 23, so the bit flipped in byte 30 hits the ciphertext, while a cut
  // to 20 bytes leaves a short nonce and no ciphertext.
  it.each([
    ['another group', blob, 'f'.repeat(32)],
    ['a flipped bit', blob.with(30, blob[30] ^ 1), groupId],
    ['a cut nonce', blob.subarray(0, 20), groupId],
    ['nothing', blob.subarray(0, 0), groupId],
  ])('does not open for %s', (_, damaged, group) => {
    expect(() => openMyGk(pdk, damaged, group)).toThrow(failed)
  })
})

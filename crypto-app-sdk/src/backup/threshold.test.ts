/*
 * Follows a threshold login from the client's side: opening a node's share with the login key, and
 * computing the indexes, signature and challenge that the nodes or the wallet get. Fixed values
 * from other implementations pin each byte layout, since a field moved or a separator lost would
 * still give a plausible digest.
 */
import { expect, it } from 'vitest'
import { bytesToHex, generateEd25519KeyPair, hexToBytes } from '../primitives/index.ts'
import { failure } from '../testing/failure.ts'
import {
  openThresholdShare,
  thresholdEphSig,
  thresholdIndexOidc,
  thresholdIndexWallet,
  thresholdWalletChallenge,
} from './index.ts'

/**
 * An Ed25519 pair; openThresholdShare maps both halves to X25519 itself, so callers must not
 * convert them first.
 */
const eph = {
  secretKey: new Uint8Array(32).fill(0x11),
  publicKey: hexToBytes('d04ab232742bb4ab3a1368bd4615e4e6d0224ab71a016baf8520a332c9778737'),
}

// Sealed by libsodium, which also mapped the key.
const share =
  '3c47622abe55cc2f46fddafef407d5fb40c6aa5b79572290f29bf9188265af756d9b4610a0e3bd32181f634ff3' +
  'e49434439b85230afb9d75d9a382b668333c1507151b8dc79ecf3077fb9d6d30632c670a'
/**
 * This one and the next open without an error, to 32 and 34 bytes, so it is the check for exactly
 * 33 that refuses them.
 */
const shareOf32 =
  '6021e56c8ec8bc899da5d7ccf39528d845f678c742bd8ab5942575f759fcb53aef2fddf3cb96b8885a51ecc713' +
  'e52bec34a8ef6ceefe7f88b974b52cab80148b7f86c09d147063ca0feb2232b05049b3'
const shareOf34 =
  '02b8d78e516902aea9f8ca1e8dcb55f9067d1000153584d26529ddfadac41c3f68e5d70f464bcbfc3792c2eab8' +
  'f94c561d25537c5a90ecf3b3f2ec12faf389a6c6b098c5daeacdaa5a0b5fc8b2385b042733'

it('opens the share of a node', () => {
  // The first plaintext byte is x, here 3, and the other 32 are y.
  const { x, y } = openThresholdShare(hexToBytes(share), eph)

  expect([x, bytesToHex(y)]).toEqual([3, '22'.repeat(32)])
})

// 80 hex digits are 40 bytes, below the 48 that a sealed box needs, so half a share fails before
// any decryption.
it.each([
  ['a short share', shareOf32, 'INVALID_INPUT'],
  ['a long share', shareOf34, 'INVALID_INPUT'],
  ['half a share', share.slice(0, 80), 'INVALID_INPUT'],
  ['nothing', '', 'INVALID_INPUT'],
  ['a flipped bit', share.replace(/a$/, 'b'), 'DECRYPT_FAILED'],
])('refuses %s', (_, damaged, code) => {
  expect(() => openThresholdShare(hexToBytes(damaged), eph)).toThrow(failure(code))
})

it('does not open the share that was sealed for another login', () => {
  expect(() => openThresholdShare(hexToBytes(share), generateEd25519KeyPair())).toThrow(
    failure('DECRYPT_FAILED'),
  )
})

// The digests come from Python's hashlib and a Keccak of its own, the signature from its cryptography
// package.
it('proves a login to the nodes', () => {
  const index = thresholdIndexOidc('google', '1234', 'client', 'https://accounts.google.com')

  expect(bytesToHex(index)).toBe('f452a6fe77c9546c3327191daf2427928e341f60a2ddf49301fe590cca5a88d4')
  expect(bytesToHex(thresholdIndexWallet(new Uint8Array(20).fill(0xcd)))).toBe(
    'ca7d3881c68e86af5b97947ae6273789f44362ea1d8421fae68a93b0c041a367',
  )
  // Ed25519 signatures are deterministic, which is why this one can be compared with fixed bytes.
  expect(bytesToHex(thresholdEphSig(eph, index))).toBe(
    '10c5844c6cf7d1f614b38621ee0986035e62ff3b190f6eff79df817372cf2aa57383e1e2c3ab81d4a720699c71' +
      '6cbb83838d6c3e2fca9bcffbb97bbb0e454c08',
  )
  expect(bytesToHex(thresholdWalletChallenge(eph, 100, new Uint8Array(16).fill(0x66)))).toBe(
    '2dfdf79670640c550c7b388b98076b386dd53167bae486835811ff1b1ec85c2f',
  )
})

// -1 is an integer but out of range, and 1.5 is in range but no integer, so each value tests one
// half of the condition.
it.each([-1, 1.5])('knows no epoch %s', (maxEpoch) => {
  expect(() => thresholdWalletChallenge(eph, maxEpoch, new Uint8Array(16))).toThrow(
    failure('INVALID_INPUT'),
  )
})

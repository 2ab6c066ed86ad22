/*
 * Pins the backup format to ciphertexts made elsewhere, so that a change to key derivation or
 * associated data shows even where sealing and opening still agree with each other. The first
 * group opens a seed and salt under a key made from wrap key and password, then damages one field
 * at a time. The second group does the same for the password hint, whose key comes from the wrap
 * key alone.
 */
import { describe, expect, it } from 'vitest'
import { bytesToHex } from '../primitives/index.ts'
import { failure } from '../testing/failure.ts'
import {
  deriveContentKey,
  deriveHintKey,
  openBackup,
  openHint,
  sealBackup,
  sealHint,
} from './index.ts'

// Sealed with libsodium under keys that Python's cryptography package derived.
const wrapKey = new Uint8Array(32).fill(0x44)
const seed = '11'.repeat(32)
const encBlob =
  '555555555555555555555555555555555555555555555555dfe6d049309493c88936bb35215dec8cf2d1e6f7c0' +
  '3830b5c700c07fed31b49b6d7fcabb75afce1361dccdbbd48ce0a6'
const encSalt =
  '5656565656565656565656565656565656565656565656569b24bdef105384158375bf6199bb799bf928ab048d' +
  'ee43c61e3a'
/**
 * Decrypts without an error under the same key, but to 31 bytes, so only the length check after
 * decryption can refuse it.
 */
const shortSeed =
  '555555555555555555555555555555555555555555555555dfe6d049309493c88936bb35215dec8cf2d1e6f7c0' +
  '3830b5c700c07fed31b496bfac05fcebc319efcecad0ea4aa283'
const hint =
  '5757575757575757575757575757575757575757575757572595dd11951cfe4fb731ca7aa8f3780652beeae1e6' +
  '7d'
const owner = 'did:vq:abababababababababababababababab'

/**
 * Swaps the last hex digit for another and keeps the length, so the text still parses and the
 * refusal comes from decryption.
 */
const flipped = (sealed: string) => sealed.slice(0, -1) + (sealed.endsWith('0') ? '1' : '0')

describe('the backup of an account', () => {
  const contentKey = deriveContentKey(wrapKey, '秘密')

  it('opens with the password that it was made with', () => {
    const { ik, salt } = openBackup({ encBlob, encSalt }, contentKey)

    expect(bytesToHex(ik.secretKey)).toBe(seed)
    // The backup holds no public key; opening computes it from the seed.
    expect(bytesToHex(ik.publicKey)).toBe(
      'd04ab232742bb4ab3a1368bd4615e4e6d0224ab71a016baf8520a332c9778737',
    )
    expect(salt).toBe('1234567890')
    expect(openBackup(sealBackup(ik, salt, contentKey), contentKey)).toEqual({ ik, salt })
  })

  it('has a key of its own without a password', () => {
    expect(bytesToHex(deriveContentKey(wrapKey, ''))).toBe(
      '5042c648aba581c40601c2773abaa3f9117370f7166817e93f4e347b9affac1a',
    )
  })

  // The nonce takes 24 bytes, or 48 hex digits. A cut at 60 digits leaves 6 bytes after it, which
  // counts as a failed decryption, while a cut at 48 leaves none and counts as bad input.
  it.each([
    ['a flipped bit', { encBlob: flipped(encBlob) }, 'DECRYPT_FAILED'],
    ['a flipped bit in the salt', { encSalt: flipped(encSalt) }, 'DECRYPT_FAILED'],
    ['a cut ciphertext', { encBlob: encBlob.slice(0, 60) }, 'DECRYPT_FAILED'],
    ['a nonce alone', { encBlob: encBlob.slice(0, 48) }, 'INVALID_INPUT'],
    ['nothing', { encSalt: '' }, 'INVALID_INPUT'],
    ['a seed of 31 bytes', { encBlob: shortSeed }, 'INVALID_INPUT'],
  ])('refuses %s', (_, damaged, code) => {
    expect(() => openBackup({ encBlob, encSalt, ...damaged }, contentKey)).toThrow(failure(code))
  })

  it('asks for a password by not opening without it', () => {
    const withoutPassword = deriveContentKey(wrapKey, '')
    expect(() => openBackup({ encBlob, encSalt }, withoutPassword)).toThrow(
      failure('DECRYPT_FAILED'),
    )
  })
})

describe('the hint to a password', () => {
  const hintKey = deriveHintKey(wrapKey)

  it('opens for its owner', () => {
    expect(openHint(hintKey, hint, owner)).toBe('小猫')
    // A leading U+FEFF has to survive the round trip, although a TextDecoder drops it by default.
    expect(openHint(hintKey, sealHint(hintKey, '\ufeff小狗', owner), owner)).toBe('\ufeff小狗')
  })

  it.each([
    ['another owner', hint, owner.replace('a', 'b'), 'HINT_DECRYPT_FAILED'],
    ['a flipped bit', flipped(hint), owner, 'HINT_DECRYPT_FAILED'],
    ['a nonce alone', hint.slice(0, 48), owner, 'INVALID_INPUT'],
    ['half a byte', hint.slice(1), owner, 'INVALID_INPUT'],
    ['what is not hex', 'hint', owner, 'INVALID_INPUT'],
    ['nothing', '', owner, 'INVALID_INPUT'],
  ])('refuses %s', (_, sealed, did, code) => {
    expect(() => openHint(hintKey, sealed, did)).toThrow(failure(code))
  })
})

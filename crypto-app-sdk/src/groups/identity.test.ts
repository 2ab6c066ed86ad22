/*
 * Checks what a group member does with the two key pairs of a group identity: the signing key
 * gives pseudonym, identicon seed and signatures, the box key opens what is sealed to the member.
 * Names, seed and signature are compared with fixed values, because other members must compute the
 * same ones.
 */
import { describe, expect, it } from 'vitest'
import { bytesToHex, hexToBytes, utf8ToBytes } from '../primitives/index.ts'
import { failure } from '../testing/failure.ts'
import {
  anonSign,
  anonVerify,
  deriveGroupPseudonym,
  deriveIdenticonSeed,
  generateGroupIdentity,
  openSealedBox,
  sealToBox,
} from './index.ts'

const groupId = '0123456789abcdef0123456789abcdef'
const signPub = hexToBytes('d04ab232742bb4ab3a1368bd4615e4e6d0224ab71a016baf8520a332c9778737')

// The known answers come from Python's hashlib, base64 and cryptography.
it('names a member and draws the identicon after the key that signs', () => {
  // A SHA-256 digest has 256 bits, and at 5 bits a character that makes 52 characters without
  // padding. Asking for 60 therefore gives these 52 and no error.
  const whole = 'n3b2um3734ldfryphsizb5nlj5o2lhdujm6jo5g5kjjavqplyp2a'
  expect(deriveGroupPseudonym(groupId, signPub)).toBe(whole.slice(0, 5))
  expect(deriveGroupPseudonym(groupId, signPub, 60)).toBe(whole)
  expect(() => deriveGroupPseudonym(groupId, signPub, 0)).toThrow(failure('INVALID_INPUT'))
  expect(bytesToHex(deriveIdenticonSeed(signPub))).toBe(
    '10ba682c8ad13513971e8b56881aab8bd702bb807796eca81932c735a94d6e6d',
  )
})

describe('the signature of a member', () => {
  const message = utf8ToBytes('message')
  const signature = hexToBytes(
    'b6236f6e16fed35322575d2733381bb1e394f13d312737b33358c607a92ba731d739b5ed7ad9c0656cec6fdca7' +
      '11bd1889d2c0c8dbe50753ecd98504e10f7b06',
  )

  it('is that of the key in the group', () => {
    expect(anonSign(new Uint8Array(32).fill(0x11), message)).toEqual(signature)
    expect(anonVerify(signPub, message, signature)).toBe(true)
  })

  // Keys and signatures of a wrong length give false and do not throw, so callers need no try
  // around a check.
  it.each([
    ['another message', signPub, utf8ToBytes('massage'), signature],
    ['a short key', signPub.subarray(1), message, signature],
    ['a short signature', signPub, message, signature.subarray(1)],
  ])('does not hold for %s', (_, ...damaged) => {
    expect(anonVerify(...damaged)).toBe(false)
  })
})

describe('what is sealed to a member', () => {
  const { box } = generateGroupIdentity()
  const sealed = sealToBox(box.publicKey, signPub)

  it('opens for that member', () => {
    expect(openSealedBox(box, sealed)).toEqual(signPub)
  })

  // Byte 40 lies in the tag, which follows the 32-byte ephemeral key. Cutting at 40 leaves less
  // than the 48-byte minimum, and that keeps its own code.
  it.each([
    ['another member', generateGroupIdentity().box, sealed, 'SEALED_BOX_OPEN_FAILED'],
    ['a flipped bit', box, sealed.with(40, sealed[40] ^ 1), 'SEALED_BOX_OPEN_FAILED'],
    ['40 bytes', box, sealed.subarray(0, 40), 'INVALID_INPUT'],
  ])('does not open for %s', (_, recipient, damaged, code) => {
    expect(() => openSealedBox(recipient, damaged)).toThrow(failure(code))
  })
})

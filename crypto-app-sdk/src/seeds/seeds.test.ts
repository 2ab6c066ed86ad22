/*
 * Holds the field, Poseidon, MiMC and DID functions to fixed answers and to the inputs that they
 * must refuse. A round trip would not notice a changed constant or byte order, as the code would
 * still agree with itself; the fixed answers do.
 */
import { describe, expect, it } from 'vitest'
import { hexToBytes, utf8ToBytes } from '../primitives/index.ts'
import { failure } from '../testing/failure.ts'
import {
  bytesToFieldBE,
  bytesToFieldLE,
  didFromSeed,
  fieldToHex,
  generateEphemeralKey,
  generateSalt,
  hashBytesToFieldWithLen,
  isValidDid,
  mimcHash,
  BN254_FIELD_PRIME as p,
  poseidon,
} from './index.ts'

const invalid = failure('INVALID_INPUT')

describe('a field element', () => {
  it('is read from bytes in either order', () => {
    const bytes = Uint8Array.of(1, 0)
    // Big-endian, the bytes 1 and 0 are 1 × 256 + 0; little-endian, they are 1 + 0 × 256.
    expect([bytesToFieldBE(bytes), bytesToFieldLE(bytes)]).toEqual([256n, 1n])
    // Works because a 0 digit stands before the hex: `BigInt('0x')` would throw.
    expect(bytesToFieldBE(new Uint8Array())).toBe(0n)
    expect(bytesToFieldBE(new Uint8Array(32).fill(0xff))).toBe((2n ** 256n - 1n) % p)
  })

  it.each([
    [0n, '0'.repeat(64)],
    [p, '0'.repeat(64)],
    [p - 1n, '30644e72e131a029b85045b68181585d2833e84879b9709143e1f593f0000000'],
  ])('is written in 64 digits: %s', (value, hex) => {
    expect(fieldToHex(value)).toBe(hex)
  })
})

describe('Poseidon', () => {
  // From the tests of circomlib.
  it.each([
    [[1n, 2n], 7853200120776062878684798364095072458815029376092732009249414926327459813530n],
    [
      [1n, 2n, 3n, 4n],
      18821383157269793795438455681495246036402687001665670618754263018637548127333n,
    ],
    [
      Array.from({ length: 16 }, (_, i) => BigInt(i + 1)),
      9989051620750914585850546081941653841776809718687451684622678807385399211877n,
    ],
  ])('gives the reference answer for %s', (inputs, answer) => {
    expect(poseidon(inputs)).toBe(answer)
  })

  // These lengths look up the indexes -1 and 16, just outside the table on either side.
  it.each([0, 17])('refuses %i inputs', (length) => {
    expect(() => poseidon(Array(length).fill(1n))).toThrow(failure('UNSUPPORTED_POSEIDON_ARITY'))
  })

  it('takes bytes in chunks of 31, the first byte least significant, then their length', () => {
    const bytes = new Uint8Array(33)
    bytes.set([1, 2], 0)
    bytes.set([3, 4], 31)
    // A width of 70 gives chunks of 31, 31 and 8 bytes. The second starts at byte 31 and the third
    // is all padding, hence 0n. The last input is the true length, 33, not the width.
    expect(hashBytesToFieldWithLen(bytes, 70)).toBe(poseidon([0x0201n, 0x0403n, 0n, 33n]))
  })

  it('refuses bytes that do not fit the width, and widths that are none', () => {
    const bytes = utf8ToBytes('abc')
    for (const width of [2, 0, 1.5]) {
      expect(() => hashBytesToFieldWithLen(bytes, width)).toThrow(invalid)
    }
  })
})

describe('MiMC', () => {
  it.each([
    [[0n], 20104241803663641422577121134203490505137011783614913652735802145961801733870n],
    [[1n, 2n], 3603165980089455451357404308887091638931600328866147122487556210589417494548n],
  ])('gives the known answer for %s', (inputs, answer) => {
    expect(mimcHash(inputs)).toBe(answer)
  })

  // Each list has brackets of its own within the row, or Vitest would spread it into separate
  // arguments.
  it.each([[[]], [[p]], [[1n, -1n]]])('refuses [%s]', (inputs: bigint[]) => {
    expect(() => mimcHash(inputs)).toThrow(invalid)
  })
})

describe('a DID', () => {
  const id = '0123456789abcdef0123456789abcdef'

  // The first two digits are skipped and the next 32 kept, so `30` and the trailing `ffff` both
  // vanish.
  it.each([`30${id}`, `0x30${id}`, `0X30${id.toUpperCase()}ffff`])('comes from seed %s', (seed) => {
    expect(didFromSeed(seed)).toBe(`did:vq:${id}`)
  })

  // One leading digit makes 33, one short of the 34 needed.
  it.each(['', '0x', `3${id}`, `30${id}g`])('does not come from "%s"', (seed) => {
    expect(() => didFromSeed(seed)).toThrow(invalid)
  })

  it.each([
    [`did:vq:${id}`, true],
    [`did:vq:${id.toUpperCase()}`, false],
    [`did:vq:${id}0`, false],
    [`did:vq:${id.slice(1)}`, false],
    [` did:vq:${id}`, false],
    [`did:vq:${id}\n`, false],
    [`did:vorlink:${id}`, false],
  ])('is valid only in its exact form: "%s"', (did, valid) => {
    expect(isValidDid(did)).toBe(valid)
  })
})

it('gives a login a key in two halves, and a salt below 2^128', () => {
  const { publicKey, ephPkHi, ephPkLo } = generateEphemeralKey()
  // Neither half was reduced, as 2^128 lies below the prime, so joining them restores the whole
  // key; the padding puts back its leading zeros.
  const whole = (BigInt(ephPkHi) << 128n) + BigInt(ephPkLo)
  expect(hexToBytes(whole.toString(16).padStart(64, '0'))).toEqual(publicKey)
  // 2^128 - 1 has 39 digits: one that is not zero and up to 38 more.
  expect(generateSalt()).toMatch(/^(0|[1-9]\d{0,38})$/)
})

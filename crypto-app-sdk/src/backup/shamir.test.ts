/*
 * Splits a secret and rebuilds it from several choices of shares, then combines hand-made points
 * whose polynomial is known. The known points matter because splitting and combining share one
 * field arithmetic, and a mistake in it could cancel out in a round trip.
 */
import { describe, expect, it } from 'vitest'
import { bytesToHex, hexToBytes } from '../primitives/index.ts'
import { failure } from '../testing/failure.ts'
import { shamirCombine, shamirSplit } from './index.ts'

/**
 * 32 bytes that include 00 and ff, the ends of the byte range.
 */
const secret = hexToBytes('00ff571b'.repeat(8))

describe('splitting a secret', () => {
  it('gives shares of which any three rebuild it, and two do not', () => {
    const shares = shamirSplit(secret, 3, 5)

    expect(shares.map(({ x }) => x)).toEqual([1, 2, 3, 4, 5])
    for (const chosen of [
      [0, 1, 2],
      [4, 2, 0],
      [1, 3, 4],
      [0, 1, 2, 3, 4],
    ]) {
      expect(shamirCombine(chosen.map((i) => shares[i]))).toEqual(secret)
    }
    // Too few shares raise no error. The wrong result could equal the secret only if all 32 random
    // leading coefficients were 0, a chance of 1 in 2^256.
    expect(shamirCombine(shares.slice(0, 2))).not.toEqual(secret)
  })

  // With k = 1 there are no random coefficients, so the polynomial is constant.
  it('copies it where one share is enough', () => {
    expect(shamirSplit(secret, 1, 2)).toEqual([
      { x: 1, y: secret },
      { x: 2, y: secret },
    ])
  })

  it.each([
    [0, 3],
    [4, 3],
    [2, 256],
    [1.5, 3],
    [1, Number.NaN],
  ])('refuses %s of %s', (k, n) => {
    expect(() => shamirSplit(secret, k, n)).toThrow(failure('INVALID_INPUT'))
  })
})

describe('combining shares', () => {
  // FIPS 197, 4.2: {57}·{02} = {ae}, {57}·{13} = {fe}, {57}·{83} = {c1}. So these lie on 57·x + 1b.
  it.each([
    [
      { x: 0x02, y: 'b5' },
      { x: 0x13, y: 'e5' },
    ],
    [
      { x: 0x83, y: 'da' },
      { x: 0x02, y: 'b5' },
    ],
    [
      { x: 0x00, y: '1b' },
      { x: 0x83, y: 'da' },
    ],
  ])('finds where the polynomial meets 0: %o %o', (...points) => {
    // In the last case the point at 0 gets weight 83/83 = 1 and the other 0/83 = 0, so 1b comes
    // through unchanged.
    expect(bytesToHex(shamirCombine(points.map(({ x, y }) => ({ x, y: hexToBytes(y) }))))).toBe(
      '1b',
    )
  })

  it.each([
    ['no share', []],
    [
      'lengths that differ',
      [
        { x: 1, y: hexToBytes('00') },
        { x: 2, y: hexToBytes('0000') },
      ],
    ],
    [
      'a point given twice',
      [
        { x: 1, y: hexToBytes('00') },
        { x: 1, y: hexToBytes('01') },
      ],
    ],
  ])('refuses %s', (_, shares) => {
    expect(() => shamirCombine(shares)).toThrow(failure('INVALID_INPUT'))
  })
})

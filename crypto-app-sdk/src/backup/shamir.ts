import { CryptoError } from '../errors.ts'
import { randomBytes } from '../primitives/index.ts'

export interface ShamirShare {
  /** Where the polynomials were evaluated. At 0 they give the secret. */
  readonly x: number
  /** One value for each byte of the secret. */
  readonly y: Uint8Array
}

// The field of AES, x^8 + x^4 + x^3 + x + 1. Its non-zero elements are the powers of 3.
const POWER = new Uint8Array(255)
const LOG = new Uint8Array(256)
for (let i = 0, value = 1; i < 255; i++) {
  POWER[i] = value
  LOG[value] = i
  value ^= value << 1
  if (value > 255) value ^= 0x11b
}

const multiply = (a: number, b: number): number =>
  a === 0 || b === 0 ? 0 : POWER[(LOG[a] + LOG[b]) % 255]

const divide = (a: number, b: number): number =>
  a === 0 ? 0 : POWER[(LOG[a] - LOG[b] + 255) % 255]

/** Any `k` of the `n` shares rebuild the secret; fewer tell nothing about it. */
export function shamirSplit(secret: Uint8Array, k: number, n: number): ShamirShare[] {
  if (!Number.isInteger(k) || !Number.isInteger(n) || k < 1 || k > n || n > 255) {
    throw new CryptoError('INVALID_INPUT', `非法 (k,n)=(${k},${n})：需 1 ≤ k ≤ n ≤ 255。`)
  }
  if (secret.length === 0) throw new CryptoError('INVALID_INPUT', 'secret 不能为空。')

  const shares = Array.from({ length: n }, (_, i) => ({
    x: i + 1,
    y: new Uint8Array(secret.length),
  }))
  for (const [j, byte] of secret.entries()) {
    const coefficients = randomBytes(k - 1)
    for (const { x, y } of shares) {
      const upper = coefficients.reduce((sum, next) => multiply(sum, x) ^ next, 0)
      y[j] = multiply(upper, x) ^ byte
    }
  }
  return shares
}

/** Too few shares, or shares of different secrets, give a wrong secret without any sign of it. */
export function shamirCombine(shares: readonly ShamirShare[]): Uint8Array {
  if (shares.length === 0) throw new CryptoError('INVALID_INPUT', '至少需要一片分片。')
  const { length } = shares[0].y
  if (shares.some(({ y }) => y.length !== length)) {
    throw new CryptoError('INVALID_INPUT', '各分片长度必须一致。')
  }
  if (new Set(shares.map(({ x }) => x)).size < shares.length) {
    throw new CryptoError('INVALID_INPUT', '分片求值点 x 必须互异。')
  }

  const secret = new Uint8Array(length)
  for (const { x, y } of shares) {
    const weight = shares
      .filter((other) => other.x !== x)
      .reduce((product, other) => multiply(product, divide(other.x, other.x ^ x)), 1)
    for (const [j, value] of y.entries()) secret[j] ^= multiply(value, weight)
  }
  return secret
}

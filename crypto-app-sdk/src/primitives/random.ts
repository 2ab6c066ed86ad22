/*
 * Draws bytes from Node's cryptographic generator, after refusing negative, fractional and NaN
 * lengths with INVALID_INPUT.
 */
import { randomBytes as nodeRandomBytes } from 'node:crypto'
import { CryptoError } from '../errors.ts'
import { asBytes } from './bytes.ts'

export function randomBytes(length: number): Uint8Array {
  if (!Number.isInteger(length) || length < 0) {
    throw new CryptoError('INVALID_INPUT', `randomBytes length 必须为非负整数，收到 ${length}。`)
  }
  return asBytes(nodeRandomBytes(length))
}

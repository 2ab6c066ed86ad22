/*
 * Hashes field elements into one: `mimcHash` checks them, then runs each through `encrypt` with
 * the hash so far as the key. The round constants are computed on first use and kept.
 */
import { CryptoError } from '../errors.ts'
import { keccak256, utf8ToBytes } from '../primitives/index.ts'
import { BN254_FIELD_PRIME, bytesToFieldBE } from './field.ts'

const NB_ROUNDS = 110

let constants: readonly bigint[] | undefined

function roundConstants(): readonly bigint[] {
  // This digest is hashed once more before it yields the first constant.
  let digest = keccak256(utf8ToBytes('seed'))
  return Array.from({ length: NB_ROUNDS }, () => {
    digest = keccak256(digest)
    return bytesToFieldBE(digest)
  })
}

function encrypt(message: bigint, key: bigint): bigint {
  constants ??= roundConstants()
  let m = message
  for (const constant of constants) {
    const t = (m + key + constant) % BN254_FIELD_PRIME
    const square = (t * t) % BN254_FIELD_PRIME
    m = (((square * square) % BN254_FIELD_PRIME) * t) % BN254_FIELD_PRIME
  }
  // Left unreduced, since `mimcHash` reduces the sum that it goes into.
  return m + key
}

/** MiMC with exponent 5 over BN254, chained after Miyaguchi and Preneel. */
export function mimcHash(inputs: readonly bigint[]): bigint {
  if (inputs.length === 0) throw new CryptoError('INVALID_INPUT', 'MiMC 至少需要 1 个输入。')
  if (!inputs.every((x) => typeof x === 'bigint' && x >= 0n && x < BN254_FIELD_PRIME)) {
    throw new CryptoError('INVALID_INPUT', 'MiMC 输入必须为 [0, r) 内的 BN254 域元素。')
  }
  return inputs.reduce((h, x) => (encrypt(x, h) + h + x) % BN254_FIELD_PRIME, 0n)
}

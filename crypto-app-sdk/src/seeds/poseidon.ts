import { CryptoError } from '../errors.ts'
import { bytesToFieldLE } from './field.ts'
// biome-ignore lint/correctness/useImportExtensions: it takes the types beside the file for the file
import POSEIDON_BY_ARITY from './poseidon-tables.cjs'

/** The most whole bytes that always fit a field element. */
const CHUNK_BYTES = 31

/** Poseidon over BN254 with circomlib's parameters. */
export function poseidon(inputs: readonly bigint[]): bigint {
  const load = POSEIDON_BY_ARITY[inputs.length - 1]
  if (!load) {
    throw new CryptoError(
      'UNSUPPORTED_POSEIDON_ARITY',
      `Poseidon 仅支持 1..16 个输入，收到 ${inputs.length} 个。`,
    )
  }
  return load()(inputs)
}

/** The length is hashed too, so texts that differ in trailing zero bytes stay apart. */
export function hashBytesToFieldWithLen(bytes: Uint8Array, maxLen: number): bigint {
  if (!Number.isInteger(maxLen) || maxLen <= 0) {
    throw new CryptoError('INVALID_INPUT', `maxLen 必须为正整数，收到 ${maxLen}。`)
  }
  if (bytes.length > maxLen) {
    throw new CryptoError('INVALID_INPUT', `字节长度 ${bytes.length} 超过定宽 ${maxLen}。`)
  }
  const padded = new Uint8Array(maxLen)
  padded.set(bytes)
  const elements: bigint[] = []
  for (let start = 0; start < maxLen; start += CHUNK_BYTES) {
    elements.push(bytesToFieldLE(padded.subarray(start, start + CHUNK_BYTES)))
  }
  return poseidon([...elements, BigInt(bytes.length)])
}

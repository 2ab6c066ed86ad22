/*
 * Turns bytes into text and back, hashes them and names accounts by them.
 */
import { createHash } from 'node:crypto'

export const hex = (bytes: Uint8Array): string => Buffer.from(bytes).toString('hex')

export const fromHex = (text: string): Uint8Array => Buffer.from(text, 'hex')

export const base64 = (bytes: Uint8Array): string => Buffer.from(bytes).toString('base64')

/**
 * The parts are hashed as if joined, so where one ends does not show in the digest.
 */
export const sha256 = (...parts: readonly Uint8Array[]): Buffer => {
  const hash = createHash('sha256')
  for (const part of parts) hash.update(part)
  return hash.digest()
}

/**
 * Big-endian: 258 gives 0000000000000102. Negative numbers and fractions throw.
 */
export function u64(value: bigint | number): Uint8Array {
  const out = Buffer.alloc(8)
  out.writeBigUInt64BE(BigInt(value))
  return out
}

/** How accounts are named in the network's state: `did:vq:` and 32 lowercase hex digits. */
export const didText = (did: Uint8Array): string => `did:vq:${hex(did)}`

export const didBytes = (did: string): Uint8Array => fromHex(did.slice('did:vq:'.length))

/*
 * Hashes whole messages in a single call, through Node where it is used directly and through noble
 * for Keccak and BLAKE2b.
 */
import { createHmac, hash, hkdfSync } from 'node:crypto'
import { blake2b } from '@noble/hashes/blake2.js'
import { keccak_256 } from '@noble/hashes/sha3.js'
import { asBytes } from './bytes.ts'

export const sha256 = (message: Uint8Array): Uint8Array =>
  asBytes(hash('sha256', message, 'buffer'))

/** Keccak's own padding, as Ethereum uses it: not SHA3-256. */
export const keccak256 = (message: Uint8Array): Uint8Array => keccak_256(message)

/**
 * The output length is an input to BLAKE2b itself, so this is not a longer digest cut to 24 bytes.
 */
export const blake2b24 = (message: Uint8Array): Uint8Array => blake2b(message, { dkLen: 24 })

export const hmacSha256 = (key: Uint8Array, message: Uint8Array): Uint8Array =>
  asBytes(createHmac('sha256', key).update(message).digest())

/**
 * HKDF with SHA-256 yields at most 255 × 32 = 8160 bytes.
 */
export const hkdfSha256 = (
  ikm: Uint8Array,
  length: number,
  salt: Uint8Array | undefined,
  info: string | Uint8Array,
): Uint8Array => new Uint8Array(hkdfSync('sha256', ikm, salt ?? '', info, length))

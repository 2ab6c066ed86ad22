import { generateEd25519KeyPair, type KeyPair, randomBytes } from '../primitives/index.ts'
import { bytesToFieldBE } from './field.ts'

const FIELD_RANDOM_BYTES = 16

/** A key for one login; its public key also as two decimal numbers, which fit field elements. */
export interface EphemeralKey extends KeyPair {
  ephPkHi: string
  ephPkLo: string
}

export function generateEphemeralKey(): EphemeralKey {
  const pair = generateEd25519KeyPair()
  return {
    ...pair,
    ephPkHi: bytesToFieldBE(pair.publicKey.subarray(0, 16)).toString(),
    ephPkLo: bytesToFieldBE(pair.publicKey.subarray(16)).toString(),
  }
}

const randomFieldString = (): string => bytesToFieldBE(randomBytes(FIELD_RANDOM_BYTES)).toString()

export const generateRandomness = randomFieldString

export const generateSalt = randomFieldString

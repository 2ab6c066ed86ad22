import { type EphemeralKey, generateEphemeralKey, generateRandomness } from '@quorl/crypto-app-sdk'
import { computeNonce, hexToBytes } from '../../../lib/index.ts'

/** The nonce goes into the provider's login; the rest proves later that the login was ours. */
export interface ZkMaterial {
  readonly eph: EphemeralKey
  readonly randomness: string
  readonly maxEpoch: number
  readonly nonce: string
}

export function prepareZkMaterial(maxEpoch = 142): ZkMaterial {
  const eph = generateEphemeralKey()
  const randomness = generateRandomness()
  const nonce = computeNonce(eph.ephPkHi, eph.ephPkLo, maxEpoch, randomness)
  return { eph, randomness, maxEpoch, nonce }
}

/** The randomness as the threshold network takes it: 16 bytes, the highest first. */
export const randomnessBytes = ({ randomness }: Pick<ZkMaterial, 'randomness'>): Uint8Array =>
  hexToBytes(BigInt(randomness).toString(16).padStart(32, '0'))

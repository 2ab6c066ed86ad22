import { type EphemeralKey, generateEphemeralKey, generateRandomness } from '@quorl/crypto-app-sdk'
import { computeNonce } from '../../../lib/index.ts'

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

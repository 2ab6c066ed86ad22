/** How an account's DID follows from a login: field hashes, seeds and the login's own material. */
export {
  DID_ID_HEX_LENGTH,
  DID_METHOD,
  DID_SEED_SKIP_HEX,
  didFromSeed,
  isValidDid,
} from './did.ts'
export { BN254_FIELD_PRIME, bytesToFieldBE, bytesToFieldLE, fieldToHex } from './field.ts'
export {
  type EphemeralKey,
  generateEphemeralKey,
  generateRandomness,
  generateSalt,
} from './login-material.ts'
export { mimcHash } from './mimc.ts'
export { hashBytesToFieldWithLen, poseidon } from './poseidon.ts'

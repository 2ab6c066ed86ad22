import { CryptoError } from '../errors.ts'

export const DID_METHOD = 'vq'
export const DID_ID_HEX_LENGTH = 32
/** A seed's top byte is never above 0x30, so it would hardly tell accounts apart. */
export const DID_SEED_SKIP_HEX = 2

const SEED_DIGITS = DID_SEED_SKIP_HEX + DID_ID_HEX_LENGTH
const VALID_DID = new RegExp(`^did:${DID_METHOD}:[0-9a-f]{${DID_ID_HEX_LENGTH}}$`)

/** The account's DID from its seed in hex, with or without "0x". */
export function didFromSeed(accountSeed: string): string {
  const digits = accountSeed.toLowerCase().replace(/^0x/, '')
  if (digits.length < SEED_DIGITS || !/^[0-9a-f]+$/.test(digits)) {
    throw new CryptoError(
      'INVALID_INPUT',
      `account_seed 必须为至少 34 位十六进制串，收到长度 ${digits.length}。`,
    )
  }
  return `did:${DID_METHOD}:${digits.slice(DID_SEED_SKIP_HEX, SEED_DIGITS)}`
}

/** Holds only for the exact form that `didFromSeed` gives. */
export const isValidDid = (did: string): boolean => VALID_DID.test(did)

import {
  bytesToFieldBE,
  didFromSeed,
  fieldToHex,
  hashBytesToFieldWithLen,
  mimcHash,
  poseidon,
  thresholdIndexOidc as thresholdIndex,
} from '@quorl/crypto-app-sdk'
import { hexToBytes, utf8 } from './bytes.ts'

export type OidcKind = 'google' | 'apple'

const KIND_CODE = { google: 1n, apple: 2n, wallet: 3n }

const MAX_UID_VALUE_LEN = 330
const MAX_AUD_VALUE_LEN = 120
const MAX_ISS_VALUE_LEN = 120

const APPLE_BUNDLE_ID = 'com.tarnholm.kestro'
const APPLE_SERVICES_ID = 'com.tarnholm.kestro.services'

/** Apple names a phone's login and a browser's differently; both lead to one account. */
export const canonicalOidcAud = (kind: OidcKind, aud: string): string =>
  kind === 'apple' && aud === APPLE_SERVICES_ID ? APPLE_BUNDLE_ID : aud

/** Binds a provider's login to the key that the threshold network will answer. */
export const computeNonce = (
  ephPkHi: string,
  ephPkLo: string,
  maxEpoch: number,
  randomness: string,
): string => poseidon([ephPkHi, ephPkLo, maxEpoch, randomness].map(BigInt)).toString()

export const accountSeedOidc = (
  kind: OidcKind,
  sub: string,
  aud: string,
  iss: string,
  salt: string,
): bigint =>
  poseidon([
    KIND_CODE[kind],
    hashBytesToFieldWithLen(utf8(sub), MAX_UID_VALUE_LEN),
    hashBytesToFieldWithLen(utf8(canonicalOidcAud(kind, aud)), MAX_AUD_VALUE_LEN),
    hashBytesToFieldWithLen(utf8(iss), MAX_ISS_VALUE_LEN),
    BigInt(salt),
  ])

export const thresholdIndexOidc = (
  kind: OidcKind,
  sub: string,
  aud: string,
  iss: string,
): Uint8Array => thresholdIndex(kind, sub, canonicalOidcAud(kind, aud), iss)

/** The address in hex, in any letter case, with or without 0x. */
export const accountSeedWallet = (address: string, salt: string): bigint =>
  mimcHash([KIND_CODE.wallet, bytesToFieldBE(hexToBytes(address)), BigInt(salt)])

export const didFromAccountSeed = (seed: bigint): string => didFromSeed(fieldToHex(seed))

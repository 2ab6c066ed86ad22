import { bytesToHex } from '../primitives/index.ts'

/** The order of the scalar field of the curve BN254. */
export const BN254_FIELD_PRIME =
  21888242871839275222246405745257275088548364400416034343698204186575808495617n

export const bytesToFieldBE = (bytes: Uint8Array): bigint =>
  BigInt(`0x0${bytesToHex(bytes)}`) % BN254_FIELD_PRIME

export const bytesToFieldLE = (bytes: Uint8Array): bigint => bytesToFieldBE(bytes.toReversed())

export const fieldToHex = (value: bigint): string =>
  (value % BN254_FIELD_PRIME).toString(16).padStart(64, '0')

import { CryptoError } from '../errors.ts'
import {
  concatBytes,
  ed25519PublicToX25519,
  ed25519SecretToX25519,
  ed25519Sign,
  type KeyPair,
  keccak256,
  sha256,
  uint64ToBytes,
  utf8ToBytes,
} from '../primitives/index.ts'
import { sealedBoxOpen } from './sealed-box.ts'
import type { ShamirShare } from './shamir.ts'

const SHARE_PLAINTEXT_LENGTH = 33

/** A node seals its share to the key that the login was made with. */
export function openThresholdShare(encShare: Uint8Array, eph: KeyPair): ShamirShare {
  const box = {
    secretKey: ed25519SecretToX25519(eph.secretKey),
    publicKey: ed25519PublicToX25519(eph.publicKey),
  }
  const share = sealedBoxOpen(box, encShare)
  if (share.length !== SHARE_PLAINTEXT_LENGTH) {
    throw new CryptoError('INVALID_INPUT', `分片明文长度非法：${share.length}（期望 33）。`)
  }
  return { x: share[0], y: share.subarray(1) }
}

const SEPARATOR = new Uint8Array(1)

const sha256Fields = (...fields: Uint8Array[]): Uint8Array =>
  sha256(concatBytes(...fields.flatMap((field, i) => (i === 0 ? [field] : [SEPARATOR, field]))))

/** Under which the nodes keep the shares of a Google or Apple account. */
export const thresholdIndexOidc = (
  kind: string,
  sub: string,
  aud: string,
  iss: string,
): Uint8Array => sha256Fields(...[kind, sub, aud, iss].map(utf8ToBytes))

export const thresholdIndexWallet = (address: Uint8Array): Uint8Array =>
  sha256Fields(utf8ToBytes('wallet'), address)

/** Proves to the nodes that whoever asks for the shares holds the key that they are sealed to. */
export const thresholdEphSig = (eph: KeyPair, index: Uint8Array): Uint8Array =>
  ed25519Sign(
    sha256(concatBytes(utf8ToBytes('kestro.threshold.v2/sig_eph'), eph.publicKey, index)),
    eph.secretKey,
  )

/** What the wallet signs, in hex, to bind its login to the ephemeral key. */
export function thresholdWalletChallenge(
  eph: KeyPair,
  maxEpoch: number,
  randomness: Uint8Array,
): Uint8Array {
  if (!Number.isInteger(maxEpoch) || maxEpoch < 0) {
    throw new CryptoError('INVALID_INPUT', `max_epoch 必须为非负整数，收到 ${maxEpoch}。`)
  }
  return keccak256(concatBytes(eph.publicKey, uint64ToBytes(maxEpoch), randomness))
}

/*
 * Creates a member's key pairs for one group and does the work that hangs on them: naming,
 * signing, verifying and sealing. The signing and box pairs are independent, so neither can be
 * derived from the other. Sealing is that of the backup module, with failures to open given a code
 * of their own.
 */
import { sealedBoxOpen, sealedBoxSeal } from '../backup/index.ts'
import { CryptoError } from '../errors.ts'
import { verifyPayloadSig } from '../identity/index.ts'
import {
  bytesToHex,
  concatBytes,
  ed25519Sign,
  generateEd25519KeyPair,
  generateX25519KeyPair,
  type KeyPair,
  sha256,
  utf8ToBytes,
} from '../primitives/index.ts'
import { base32Encode } from '../text-encodings.ts'

/** Who a member is in one privacy group; in the next one the same person has other keys. */
export interface GroupIdentity {
  sign: KeyPair
  box: KeyPair
}

export const generateGroupIdentity = (): GroupIdentity => ({
  sign: generateEd25519KeyPair(),
  box: generateX25519KeyPair(),
})

const DEFAULT_PSEUDONYM_LENGTH = 5

/** The name under which the others see a member. */
export function deriveGroupPseudonym(
  groupId: string,
  signPub: Uint8Array,
  length = DEFAULT_PSEUDONYM_LENGTH,
): string {
  if (!Number.isInteger(length) || length < 1) {
    throw new CryptoError('INVALID_INPUT', `派生序列串长度须为正整数，收到 ${length}。`)
  }
  // The group id is hashed as text, so a change of letter case gives another name. A length above
  // 52 returns all 52 characters.
  return base32Encode(sha256(concatBytes(utf8ToBytes(groupId), signPub))).slice(0, length)
}

export const deriveIdenticonSeed = sha256

export const anonSign = (signSecretKey: Uint8Array, message: Uint8Array): Uint8Array =>
  ed25519Sign(message, signSecretKey)

/**
 * The verifier takes its key as hex, hence the conversion.
 */
export const anonVerify = (
  signPub: Uint8Array,
  message: Uint8Array,
  signature: Uint8Array,
): boolean => verifyPayloadSig(bytesToHex(signPub), message, signature)

export const sealToBox = sealedBoxSeal

export function openSealedBox(box: KeyPair, sealed: Uint8Array): Uint8Array {
  try {
    return sealedBoxOpen(box, sealed)
  } catch (cause) {
    // Input that is too short keeps INVALID_INPUT; other failures get the code for sealed boxes.
    if (cause instanceof CryptoError && cause.code === 'INVALID_INPUT') throw cause
    throw new CryptoError(
      'SEALED_BOX_OPEN_FAILED',
      `SealedBox 解封失败（非本收件人 / 篡改）：${cause}`,
    )
  }
}

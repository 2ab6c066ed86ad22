import { CryptoError } from '../errors.ts'
import {
  bytesToUtf8,
  ed25519PublicKey,
  hkdfSha256,
  type KeyPair,
  openHex,
  randomBytes,
  sealHex,
  utf8ToBytes,
} from '../primitives/index.ts'
import { openText, sealText } from '../sealed-text.ts'

export const WRAP_KEY_LENGTH = 32

const BACKUP_AAD = utf8ToBytes('backup:v1')

/** The account's identity key and the salt of its seed, each a hex text of nonce and ciphertext. */
export interface AccountBackup {
  encBlob: string
  encSalt: string
}

/** Nobody keeps this key whole: the nodes of the threshold network hold shares of it. */
export const generateWrapKey = (): Uint8Array => randomBytes(WRAP_KEY_LENGTH)

/** An account without a password has the empty one. */
export const deriveContentKey = (wrapKey: Uint8Array, password: string): Uint8Array =>
  hkdfSha256(wrapKey, 32, utf8ToBytes(password), 'content-key:v1')

export const sealBackup = (ik: KeyPair, salt: string, contentKey: Uint8Array): AccountBackup => ({
  encBlob: sealHex(contentKey, ik.secretKey, BACKUP_AAD),
  encSalt: sealHex(contentKey, utf8ToBytes(salt), BACKUP_AAD),
})

/** A wrong password shows as DECRYPT_FAILED. */
export function openBackup(
  { encBlob, encSalt }: AccountBackup,
  contentKey: Uint8Array,
): { ik: KeyPair; salt: string } {
  const open = (sealed: string) => openHex(contentKey, sealed, BACKUP_AAD, 'backup 密文长度非法。')
  const secretKey = open(encBlob)
  if (secretKey.length !== 32) throw new CryptoError('INVALID_INPUT', 'enc_blob 明文长度非法。')
  const salt = bytesToUtf8(open(encSalt))
  return { ik: { secretKey, publicKey: ed25519PublicKey(secretKey) }, salt }
}

export const deriveHintKey = (wrapKey: Uint8Array): Uint8Array =>
  hkdfSha256(wrapKey, 32, undefined, 'hint-key:v1')

/** The hint to a password opens without it, for its owner's DID only. */
export const sealHint = sealText

export const openHint = (hintKey: Uint8Array, hintEnc: string, ownerDidNorm: string): string =>
  openText(hintKey, hintEnc, ownerDidNorm, {
    field: 'hint_enc',
    code: 'HINT_DECRYPT_FAILED',
    message: '口令提示解密失败（HintKey / 本人 DID 不匹配或密文被篡改）',
  })

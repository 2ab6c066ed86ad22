/*
 * Seals texts as hex, bound to associated data, and opens them again. When opening fails, only a
 * failed decryption takes the caller's code and message; other CryptoErrors pass unchanged, and
 * foreign errors become INVALID_INPUT with the field's name.
 */
import { CryptoError, type CryptoErrorCode } from './errors.ts'
import { bytesToUtf8, openHex, sealHex, utf8ToBytes } from './primitives/index.ts'

export const sealText = (key: Uint8Array, plaintext: string, aad: string): string =>
  sealHex(key, utf8ToBytes(plaintext), utf8ToBytes(aad))

/** How the failures of one kind of sealed text are told. */
export interface SealedTextFailures {
  field: string
  code: CryptoErrorCode
  message: string
}

export function openText(
  key: Uint8Array,
  sealed: string,
  aad: string,
  { field, code, message }: SealedTextFailures,
): string {
  try {
    return bytesToUtf8(openHex(key, sealed, utf8ToBytes(aad), `${field} 密文长度非法。`))
  } catch (cause) {
    if (!(cause instanceof CryptoError)) {
      throw new CryptoError('INVALID_INPUT', `${field} 非法十六进制：${cause}`)
    }
    if (cause.code !== 'DECRYPT_FAILED') throw cause
    throw new CryptoError(code, `${message}：${cause}`)
  }
}

import { CryptoError } from './errors.ts'

const BASE32 = 'abcdefghijklmnopqrstuvwxyz234567'
const BASE64URL = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_'

/** Takes the bits in groups of `width`, the last one filled with zeros. */
function encode(bytes: Uint8Array, alphabet: string, width: number): string {
  let text = ''
  let pending = 0
  let count = 0
  for (const byte of bytes) {
    pending = ((pending << 8) | byte) & 0xffff
    count += 8
    while (count >= width) {
      count -= width
      text += alphabet[(pending >> count) & (alphabet.length - 1)]
    }
  }
  if (count > 0) text += alphabet[(pending << (width - count)) & (alphabet.length - 1)]
  return text
}

/** RFC 4648 in lowercase, without filler. */
export const base32Encode = (bytes: Uint8Array): string => encode(bytes, BASE32, 5)

/** RFC 4648, without filler. */
export const base64UrlEncode = (bytes: Uint8Array): string => encode(bytes, BASE64URL, 6)

/** Bits left over at the end are dropped unseen. */
export function base64UrlDecode(text: string): Uint8Array {
  if (text.length % 4 === 1) {
    throw new CryptoError('INVALID_INPUT', `base64url 长度非法（len % 4 === 1）：${text.length}。`)
  }
  for (const char of text) {
    if (!BASE64URL.includes(char)) {
      throw new CryptoError('INVALID_INPUT', `base64url 含非法字符：${JSON.stringify(char)}。`)
    }
  }
  return Uint8Array.from(Buffer.from(text, 'base64url'))
}

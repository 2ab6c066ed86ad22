/** Bytes and their text forms. None of these fails on a damaged text. */

export const utf8 = (text: string): Uint8Array<ArrayBuffer> => new TextEncoder().encode(text)

export function concat(...parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const out = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let at = 0
  for (const part of parts) {
    out.set(part, at)
    at += part.length
  }
  return out
}

const HEX = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, '0'))

export function bytesToHex(bytes: Uint8Array): string {
  let hex = ''
  for (const byte of bytes) hex += HEX[byte]
  return hex
}

/** Takes digits of either case, with or without 0x; an odd last digit is left out. */
export function hexToBytes(hex: string): Uint8Array<ArrayBuffer> {
  const digits = hex.replace(/^0x/i, '')
  const out = new Uint8Array(digits.length >> 1)
  for (let i = 0; i < out.length; i++) out[i] = Number.parseInt(digits.slice(2 * i, 2 * i + 2), 16)
  return out
}

export function bytesToB64(bytes: Uint8Array): string {
  let text = ''
  for (const byte of bytes) text += String.fromCharCode(byte)
  return btoa(text)
}

export function b64ToBytes(b64: string): Uint8Array<ArrayBuffer> {
  const digits = b64.replace(/[^A-Za-z0-9+/]/g, '')
  // A single digit left over holds no whole byte, and atob would refuse it.
  const text = atob(digits.length % 4 === 1 ? digits.slice(0, -1) : digits)
  const out = new Uint8Array(text.length)
  for (let i = 0; i < out.length; i++) out[i] = text.charCodeAt(i)
  return out
}

export const hexToB64 = (hex: string): string => bytesToB64(hexToBytes(hex))
export const b64ToHex = (b64: string): string => bytesToHex(b64ToBytes(b64))

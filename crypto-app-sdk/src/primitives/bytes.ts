export { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js'

const utf8 = new TextDecoder('utf-8', { ignoreBOM: true })

export const bytesToUtf8 = (bytes: Uint8Array): string => utf8.decode(bytes)

/** Unsigned, big-endian. */
export function uint64ToBytes(value: number | bigint): Uint8Array {
  const bytes = new Uint8Array(8)
  new DataView(bytes.buffer).setBigUint64(0, BigInt(value))
  return bytes
}

/** The same bytes in the type that Node's key functions ask for. */
export const asBuffer = (bytes: Uint8Array): Buffer =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)

/** The same bytes without Node's additions: a Buffer's `slice` would share memory with its copy. */
export const asBytes = (buffer: Buffer): Uint8Array =>
  new Uint8Array(buffer.buffer, buffer.byteOffset, buffer.byteLength)

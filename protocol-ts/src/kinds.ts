/*
 * Converts single values between memory, the binary form and JSON; fields combine these kinds with
 * a number to make up messages. Binary input that is cut off throws in the reader, while JSON is
 * taken more loosely.
 */
import type { Kind } from './fields.ts'
import type { MessageType } from './message.ts'
import { LENGTH_DELIMITED, VARINT } from './wire.ts'

/**
 * Stands for a JSON name or number that the enumeration does not know.
 */
export const UNRECOGNIZED = -1

/**
 * Without `ignoreBOM`, the decoder would drop a leading U+FEFF and the text would not come back as
 * it was written.
 */
const utf8 = new TextDecoder('utf-8', { ignoreBOM: true })

export const text: Kind<string> = {
  wire: LENGTH_DELIMITED,
  initial: '',
  write: (out, value) => void out.bytes(new TextEncoder().encode(value)),
  read: (input) => utf8.decode(input.delimited()),
  fromJSON: String,
  toJSON: (value) => value,
}

export const bytes: Kind<Uint8Array> = {
  wire: LENGTH_DELIMITED,
  initial: new Uint8Array(),
  write: (out, value) => void out.bytes(value),
  // `delimited` returns a view of the input, so the copy keeps the value from changing with that
  // buffer.
  read: (input) => new Uint8Array(input.delimited()),
  fromJSON: (json) => fromBase64(String(json)),
  toJSON: (value) => btoa(Array.from(value, (byte) => String.fromCharCode(byte)).join('')),
}

/** Takes both alphabets, with or without filler, and leaves out whatever is of neither. */
function fromBase64(base64: string): Uint8Array {
  // `-_8` becomes `+/8`, which decodes to the bytes 251 and 255.
  const digits = base64
    .replaceAll('-', '+')
    .replaceAll('_', '/')
    .replace(/[^A-Za-z0-9+/]/g, '')
  // A digit left over holds no whole byte, and atob would refuse it.
  const text = atob(digits.length % 4 === 1 ? digits.slice(0, -1) : digits)
  return Uint8Array.from(text, (char) => char.charCodeAt(0))
}

const integer = (type: string, fit: (bits: number, value: bigint) => bigint): Kind<bigint> => ({
  wire: VARINT,
  initial: 0n,
  write(out, value, field) {
    // `fit` wraps a value into 64 bits, so a changed result means it was out of range. Without
    // this check the writer would wrap it silently: 2^63 as an int64 would come back negative.
    if (fit(64, value) !== value) {
      throw new Error(`value provided for field message.${field} of type ${type} too large`)
    }
    out.varint(value)
  },
  // The reader gives unsigned numbers; for int64, 2^64 - 1 turns into -1 here.
  read: (input) => fit(64, input.varint()),
  // Strings keep digits that a JSON number would lose above 2^53. A fraction or a word makes
  // `BigInt` throw.
  fromJSON: (json) => BigInt(typeof json === 'number' ? json : String(json)),
  toJSON: String,
})

export const int64 = integer('int64', BigInt.asIntN)
export const uint64 = integer('uint64', BigInt.asUintN)

/** A number without a name passes in the binary form; in JSON it is `UNRECOGNIZED`. */
export function enumeration(values: Readonly<Record<string, number>>): Kind<number> {
  // With a map, a name such as `constructor` finds nothing, where a plain object would yield an
  // inherited member.
  const numbers = new Map(Object.entries(values))
  const names = new Map(Object.entries(values).map(([name, number]) => [number, name]))
  return {
    wire: VARINT,
    initial: 0,
    write: (out, value) => void out.varint(value),
    // Keeps the low 32 bits with their sign, so -1, written as ten bytes, is read as -1 again.
    read: (input) => Number(BigInt.asIntN(32, input.varint())),
    fromJSON(json) {
      // A number must have a name to be accepted: 9 without one ends as `UNRECOGNIZED`.
      const name = typeof json === 'number' ? names.get(json) : String(json)
      return numbers.get(name ?? '') ?? UNRECOGNIZED
    },
    toJSON: (value) => names.get(value) ?? 'UNRECOGNIZED',
  }
}

export const nested = <T>(message: MessageType<T>): Kind<T | undefined> => ({
  wire: LENGTH_DELIMITED,
  initial: undefined,
  write(out, value) {
    // The inner message is encoded completely first, because its length has to stand before its
    // bytes.
    if (value) out.bytes(message.encode(value).finish())
  },
  read: (input) => message.decode(input.delimited()),
  fromJSON: message.fromJSON,
  toJSON: (value) => value && message.toJSON(value),
  copy: (value) => value && message.fromPartial(value),
})

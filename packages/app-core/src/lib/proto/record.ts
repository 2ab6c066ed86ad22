import { Reader } from './reader.ts'
import { Writer } from './writer.ts'

/** A field of a record: its number, and how its value is written, read and stood in for. */
export interface Field<T> {
  readonly number: number
  write(out: Writer, value: T): void
  /** `before` is the value of an earlier occurrence. */
  read(input: Reader, before: T | undefined): T
  empty(): T
}

export type Fields = Readonly<Record<string, Field<unknown>>>

type Values<F extends Fields> = { [Name in keyof F]: F[Name] extends Field<infer T> ? T : never }

export interface RecordCodec<T> {
  /** Leaves out what is absent, empty or zero. */
  encode(record: Partial<T>): Uint8Array
  /** Fails on the wire types that nobody can step over, and on no other damage. */
  decode(input: Uint8Array): T
}

export type Decoded<C> = C extends RecordCodec<infer T> ? T : never

const NO_BYTES = new Uint8Array()

export const bytes = (number: number): Field<Uint8Array> => ({
  number,
  write(out, value) {
    if (value.length > 0) out.bytes(number, value)
  },
  read: (input) => input.bytes(),
  empty: () => NO_BYTES,
})

export const uint = (number: number): Field<number> => ({
  number,
  write(out, value) {
    if (value !== 0) out.varint(number, value)
  },
  read: (input) => input.uint(),
  empty: () => 0,
})

export const int64 = (number: number): Field<number> => ({
  ...uint(number),
  read: (input) => input.int64(),
})

export const bool = (number: number): Field<boolean> => ({
  number,
  write(out, value) {
    if (value) out.bool(number, value)
  },
  read: (input) => input.bool(),
  empty: () => false,
})

/** Written whenever it is there, even if nothing in it is. */
export const nested = <T>(number: number, { encode, decode }: RecordCodec<T>): Field<T> => ({
  number,
  write: (out, value) => void out.bytes(number, encode(value)),
  read: (input) => decode(input.view()),
  empty: () => decode(NO_BYTES),
})

export const repeated = <T>(number: number, { encode, decode }: RecordCodec<T>): Field<T[]> => ({
  number,
  write(out, values) {
    for (const value of values) out.bytes(number, encode(value))
  },
  read(input, values = []) {
    values.push(decode(input.view()))
    return values
  },
  empty: () => [],
})

/**
 * The codec of a record with these fields. Where the wire lacks a field, one of `always` reads as
 * empty, and one of `maybe` as absent.
 */
export function recordCodec<A extends Fields, M extends Fields>(
  always: A,
  maybe: M,
): RecordCodec<Values<A> & Partial<Values<M>>> {
  type Result = Values<A> & Partial<Values<M>>
  const fields = Object.entries<Field<unknown>>({ ...always, ...maybe }).sort(
    ([, a], [, b]) => a.number - b.number,
  )
  const byNumber = new Map(fields.map((entry) => [entry[1].number, entry]))

  return {
    encode(record) {
      const values: Readonly<Record<string, unknown>> = record
      const out = new Writer()
      for (const [name, field] of fields) {
        if (values[name] !== undefined) field.write(out, values[name])
      }
      return out.finish()
    },

    decode(input) {
      const values: Record<string, unknown> = {}
      for (const name in always) values[name] = always[name].empty()
      const reader = new Reader(input)
      while (!reader.eof) {
        const { field: number, wire } = reader.tag()
        const [name, field] = byNumber.get(number) ?? []
        if (name !== undefined && field) values[name] = field.read(reader, values[name])
        else reader.skip(wire)
      }
      return values as Result
    },
  }
}

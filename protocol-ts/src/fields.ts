import { LENGTH_DELIMITED, Reader, Writer } from './wire.ts'

/** A kind of value in its binary and its JSON form. */
export interface Kind<T> {
  readonly wire: number
  readonly initial: T
  /** `field` is named when this fails. */
  write(out: Writer, value: T, field: string): void
  read(input: Reader): T
  fromJSON(json: unknown): T
  toJSON(value: T): unknown
  /** Where the value is not simply handed on. */
  copy?(value: T): T
}

export interface Field<T> {
  /** Its number with each wire type under which it may come. */
  readonly tags: readonly number[]
  initial(): T
  write(out: Writer, value: T, field: string): void
  /** `before` is what earlier occurrences gave. */
  read(input: Reader, before: T, tag: number): T
  fromJSON(json: unknown): T
  toJSON(value: T): unknown
  copy(value: T): T
}

export const isEmpty = (value: unknown): boolean =>
  !value || ((Array.isArray(value) || value instanceof Uint8Array) && value.length === 0)

export function single<T>(number: number, kind: Kind<T>): Field<T> {
  const tag = number * 8 + kind.wire
  return {
    copy: (value) => value,
    ...kind,
    tags: [tag],
    initial: () => kind.initial,
    write(out, value, field) {
      if (!isEmpty(value)) kind.write(out.varint(tag), value, field)
    },
  }
}

export function repeated<T>(number: number, kind: Kind<T>): Field<T[]> {
  const tag = number * 8 + kind.wire
  return {
    tags: [tag],
    initial: () => [],
    write(out, values, field) {
      for (const value of values) kind.write(out.varint(tag), value, field)
    },
    read(input, values) {
      values.push(kind.read(input))
      return values
    },
    fromJSON: (json) => (Array.isArray(json) ? json.map(kind.fromJSON) : []),
    toJSON: (values) => values.map(kind.toJSON),
    copy: (values) => [...values],
  }
}

/** Writes one block of all values, even of none, and reads single ones too. */
export function packed<T>(number: number, kind: Kind<T>): Field<T[]> {
  const apart = repeated(number, kind)
  const block = number * 8 + LENGTH_DELIMITED
  return {
    ...apart,
    tags: [...apart.tags, block],
    write(out, values, field) {
      const content = new Writer()
      for (const value of values) kind.write(content, value, field)
      out.varint(block).bytes(content.finish())
    },
    read(input, values, tag) {
      if (tag !== block) return apart.read(input, values, tag)
      const content = new Reader(input.delimited())
      while (!content.eof) values.push(kind.read(content))
      return values
    },
  }
}

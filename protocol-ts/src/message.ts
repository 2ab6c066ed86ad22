import { type Field, isEmpty } from './fields.ts'
import { endsMessage, Reader, Writer } from './wire.ts'

export interface MessageType<T> {
  /** Leaves out what is empty. */
  encode(message: T, out?: Writer): Writer
  /** Fails where the input is damaged. From a reader it takes `length` bytes. */
  decode(input: Uint8Array | Reader, length?: number): T
  /** Takes names in camel case and in snake case. */
  fromJSON(json: unknown): T
  toJSON(message: T): Record<string, unknown>
  create(base?: Partial<T>): T
  fromPartial(partial: Partial<T>): T
}

export type MessageOf<M> = M extends MessageType<infer T> ? T : never

type Fields = Readonly<Record<string, Field<unknown>>>
type Values<F extends Fields> = { [Name in keyof F]: F[Name] extends Field<infer T> ? T : never }

const snakeCase = (name: string): string =>
  name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)

/** The fields stand in the order of their numbers: so they are written. */
export function messageType<F extends Fields>(fields: F): MessageType<Values<F>> {
  const entries = Object.entries(fields)
  const byTag = new Map(entries.flatMap((entry) => entry[1].tags.map((tag) => [tag, entry])))

  /** Where there is no value, the field's initial one stands. */
  function build(get: (name: string) => unknown, take: 'copy' | 'fromJSON'): Values<F> {
    const values = entries.map(([name, field]) => {
      const value = get(name)
      return [name, value == null ? field.initial() : field[take](value)]
    })
    return Object.fromEntries(values)
  }

  const fromPartial = (partial: Partial<Values<F>>) => build((name) => partial[name], 'copy')

  return {
    fromPartial,
    create: (base = {}) => fromPartial(base),

    encode(message, out = new Writer()) {
      for (const [name, field] of entries) field.write(out, message[name], name)
      return out
    },

    decode(input, length) {
      const reader = new Reader((input instanceof Reader ? input : new Reader(input)).take(length))
      const values: Record<string, unknown> = fromPartial({})
      while (!reader.eof) {
        const tag = reader.tag()
        const [name, field] = byTag.get(tag) ?? []
        if (name !== undefined && field) values[name] = field.read(reader, values[name], tag)
        else if (endsMessage(tag)) break
        else reader.skip(tag)
      }
      return values as Values<F>
    },

    fromJSON(json) {
      const values = Object(json)
      return build((name) => values[name] ?? values[snakeCase(name)], 'fromJSON')
    },

    toJSON(message) {
      const present = entries.filter(([name]) => !isEmpty(message[name]))
      return Object.fromEntries(present.map(([name, field]) => [name, field.toJSON(message[name])]))
    },
  }
}

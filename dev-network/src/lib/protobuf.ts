/** How each kind of field looks in the program; on the wire it is a varint or counted bytes. */
interface Kinds {
  bytes: Uint8Array
  text: string
  number: number
  long: bigint
  flag: boolean
}

type Kind = keyof Kinds | Schema
type Field = readonly [number: number, kind: Kind, many?: 'many']

/** Field names in ascending order of their numbers. */
export interface Schema {
  readonly [name: string]: Field
}

type Of<K> = K extends keyof Kinds ? Kinds[K] : K extends Schema ? Values<K> : never

export type Values<S extends Schema> = {
  -readonly [N in keyof S]?: S[N] extends readonly [number, infer K, 'many'] ? Of<K>[] : Of<S[N][1]>
}

const utf8 = new TextEncoder()

function pushVarint(out: number[], value: bigint): void {
  let rest = BigInt.asUintN(64, value)
  while (rest > 127n) {
    out.push(Number(rest & 127n) | 128)
    rest >>= 7n
  }
  out.push(Number(rest))
}

function varint(value: bigint): Uint8Array {
  const out: number[] = []
  pushVarint(out, value)
  return Uint8Array.from(out)
}

function counted(field: number, bytes: Uint8Array): Uint8Array[] {
  return [varint(BigInt(field * 8 + 2)), varint(BigInt(bytes.length)), bytes]
}

function encodeField(field: number, kind: Kind, value: unknown): Uint8Array[] {
  if (typeof kind === 'object') return counted(field, encode(kind, value as Values<Schema>))
  if (kind === 'bytes') return counted(field, value as Uint8Array)
  if (kind === 'text') return counted(field, utf8.encode(value as string))
  return [varint(BigInt(field * 8)), varint(BigInt(value as number | bigint | boolean))]
}

/** Writes the fields that are there, zero and empty ones too. */
export function encode<S extends Schema>(schema: S, values: Values<S>): Uint8Array {
  const parts = Object.entries(schema).flatMap(([name, [field, kind, many]]) => {
    const value = values[name]
    if (value === undefined) return []
    return (many ? (value as unknown[]) : [value]).flatMap((one) => encodeField(field, kind, one))
  })
  return Buffer.concat(parts)
}

const decoders: {
  readonly [K in Exclude<keyof Kinds, 'bytes' | 'text'>]: (raw: bigint) => Kinds[K]
} = {
  number: Number,
  long: (raw) => BigInt.asIntN(64, raw),
  flag: (raw) => raw !== 0n,
}

/** Damaged input throws: whoever sent it shall hear of it. Unknown fields are passed over. */
export function decode<S extends Schema>(schema: S, input: Uint8Array): Values<S> {
  let at = 0

  function readVarint(): bigint {
    let value = 0n
    for (let shift = 0n; shift < 70n; shift += 7n) {
      const byte = input[at++]
      if (byte === undefined) break
      value |= BigInt(byte & 127) << shift
      if (byte < 128) return BigInt.asUintN(64, value)
    }
    throw new RangeError('a number without an end')
  }

  function take(length: number): Uint8Array {
    at += length
    if (at > input.length) throw new RangeError('a field beyond the end')
    return new Uint8Array(input.subarray(at - length, at))
  }

  function readValue(wire: number, kind: Kind | undefined): unknown {
    if (wire === 0) {
      const raw = readVarint()
      if (kind === undefined) return
      if (kind === 'number' || kind === 'long' || kind === 'flag') return decoders[kind](raw)
    } else if (wire === 2) {
      const bytes = take(Number(readVarint()))
      if (kind === undefined || kind === 'bytes') return bytes
      if (kind === 'text') return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
      if (typeof kind === 'object') return decode(kind, bytes)
    } else if (kind === undefined && (wire === 1 || wire === 5)) {
      return take(wire === 1 ? 8 : 4)
    }
    throw new RangeError(`a field of wire type ${wire}`)
  }

  const names = new Map(Object.entries(schema).map(([name, field]) => [field[0], { name, field }]))
  const values: Record<string, unknown> = {}
  while (at < input.length) {
    const tag = Number(readVarint())
    const known = names.get(Math.floor(tag / 8))
    const value = readValue(tag % 8, known?.field[1])
    if (known === undefined) continue
    const { name, field } = known
    values[name] = field[2] ? [...((values[name] as unknown[]) ?? []), value] : value
  }
  return values as Values<S>
}

/** The JSON mapping of Protocol Buffers: bytes in base64, 64-bit numbers as text, no defaults. */
export function toJson(values: unknown): unknown {
  if (typeof values === 'bigint') return String(values)
  if (values instanceof Uint8Array) return Buffer.from(values).toString('base64')
  if (Array.isArray(values)) return values.map(toJson)
  if (typeof values !== 'object' || values === null) return values
  return Object.fromEntries(
    Object.entries(values).flatMap(([name, value]) => {
      const empty =
        value === undefined || value === 0 || value === 0n || value === false || value?.length === 0
      return empty ? [] : [[name, toJson(value)]]
    }),
  )
}

import { didText, hex } from './bytes.ts'
import type { Json } from './json.ts'
import { badRequest, type Refusal } from './refusal.ts'

export const isRecord = (value: unknown): value is Json =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const malformed = (path: string): Refusal => badRequest(`${path} is missing or malformed`)

export function toBytes(value: unknown, path: string, length?: number): Uint8Array {
  if (typeof value !== 'string') throw malformed(path)
  const bytes = Buffer.from(value, 'base64')
  if (bytes.toString('base64') !== value) throw malformed(path)
  if (length !== undefined && bytes.length !== length) throw malformed(path)
  return bytes
}

/** 64-bit numbers come as decimal text, smaller ones as numbers, and zero may be left out. */
export function toNumber(value: unknown, path: string): number {
  if (value === undefined) return 0
  const number = typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : value
  if (typeof number !== 'number' || !Number.isSafeInteger(number) || number < 0) {
    throw malformed(path)
  }
  return number
}

/** An empty list may be left out. */
export function toList(value: unknown, path: string): unknown[] {
  if (value === undefined) return []
  if (!Array.isArray(value)) throw malformed(path)
  return value
}

/**
 * What stands at a path like `pref.version`: one value, which may be undefined. A name that ends in
 * `[]` is that of a list, and `oneTimePrekeys[].pub` gives a value for each of its records.
 */
export function valuesAt(body: Json, path: string): unknown[] {
  return path.split('.').reduce<unknown[]>(
    (values, step) =>
      values.flatMap((value) => {
        const name = step.replace('[]', '')
        const inner = isRecord(value) ? value[name] : undefined
        return name === step ? [inner] : toList(inner, path)
      }),
    [body],
  )
}

export const bytesAt = (body: Json, path: string, length?: number): Uint8Array =>
  toBytes(valuesAt(body, path)[0], path, length)

/** The bytes as the network's state names them. */
export const hexAt = (body: Json, path: string, length?: number): string =>
  hex(bytesAt(body, path, length))

export const numberAt = (body: Json, path: string): number =>
  toNumber(valuesAt(body, path)[0], path)

export function textAt(body: Json, path: string): string {
  const [value] = valuesAt(body, path)
  if (typeof value !== 'string') throw malformed(path)
  return value
}

export const didAt = (body: Json, path: string): string => didText(bytesAt(body, path, 16))

export const didsAt = (body: Json, path: string): string[] =>
  valuesAt(body, `${path}[]`).map((value) => didText(toBytes(value, path, 16)))

function toRecord(value: unknown, path: string): Json {
  if (!isRecord(value)) throw malformed(path)
  return value
}

export const recordAt = (body: Json, path: string): Json => toRecord(valuesAt(body, path)[0], path)

export const recordsAt = (body: Json, path: string): Json[] =>
  valuesAt(body, `${path}[]`).map((value) => toRecord(value, path))

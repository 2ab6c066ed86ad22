import type { Json } from '../state.ts'
import { didText } from './bytes.ts'
import { Refusal } from './refusal.ts'

const isRecord = (value: unknown): value is Json =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const malformed = (path: string): Refusal =>
  new Refusal(400, 'ERR_BAD_REQUEST', `${path} is missing or malformed`)

/** What stands at a path like `pref.version`; a list on the way gives a value for each record. */
export function valuesAt(body: unknown, path: string): unknown[] {
  return path.split('.').reduce<unknown[]>(
    (values, name) =>
      values.flatMap((value) => {
        const inner = isRecord(value) ? value[name] : undefined
        return Array.isArray(inner) ? inner : [inner]
      }),
    [body],
  )
}

export function toBytes(value: unknown, path: string, length?: number): Uint8Array {
  if (typeof value !== 'string') throw malformed(path)
  const bytes = Buffer.from(value, 'base64')
  if (bytes.toString('base64') !== value) throw malformed(path)
  if (length !== undefined && bytes.length !== length) throw malformed(path)
  return bytes
}

/** 64-bit numbers come as decimal text, smaller ones as numbers, and zero may be left out. */
export function toNumber(value: unknown, path: string): number {
  const number = Number(value ?? 0)
  if (!Number.isSafeInteger(number) || number < 0 || value === '') throw malformed(path)
  return number
}

export const bytesAt = (body: Json, path: string, length?: number): Uint8Array =>
  toBytes(valuesAt(body, path)[0], path, length)

export const numberAt = (body: Json, path: string): number =>
  toNumber(valuesAt(body, path)[0], path)

export const didAt = (body: Json, path: string): string => didText(bytesAt(body, path, 16))

export const didsAt = (body: Json, path: string): string[] =>
  valuesAt(body, path).map((value) => didText(toBytes(value, path, 16)))

export function recordAt(body: Json, path: string): Json {
  const [value] = valuesAt(body, path)
  if (!isRecord(value)) throw malformed(path)
  return value
}

export const recordsAt = (body: Json, path: string): Json[] => valuesAt(body, path).filter(isRecord)

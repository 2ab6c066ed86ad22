import { b64ToHex } from './bytes.ts'

/** Reading JSON that others wrote: what is missing or of another kind reads as its zero value. */

export type JsonRecord = Readonly<Record<string, unknown>>

/** Undefined where the text is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

const isRecord = (value: unknown): value is JsonRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const asRecord = (value: unknown): JsonRecord => (isRecord(value) ? value : {})

export const asList = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

export const asText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : ''

/** Bytes travel as base64. */
export const asHex = (value: unknown): string => b64ToHex(asText(value))

/** 64-bit numbers travel as decimal texts. */
export function asNumber(value: unknown): number {
  const number = Number(asText(value))
  return Number.isFinite(number) ? number : 0
}

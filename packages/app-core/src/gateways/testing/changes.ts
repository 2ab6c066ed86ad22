/*
 * Derives from one request body a set of variants that each differ from it in a single leaf value,
 * keyed by the dotted path of that leaf.
 */
import { asRecord, b64ToBytes, bytesToB64, type JsonRecord } from '../../lib/index.ts'

function changed(value: unknown): unknown {
  if (typeof value === 'number') return value + 1
  if (typeof value === 'boolean') return !value
  const text = String(value)
  if (/^\d+$/.test(text)) return String(BigInt(text) + 1n)
  const [first = 0, ...rest] = b64ToBytes(text)
  return bytesToB64(new Uint8Array([first ^ 1, ...rest]))
}

/** The body with each of its values changed in turn, by the path of that value. */
export function changesOf(body: JsonRecord): Record<string, JsonRecord> {
  const changes = Object.entries(body).flatMap(([name, value]): [string, JsonRecord][] => {
    if (typeof value !== 'object' || value === null) {
      return [[name, { ...body, [name]: changed(value) }]]
    }
    // An array is spread into a record keyed by place, giving paths such as `items.0`;
    // Object.values then restores the array in order.
    return Object.entries(changesOf(asRecord(Array.isArray(value) ? { ...value } : value))).map(
      ([path, inner]) => [
        `${name}.${path}`,
        { ...body, [name]: Array.isArray(value) ? Object.values(inner) : inner },
      ],
    )
  })
  return Object.fromEntries(changes)
}

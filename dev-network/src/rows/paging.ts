import { numberAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'

interface Page<T> {
  readonly items: T[]
  /** Absent on the last page. */
  readonly nextCursor?: string
}

/** Goes by keys, not places: what changes between two pages moves nothing else out of sight. */
export function pageOf<T>(
  entries: Iterable<readonly [key: string, item: T]>,
  body: Json,
  most = 100,
): Page<T> {
  const after = typeof body.cursor === 'string' ? body.cursor : ''
  const limit = Math.min(numberAt(body, 'limit') || most, most)
  const rest = [...entries].filter(([key]) => key > after).sort(([a], [b]) => (a < b ? -1 : 1))
  const page = rest.slice(0, limit)
  return {
    items: page.map(([, item]) => item),
    nextCursor: rest.length > limit ? page.at(-1)?.[0] : undefined,
  }
}

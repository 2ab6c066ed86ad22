import { numberAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { Refusal } from '../lib/refusal.ts'

/** Versions only rise. Where another device wrote first, the client reads, merges and writes again. */
export function checkNewer(next: Json, stored: Json | undefined): void {
  if (stored === undefined || numberAt(next, 'version') > numberAt(stored, 'version')) return
  throw new Refusal(412, 'ERR_STALE_VERSION', `version ${next.version} after ${stored.version}`)
}

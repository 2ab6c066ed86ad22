import { isDeepStrictEqual } from 'node:util'
import { numberAt } from '../lib/fields.ts'
import { Refusal } from '../lib/refusal.ts'
import type { Json } from '../state.ts'

/**
 * A newer record passes, and so does the stored one when it comes again. Otherwise another device
 * wrote first: the client reads, merges and writes once more.
 */
export function checkNewer(next: Json, stored: Json | undefined): void {
  if (stored === undefined || numberAt(next, 'version') > numberAt(stored, 'version')) return
  if (isDeepStrictEqual(next, stored)) return
  throw new Refusal(412, 'ERR_STALE_VERSION', `version ${next.version} after ${stored.version}`)
}

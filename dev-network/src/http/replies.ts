import { sha256 } from '../lib/bytes.ts'
import type { Json } from '../lib/json.ts'
import { REPLAY_WINDOW_MS } from './proofs.ts'

/**
 * Clients send the same bytes again when a connection breaks, perhaps after the work was done.
 * For as long as a signature can be valid, they get the same reply, and nothing happens twice.
 */
export function createReplyMemory(now: () => number) {
  const replies = new Map<string, { readonly reply: Json; readonly until: number }>()

  return (path: string, body: Uint8Array, answer: () => Json): Json => {
    for (const [key, { until }] of replies) {
      if (until > now()) break
      replies.delete(key)
    }
    const key = sha256(Buffer.from(path), body).toString('hex')
    const known = replies.get(key)
    if (known) return known.reply
    const reply = answer()
    replies.set(key, { reply, until: now() + 2 * REPLAY_WINDOW_MS })
    return reply
  }
}

/*
 * Plays a chosen fault around the work of one request. Some faults answer or break off before the
 * work, one breaks off after it, and the rest let it run, perhaps later or with a changed reply.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { RequestAction } from '../faults.ts'
import type { Json } from '../lib/json.ts'
import { type Answer, failure } from './answers.ts'

interface Request {
  readonly body: Json
  /** Whether a failure stands one level deeper. */
  readonly deep?: boolean
}

type Work = (change?: (reply: Json) => Json) => Answer | Promise<Answer>

/** Nothing stands for a connection that breaks. */
export async function underFault(
  action: RequestAction | undefined,
  { body, deep }: Request,
  work: Work,
): Promise<Answer | undefined> {
  if (action === 'cut') return undefined
  // This promise does not settle, so whoever awaits it gets no answer.
  if (action === 'silent') return new Promise(() => {})
  if (action === 'stall') return { status: 200, stalled: true }
  if (action === 'cut-after-applying') {
    await work()
    return undefined
  }
  // No fault at all ends here too. The checks below need an object, since `in` throws on undefined
  // and on strings.
  if (typeof action !== 'object') return work()
  if ('code' in action) return failure(action.status ?? 400, action.code, 'a fault', deep)
  if ('body' in action) return { status: action.status ?? 200, body: action.body }
  if ('bytes' in action) return work()
  if ('reply' in action) return work(action.reply)
  if ('delay' in action) await wait(action.delay)
  else action.before(body)
  return work()
}

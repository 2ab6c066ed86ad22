import { createHash } from 'node:crypto'
import { DesktopSessionError } from '../../desktop/session-error.ts'

const MOST_REQUESTS = 1000

/** By account core, for all windows: what was asked for once is not done again. */
const requests = new WeakMap<object, Map<string, string>>()

/** Does nothing for a request that was carried out before. One that fails may come again. */
export function runOnce(
  core: object,
  requestId: string,
  fields: readonly string[],
  run: () => void,
): void {
  const known = requests.get(core) ?? new Map<string, string>()
  requests.set(core, known)
  const hash = createHash('sha256').update(JSON.stringify(fields)).digest('hex')
  const earlier = known.get(requestId)
  if (earlier === hash) return
  if (earlier) throw new DesktopSessionError('ERR_MESSAGE_REQUEST_REUSED')
  run()
  known.set(requestId, hash)
  const [oldest] = known.keys()
  if (known.size > MOST_REQUESTS && oldest) known.delete(oldest)
}

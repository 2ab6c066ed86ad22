import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import type { Faults, RequestAction } from '../faults.ts'
import { didText } from '../lib/bytes.ts'
import { toBytes, valuesAt } from '../lib/fields.ts'
import { Refusal } from '../lib/refusal.ts'
import type { Json, State } from '../state.ts'
import { checkShard, type Role, type Topology } from '../topology.ts'
import { createReplyMemory } from './replies.ts'
import type { Row } from './rows.ts'

interface ServicesOptions {
  readonly rows: readonly Row[]
  readonly state: State
  readonly faults: Faults
  readonly now: () => number
  readonly topology: Topology
  onFulfilled(path: string, body: Json): void
}

interface Answer {
  readonly status: number
  readonly body: string
}

const json = (status: number, value: Json): Answer => ({ status, body: JSON.stringify(value) })

function asRefusal(error: unknown): Answer {
  if (!(error instanceof Refusal)) {
    console.error('[network] request_failed', error)
    return json(500, { code: 'ERR_SERVER', message: String(error) })
  }
  return json(error.status, { code: error.code, message: error.message })
}

function refusing(work: () => Answer): Answer {
  try {
    return work()
  } catch (error) {
    return asRefusal(error)
  }
}

function parse(bytes: Uint8Array): Json {
  try {
    const body: unknown = bytes.length > 0 ? JSON.parse(Buffer.from(bytes).toString()) : {}
    if (typeof body === 'object' && body !== null && !Array.isArray(body)) return body as Json
  } catch {
    // Told below, as for every other body that is no record.
  }
  throw new Refusal(400, 'ERR_BAD_REQUEST', 'the body is no JSON record')
}

/** Whom a request speaks for: the account that signs, or else the one that it asks about. */
function accountOf(body: Json): string | undefined {
  const [did] = ['grant.did', 'did', 'ownerDid']
    .flatMap((path) => valuesAt(body, path))
    .filter(Boolean)
  return did === undefined ? undefined : didText(toBytes(did, 'did'))
}

/** Answers every request of every listener: no two services share a path. */
export function createServices(options: ServicesOptions) {
  const { rows, state, faults, now, topology, onFulfilled } = options
  const table = new Map(rows.map((row) => [`${row.method ?? 'POST'} ${row.path}`, row]))
  const remembered = createReplyMemory(now)

  /** Nothing stands for a connection that breaks. */
  async function underFault(
    action: RequestAction | undefined,
    work: (change?: (reply: Json) => Json) => Answer,
  ): Promise<Answer | undefined> {
    if (action === 'cut') return undefined
    if (action === 'silent') return new Promise(() => {})
    if (action === 'cut-after-applying') {
      work()
      return undefined
    }
    if (typeof action !== 'object') return work()
    if ('code' in action) return json(action.status ?? 400, { code: action.code })
    if ('body' in action) return { status: action.status ?? 200, body: action.body }
    if ('reply' in action) return work(action.reply)
    if ('delay' in action) await new Promise((done) => setTimeout(done, action.delay))
    else action.before()
    return work()
  }

  async function answer(role: Role, method: string, path: string, bytes: Uint8Array) {
    const row = table.get(`${method} ${path}`)
    if (!row) throw new Refusal(404, 'ERR_NOT_FOUND', `nothing at ${method} ${path}`)
    const body = parse(bytes)

    return underFault(faults.onRequest(path, accountOf(body)), (change = (same) => same) =>
      refusing(() => {
        if (row.home) checkShard(body, row.home, role, topology)
        const apply = () => row.answer({ body, state, now: now(), role })
        const reply = row.once ? remembered(path, bytes, apply) : apply()
        onFulfilled(path, body)
        return json(200, change(reply))
      }),
    )
  }

  async function respond(role: Role, request: IncomingMessage, response: ServerResponse) {
    const { method = '', url = '/', socket } = request
    const { pathname } = new URL(url, 'http://localhost')
    const reply = await answer(role, method, pathname, await buffer(request)).catch(asRefusal)
    if (reply === undefined) {
      socket.resetAndDestroy()
      return
    }
    const headers = { 'content-type': 'application/json', date: new Date(now()).toUTCString() }
    response.writeHead(reply.status, headers).end(reply.body)
  }

  return (role: Role): RequestListener =>
    (request, response) => {
      // What fails here is a client that left in the middle of its request.
      respond(role, request, response).catch(() => response.destroy())
    }
}

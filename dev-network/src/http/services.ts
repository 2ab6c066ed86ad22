/*
 * Routes requests to table rows or to the object store and sends back what they answer. A row's
 * request is parsed, matched against the injected faults, checked if it belongs to a store, and
 * then applied or answered from the reply memory. Errors become failure answers in the form of the
 * service, and `send` writes the outcome. The listeners share one table, state and reply memory,
 * and differ in the role they pass on.
 */
import type { IncomingMessage, RequestListener } from 'node:http'
import { buffer } from 'node:stream/consumers'
import type { Faults, RequestAction } from '../faults.ts'
import { didText } from '../lib/bytes.ts'
import { isRecord, valuesAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { badRequest, Refusal } from '../lib/refusal.ts'
import type { State } from '../state.ts'
import { checkShard, type Role, type Topology } from '../topology.ts'
import { type Answer, failureOf, json, send } from './answers.ts'
import type { BodyChange } from './bodies.ts'
import { checkForms } from './forms.ts'
import { OBJECTS_PATH, type ObjectStore } from './objects.ts'
import { createReplyMemory } from './replies.ts'
import type { Row } from './rows.ts'
import { underFault } from './under-fault.ts'

interface ServicesOptions {
  readonly rows: readonly Row[]
  readonly objects: ObjectStore
  readonly state: State
  readonly faults: Faults
  readonly now: () => number
  readonly topology: Topology
  onFulfilled(path: string, body: Json): void
}

function parse(bytes: Buffer): unknown {
  try {
    return JSON.parse(bytes.toString())
  } catch {
    // Undefined is no record, so broken JSON ends in the same 400 as a list or a bare number.
    return undefined
  }
}

const bytesOf = (action: RequestAction | undefined): BodyChange | undefined =>
  typeof action === 'object' && 'bytes' in action ? action.bytes : undefined

/** Whom a request speaks for: the account that signs, or else the one that it asks about. */
function accountOf(body: Json): string | undefined {
  // The signer comes first: when Alice signs a request that names Bob as owner, a fault set for
  // Alice strikes. Raw bytes in base64 are brought to the text form that faults compare.
  const named = ['grant.did', 'did', 'ownerDid'].flatMap((path) => valuesAt(body, path))
  const did = named.find((value) => typeof value === 'string')
  if (did === undefined || did.startsWith('did:')) return did
  return didText(Buffer.from(did, 'base64'))
}

/** Answers every request of every listener: no two services share a path. */
export function createServices(options: ServicesOptions) {
  const { rows, objects, state, faults, now, topology, onFulfilled } = options
  const table = new Map(rows.map((row) => [`${row.method ?? 'POST'} ${row.path}`, row]))
  const remembered = createReplyMemory(now)

  async function answerRow(role: Role, row: Row, bytes: Buffer, query: URLSearchParams) {
    const { path, home, once, errorRecord } = row
    const body = row.method === 'GET' ? Object.fromEntries(query) : parse(bytes)
    if (!isRecord(body)) return failureOf(badRequest('the body is no JSON record'), errorRecord)
    const action = faults.onRequest(path, () => accountOf(body))

    return underFault(action, { body, deep: errorRecord }, (change) => {
      try {
        if (home) {
          checkForms(body)
          checkShard(body, home, role, topology)
        }
        const apply = () => row.answer({ body, state, now: now(), role })
        // A refusal throws before it can be remembered, so the same bytes are judged anew next
        // time.
        const reply = once ? remembered(path, bytes, apply) : apply()
        // Runs for remembered replies as well, so a repeated request is reported again.
        onFulfilled(path, body)
        // A reply holds records of the state, which a test that changes it must not reach.
        const answer = json(200, change ? change(structuredClone(reply)) : reply)
        // The byte change goes with a fulfilled reply; a failure caught below is returned without
        // it.
        return { ...answer, change: bytesOf(action) }
      } catch (error) {
        return failureOf(error, errorRecord)
      }
    })
  }

  async function answer(role: Role, request: IncomingMessage): Promise<Answer | undefined> {
    const { method, url = '/' } = request
    const { pathname, searchParams } = new URL(url, 'http://localhost')
    if (pathname.startsWith(OBJECTS_PATH)) {
      // A fault for either method is asked for first, then one for a single method, such as `PUT
      // /objects/`. Its byte change acts on the upload for PUT and on the file sent for GET.
      const action = faults.onRequest(OBJECTS_PATH) ?? faults.onRequest(`${method} ${OBJECTS_PATH}`)
      return underFault(action, { body: {} }, () =>
        objects.answer(pathname, request, bytesOf(action)),
      )
    }
    const row = table.get(`${method} ${pathname}`)
    if (!row) throw new Refusal(404, 'ERR_NOT_FOUND', `nothing at ${method} ${pathname}`)
    return answerRow(role, row, await buffer(request), searchParams)
  }

  return (role: Role): RequestListener =>
    async (request, response) => {
      // A byte change that throws while sending, as `cutAfter` does, also ends in the outer catch,
      // which destroys the response.
      try {
        const reply = await answer(role, request).catch((error: unknown) => {
          // With the client gone there is nobody to answer; other errors, such as an unknown path,
          // become a normal reply.
          if (request.errored || request.socket.destroyed) throw error
          return failureOf(error)
        })
        // No answer means that the connection is to break, so the client sees a reset and no
        // status.
        if (reply) await send(response, reply, now())
        else request.socket.resetAndDestroy()
      } catch {
        // The client has left in the middle.
        response.destroy()
      }
    }
}

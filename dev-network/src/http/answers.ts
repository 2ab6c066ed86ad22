/*
 * Turns the outcome of a request into an `Answer` and writes it to the HTTP response. Results go
 * through `json`, thrown errors through `failureOf`, and `send` chooses how to write from whether
 * `stalled`, `body` or `file` is present. A `change` rewrites the bytes while they stream out.
 */
import { randomUUID } from 'node:crypto'
import { createReadStream, statSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { Json } from '../lib/json.ts'
import { Refusal } from '../lib/refusal.ts'
import type { BodyChange } from './bodies.ts'

export type Answer =
  | { readonly status: number; readonly body: string; readonly change?: BodyChange }
  | { readonly status: number; readonly file: string; readonly change?: BodyChange }
  | { readonly status: number; readonly stalled: true }

export const json = (status: number, value: Json): Answer => ({
  status,
  body: JSON.stringify(value),
})

/** The services beside the store put their failures one level deeper. */
export const failure = (status: number, code: string, message: string, deep = false): Answer =>
  json(status, deep ? { error: { code, message, trace_id: randomUUID() } } : { code, message })

/** What is no refusal is a fault of the network itself, and has to be seen. */
export function failureOf(error: unknown, deep?: boolean): Answer {
  if (error instanceof Refusal) return failure(error.status, error.code, error.message, deep)
  console.error('[network] request_failed', error)
  return failure(500, 'ERR_SERVER', String(error), deep)
}

export async function send(response: ServerResponse, answer: Answer, date: number): Promise<void> {
  response.setHeader('date', new Date(date).toUTCString())
  // The reply is begun and left open, so the client waits for the rest until one side closes the
  // connection.
  if ('stalled' in answer) {
    response.writeHead(answer.status).write('{')
    return
  }
  if ('body' in answer) {
    const { status, body, change } = answer
    response.writeHead(status, { 'content-type': 'application/json' })
    // If `change` throws midway, the pipeline destroys the response and rejects, so the client
    // sees a broken connection instead of a finished body.
    if (change) await pipeline(Readable.from([Buffer.from(body)]), change, response)
    else response.end(body)
    return
  }
  const { status, file, change } = answer
  response.setHeader('content-type', 'application/octet-stream')
  // No content length is given here, since a change may alter the count: `lengthen(5)` makes 15
  // bytes out of 10.
  if (change) {
    response.writeHead(status)
    await pipeline(createReadStream(file), change, response)
    return
  }
  response.writeHead(status, { 'content-length': statSync(file).size })
  await pipeline(createReadStream(file), response)
}

/*
 * Replays a tour of requests against a running network, first as they are and then with damage.
 * The first test holds each answer to the expected one and checks that the tour covers the rows.
 * The second sends damaged copies of each body, puts the state back after a change, and then sends
 * the sound body so that the tour can go on.
 */
import { isDeepStrictEqual } from 'node:util'
import { expect, it } from 'vitest'
import { createObjectStore } from '../http/objects.ts'
import { isRecord } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { DEED_PATH, PHONE_PATH } from '../phone/row.ts'
import { serializeState } from '../snapshot.ts'
import { startTour } from '../testing/tour/index.ts'
import { allRows } from './index.ts'

it('answers a sound request to each operation, at the store that is due', {
  timeout: 30_000,
}, async () => {
  const { net, steps, senderFor } = await startTour()

  for (const step of steps) {
    const send = await senderFor(step)
    const { path, body, answer } = step
    expect({ path, ...(await send(body)) }).toEqual({ path, status: 200, body: answer })
  }

  const objects = createObjectStore('', Date.now)
  const rows = allRows({ relays: [], stores: [] }, objects, net.phone, net.wallet)
  const asked = new Set(steps.map(({ path }) => path))
  // A new row without a step in the tour fails here; the phone and deed paths are the two
  // exceptions.
  expect(rows.map(({ path }) => path).filter((path) => !asked.has(path))).toEqual([
    PHONE_PATH,
    DEED_PATH,
  ])
})

const WRONG = [undefined, null, -1, '!', 'AAAA', '9'.repeat(23), [{}]]

/** The value with one thing in it wrong, in every way, each beside the words for it. */
function* damaged(value: unknown, path = ''): Generator<[how: string, value: unknown]> {
  // The root itself is not replaced, only what is inside it.
  if (path !== '') for (const wrong of WRONG) yield [`${path} = ${JSON.stringify(wrong)}`, wrong]
  if (Array.isArray(value) && value.length > 0) {
    // Only the first item is damaged, so { a: ['x', 'y'] } yields damage to .a and .a[0] but not
    // to .a[1].
    for (const [how, item] of damaged(value[0], `${path}[0]`)) yield [how, value.with(0, item)]
  } else if (isRecord(value)) {
    for (const [name, field] of Object.entries(value)) {
      for (const [how, to] of damaged(field, `${path}.${name}`))
        yield [how, { ...value, [name]: to }]
    }
  }
}

it('refuses a damaged request with a code and changes nothing, or takes it', {
  timeout: 120_000,
}, async () => {
  const { net, steps, senderFor } = await startTour()
  const tried = new Set<string>()
  const mishandled: string[] = []

  for (const step of steps) {
    const send = await senderFor(step)
    const [before, untouched] = [structuredClone(net.state), serializeState(net.state)]
    for (const [how, body] of damaged(step.body)) {
      // One function reads the grant for all operations.
      const attempt = how.startsWith('.grant') ? how : `${step.path} ${how}`
      if (tried.has(attempt) || isDeepStrictEqual(body, step.body)) continue
      tried.add(attempt)

      const reply = await send(body as Json)
      const { code } = isRecord(reply.body.error) ? reply.body.error : reply.body
      const changed = serializeState(net.state) !== untouched
      // A 200 is accepted even if it changed something; any other reply needs a code, a status
      // under 500 and an untouched state.
      const refused = reply.status < 500 && typeof code === 'string' && !changed
      if (reply.status !== 200 && !refused) mishandled.push(`${attempt}: ${reply.status} ${code}`)
      // Assigning keeps the state object that the network holds, and the fresh clone keeps before
      // unspoilt for the next attempt.
      if (changed) Object.assign(net.state, structuredClone(before))
    }
    expect([step.path, (await send(step.body)).status]).toEqual([step.path, 200])
  }

  expect(mishandled).toEqual([])
})

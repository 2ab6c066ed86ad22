/*
 * Runs the JSON client through the real exchange against a scripted server. It checks how
 * addresses are joined, how answers become values or errors with a code, how a request without a
 * full answer ends, and that the clock sees each answer's date.
 */
import { expect, it, vi } from 'vitest'
import {
  answer,
  cutConnection,
  scriptedServer,
  silence,
  stallInBody,
} from '../testing/scripted-server.ts'
import { createExchange } from './exchange.ts'
import { buildUrl, createJsonClient } from './json-client.ts'

const clientWith = (observeServerDate = vi.fn()) =>
  createJsonClient(createExchange({ observeServerDate }))

// Undefined query values are left out, while 0 and false are kept. A path that starts at the root
// is still appended to the base's own path.
it.each([
  ['http://a/', 'v1/x', undefined, 'http://a/v1/x'],
  ['http://a/t/1', '/v1/x', { q: '', n: undefined }, 'http://a/t/1/v1/x'],
  ['http://a', '/x', { q: 'a b&ü', n: 0, f: false }, 'http://a/x?q=a%20b%26%C3%BC&n=0&f=false'],
])('joins %s and %s', (base, path, query, url) => expect(buildUrl(base, path, query)).toBe(url))

/**
 * Used both inside an `error` field and as the whole body; either way `trace_id` has to arrive as
 * `traceId`.
 */
const described = { code: 'ERR_TAKEN', message: 'taken', trace_id: 't1' }

// Without a described error the code follows from the status, and the message is just "HTTP" with
// its number.
it.each([
  [429, '', { code: 'ERR_RATE_LIMITED', message: 'HTTP 429' }],
  [503, '<html>', { code: 'ERR_SERVER', message: 'HTTP 503' }],
  [404, {}, { code: 'ERR_BAD_REQUEST', message: 'HTTP 404' }],
  [409, { error: described }, { code: 'ERR_TAKEN', message: 'taken', traceId: 't1' }],
  [409, described, { code: 'ERR_TAKEN', message: 'taken', traceId: 't1' }],
])('turns status %d with %j into an error', async (status, body, error) => {
  const { base } = await scriptedServer(answer(status, body))
  const { httpGetJson, httpPostJson } = clientWith()
  await expect(httpGetJson(base, '/x')).rejects.toMatchObject({ ...error, status })
  await expect(httpPostJson(base, '/x', {})).rejects.toMatchObject({ ...error, status })
})

it('takes a text in place of an error record as the message of a POST alone', async () => {
  const { base } = await scriptedServer(answer(400, { error: 'no such name' }))
  const { httpGetJson, httpPostJson } = clientWith()
  await expect(httpPostJson(base, '/x', {})).rejects.toThrow('no such name')
  await expect(httpGetJson(base, '/x')).rejects.toThrow('HTTP 400')
})

it('tells no answer from one that the service did not write', async () => {
  // The answers are used in order: the empty one gives undefined, and the HTML one meets both
  // requests after it.
  const { base } = await scriptedServer(answer(200), answer(200, '<html>'))
  const { httpGetJson, httpPostJson } = clientWith()
  expect(await httpGetJson(base, '')).toBe(undefined)
  const strange = { name: 'ServiceError', code: 'ERR_SERVER' }
  await expect(httpGetJson(base, '')).rejects.toMatchObject(strange)
  await expect(httpPostJson(base, '', {})).rejects.toMatchObject(strange)
})

it.each([
  ['silence', silence, 'ERR_TIMEOUT'],
  ['a body that stalls', stallInBody, 'ERR_TIMEOUT'],
  ['a cut connection', cutConnection, 'ERR_NETWORK'],
])('ends %s with a code', async (_, step, code) => {
  const { base } = await scriptedServer(step)
  // Only the cases that wait need a short limit. Even a body that stalls after its headers ends
  // without a status, because the exchange turns its own abort into a timeout error first.
  const timing = code === 'ERR_TIMEOUT' ? { timeoutMs: 50 } : {}
  await expect(clientWith().httpGetJson(base, '/', timing)).rejects.toMatchObject({
    name: 'ServiceError',
    code,
    status: undefined,
  })
})

it('sends nothing without an address', async () => {
  // No server is started here: the refusal comes from the client itself.
  await expect(clientWith().httpPostJson('', '/v1/x', {})).rejects.toMatchObject({
    code: 'ERR_NETWORK',
    message: '服务地址未配置（检查 config 中的 *_BASE_URL）',
  })
})

it('shows every answer to the clock, refusals too', async () => {
  const date = 'Sun, 01 Mar 2026 12:00:00 GMT'
  const { base } = await scriptedServer(answer(500, '', { date }))
  const observeServerDate = vi.fn()
  // The 500 rejects, which is beside the point here, so it is swallowed; the clock was told before
  // the body was read.
  await clientWith(observeServerDate)
    .httpGetJson(base, '/x')
    .catch(() => {})
  const [url, shown, sentAt, receivedAt] = observeServerDate.mock.lastCall ?? []
  // The two times may be equal, since a local answer can come within the same millisecond.
  expect([url, shown, receivedAt >= sentAt]).toEqual([`${base}/x`, date, true])
})

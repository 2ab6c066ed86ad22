/*
 * Drives the transport against a scripted server and checks what goes out, how often, and which
 * error the caller gets. The later tests look at the side channels: the observer, the log and the
 * payment trace. Each test makes its own transport, so an observer set in one is unknown to the
 * others.
 */
import { expect, it, vi } from 'vitest'
import { fetchText } from '../http/index.ts'
import { activateCore } from '../testing/core.ts'
import {
  answer,
  cutConnection,
  type Step,
  scriptedServer,
  silence,
  stallInBody,
} from '../testing/scripted-server.ts'
import { watchRequests, watchWarnings } from '../testing/spies.ts'
import { until } from '../testing/time.ts'
import { createStoreTransport } from './transport.ts'

const transport = () => createStoreTransport(fetchText)

it('sends a record once more when the connection breaks, the same bytes', async () => {
  const { base, requests } = await scriptedServer(cutConnection, answer(200, { opkTotal: 4 }))
  // The slash at the end of the base must not double, and JSON leaves out the undefined member.
  const reply = await transport().postProto(`${base}/`, '/v1/x', { did: 'AA==', none: undefined })
  expect(reply).toEqual({ opkTotal: 4 })
  expect(requests.map(({ url, body }) => [url, body])).toEqual([
    ['/v1/x', '{"did":"AA=="}'],
    ['/v1/x', '{"did":"AA=="}'],
  ])
})

// Each row gives the server's step, the options, the expected code and the number of requests.
// Only a connection that breaks before an answer is tried again, hence the single 2. The page with
// status 200 must fail, because it would otherwise pass for an empty record.
it.each<[string, Step, object, string, number]>([
  ['a connection that keeps breaking', cutConnection, {}, 'ERR_NETWORK', 2],
  [
    'a break of what must not arrive twice',
    cutConnection,
    { retryNetwork: false },
    'ERR_NETWORK',
    1,
  ],
  ['silence', silence, { timeoutMs: 50 }, 'ERR_TIMEOUT', 1],
  ['a body that stalls', stallInBody, { timeoutMs: 50 }, 'ERR_TIMEOUT', 1],
  ['a refusal', answer(500, '<html>'), {}, 'ERR_SERVER', 1],
  ["the page of a hotel's network", answer(200, '<html>'), {}, 'ERR_SERVER', 1],
])('gives up on %s', async (_, step, options, code, times) => {
  const { base } = await scriptedServer(step)
  const { basesAskedFor } = watchRequests([base])
  await expect(transport().postProto(base, '/v1/x', {}, options)).rejects.toMatchObject({ code })
  expect(basesAskedFor('/v1/x')).toHaveLength(times)
})

it('stops when the caller does, before the answer and inside it', async () => {
  const { base } = await scriptedServer(stallInBody)
  const { postProto } = transport()
  const { allBegun } = watchRequests([base])
  const caller = new AbortController()
  const call = postProto(base, '/v1/x', {}, { signal: caller.signal })
  // The abort has to hit a request that is under way; the second call below covers a signal that
  // was aborted beforehand.
  await until(allBegun)
  caller.abort()
  await expect(call).rejects.toMatchObject({ code: 'ERR_TIMEOUT', message: '请求超时' })
  await expect(postProto(base, '/v1/x', {}, { signal: caller.signal })).rejects.toThrow('请求超时')
})

it('reads an answer without a body as an empty record', async () => {
  const { base } = await scriptedServer(answer(200))
  expect(await transport().postProto(base, '/v1/x', {})).toEqual({})
})

it('tells the observer each code, and logs nothing else of a refusal', async () => {
  const warn = watchWarnings()
  // The second refusal has a number as its code and no message: the code must reach caller and
  // observer as the text 7.
  const refusals = [{ code: 'ERR_REPLAY_SUSPECTED', message: 'secret' }, { code: 7 }]
  const { base } = await scriptedServer(...refusals.map((body) => answer(401, body)))
  const { postProto, setServiceErrorObserver } = transport()
  // An observer that throws must not replace the refusal, so the errors below still carry the
  // server's codes.
  const seen = vi.fn().mockThrow(new Error('ERR_OBSERVER'))
  setServiceErrorObserver(seen)

  const refused = { code: 'ERR_REPLAY_SUSPECTED', message: 'secret', status: 401 }
  await expect(postProto(base, '/v1/x', {})).rejects.toMatchObject(refused)
  await expect(postProto(base, '/v1/x', {})).rejects.toMatchObject({ code: '7' })
  expect(seen.mock.calls).toEqual([['ERR_REPLAY_SUSPECTED'], ['7']])
  expect(JSON.stringify(warn.mock.calls)).toContain('[http] POST /v1/x → 401 ERR_REPLAY_SUSPECTED')
  // The server's message reaches the caller inside the error, but the log gets the code alone.
  expect(JSON.stringify(warn.mock.calls)).not.toContain('secret')
})

it('traces a payment through its attempts, without a word of what was sent', async () => {
  const traces = activateCore()
  // The cut connection forces a second attempt, and the DID of 200 characters shows the limit of
  // 160 in the trace.
  const { base } = await scriptedServer(cutConnection, answer(200, { did: 'd'.repeat(200) }))
  const diagnostic = { flowId: 'f1', chain: 'main' }
  await transport().postProto(base, '/v1/x', { secret: 1 }, { diagnostic })

  const common = { flowId: 'f1', chain: 'main', baseUrl: base, path: '/v1/x', diagnosticVersion: 1 }
  // The match also fixes the number and order of entries: two requests with one error between
  // them, then one response.
  expect(traces).toMatchObject([
    ['wallet.payment', { ...common, stage: 'store.request', attempt: 1, timeoutMs: 20_000 }],
    [
      'wallet.payment',
      { stage: 'store.error', phase: 'fetch', code: 'ERR_NETWORK', willRetry: true },
    ],
    ['wallet.payment', { stage: 'store.request', attempt: 2 }],
    ['wallet.payment', { stage: 'store.response', ok: true, returnedDid: 'd'.repeat(160) }],
  ])
  expect(JSON.stringify(traces)).not.toContain('secret')
})

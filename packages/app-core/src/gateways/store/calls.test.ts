/*
 * Pins down when a signed read goes out a second time, using a server that answers from a script.
 * `signedRead` joins clock, exchange, transport and calls as one chain, and its builder numbers
 * each body, so the recorded bodies tell a newly signed request from a repeated one.
 */
import { expect, it } from 'vitest'
import { createServerClock } from '../clock.ts'
import { createExchange } from '../http/index.ts'
import { answer, scriptedServer } from '../testing/scripted-server.ts'
import { createStoreCalls } from './calls.ts'
import { createStoreTransport } from './transport.ts'

const replay = answer(401, { code: 'ERR_REPLAY_SUSPECTED' })

async function signedRead(...steps: Parameters<typeof scriptedServer>) {
  const { base, requests } = await scriptedServer(...steps)
  // The exchange and the calls must share this clock: `postSignedRead` asks it whether another try
  // can help.
  const clock = createServerClock()
  const { postProto } = createStoreTransport(createExchange(clock))
  const calls = createStoreCalls({ ...clock, postProto, loadDeviceSession: async () => null })
  let built = 0
  const read = () => calls.postSignedRead('settings.get', base, '/v1/x', () => ({ built: ++built }))
  return { ...calls, clock, read, bodies: () => requests.map(({ body }) => body) }
}

it('signs a read anew when the store refuses its time', async () => {
  const { read, bodies } = await signedRead(replay, answer(200, { found: true }))
  expect(await read()).toEqual({ found: true })
  expect(bodies()).toEqual(['{"built":1}', '{"built":2}'])
})

it('does so once, and not at all when that is known to be no help', async () => {
  const { clock, read, bodies } = await signedRead(replay)
  await expect(read()).rejects.toMatchObject({ code: 'ERR_REPLAY_SUSPECTED', status: 401 })
  // The first read made two requests. After the clock is told of a rejection, the next read makes
  // only one, hence three in all.
  expect(bodies()).toHaveLength(2)
  clock.noteClockRejection()
  await expect(read()).rejects.toMatchObject({ code: 'ERR_REPLAY_SUSPECTED' })
  expect(bodies()).toHaveLength(3)
})

it('signs nothing while nobody is signed in', async () => {
  const { requireSession } = await signedRead(answer(200))
  await expect(requireSession()).rejects.toThrow('store:未登录(无设备会话),无法签名请求')
})

it('passes other refusals on', async () => {
  const { read, bodies } = await signedRead(answer(403, { code: 'ERR_FORBIDDEN' }))
  await expect(read()).rejects.toMatchObject({ code: 'ERR_FORBIDDEN' })
  // A 403 says nothing about the time, so no second body is built.
  expect(bodies()).toHaveLength(1)
})

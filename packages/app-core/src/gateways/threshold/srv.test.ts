/*
 * Checks how SRV records are read, ranked and cached, with two scripted resolvers and a clock that
 * moves only on request. Each case looks at the node list as text and at the queries that reached
 * the servers.
 */
import { expect, it } from 'vitest'
import { answer, type Step, scriptedServer } from '../testing/scripted-server.ts'
import { createThresholdDiscovery, parseSrvData } from './srv.ts'

// Ports 0 and 65536 lie just outside the range, a lone dot leaves an empty host, and 'ten' is not
// a number.
it.each([
  [' 10  5 8443 node.example. ', { priority: 10, weight: 5, port: 8443, host: 'node.example' }],
  ['10 5 0 node', null],
  ['10 5 65536 node', null],
  ['10 5 443', null],
  ['10 5 443 .', null],
  ['ten 5 443 node', null],
])('reads the record %j', (data, target) => expect(parseSrvData(data)).toEqual(target))

const records = (...data: unknown[]) =>
  answer(200, { Status: 0, Answer: data.map((text) => ({ type: 33, data: text })) })

const FALLBACK = [{ baseUrl: 'https://configured', shareIndex: 1 }]

async function discoveryOver(first: Step, second: Step = answer(500)) {
  const servers = [await scriptedServer(first), await scriptedServer(second)]
  let now = 0
  const discovery = createThresholdDiscovery({
    resolvers: servers.map(({ base }) => `${base}/dns`),
    serverTimeNow: () => now,
  })
  const find = async () =>
    (await discovery.resolveThresholdNodes(FALLBACK, '_t._tcp.x'))
      .map(({ baseUrl, shareIndex }) => `${shareIndex} ${baseUrl}`)
      .join(', ')
  return {
    find,
    // Lists the first server's requests before the second's, whatever their order in time.
    queries: () => servers.flatMap(({ requests }) => requests.map(({ url }) => url)),
    later(ms: number) {
      now += ms
    },
  }
}

it('numbers the nodes by preference, and asks again after five minutes', async () => {
  // c leads by its lower priority despite weight 0. Among the rest weight 50 beats 5, and aa
  // precedes b by name. The number 7 and the unreadable text are dropped without using up an
  // index.
  const { find, queries, later } = await discoveryOver(
    records('10 5 443 a.', '10 50 8443 b.', '5 0 443 c.', '10 50 443 aa.', 7, 'rubbish'),
  )
  const nodes = '1 https://c, 2 https://aa, 3 https://b:8443, 4 https://a'
  expect([await find(), await find()]).toEqual([nodes, nodes])
  expect(queries()).toEqual(['/dns?name=_t._tcp.x&type=SRV'])
  // Exactly the cache's lifetime: at this age the answer already counts as stale.
  later(300_000)
  await find()
  expect(queries()).toHaveLength(2)
})

it.each([
  ['fails', answer(503)],
  ['knows no such name', answer(200, { Status: 3 })],
  ['has no usable record', records('rubbish')],
  ['answers in HTML', answer(200, '<html>')],
])(
  'asks the second resolver when the first %s, and then takes the configured nodes',
  async (_, step) => {
    expect(await (await discoveryOver(step, records('1 1 443 a.'))).find()).toBe('1 https://a')
    const { find, queries } = await discoveryOver(step, step)
    expect([await find(), await find()]).toEqual(['1 https://configured', '1 https://configured'])
    // Two searches over two resolvers make four queries, because a failure is not remembered.
    expect(queries()).toHaveLength(4)
  },
)

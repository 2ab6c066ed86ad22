/*
 * Starts whole networks on free ports and checks them from outside. The first test starts twice
 * over the same folder and compares what the two runs know. The second walks the route of a client
 * that begins with a single URL: seed, directory of relays, lookup, store.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { request } from 'node:https'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { expect, it, onTestFinished } from 'vitest'
import type { Json } from './lib/json.ts'
import { startServiceNetwork } from './network.ts'

it('knows its relays, accounts and phones again after a restart', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'quorl-network-'))
  onTestFinished(() => rmSync(dir, { recursive: true }))
  const before = await startServiceNetwork({ dir })
  const alice = before.phone.createAccount()
  // The snapshot is closed in here, so the second start has to wait for it before it reads the
  // folder.
  await before.close()

  const after = await startServiceNetwork({ dir })
  onTestFinished(after.close)
  expect(after.relays[0]?.peerId).toBe(before.relays[0]?.peerId)
  expect(after.state).toEqual(before.state)
  expect(after.state.phones.get(alice.did)).toEqual(alice)
  expect(JSON.parse(readFileSync(join(dir, 'services.json'), 'utf8'))).toEqual(after.services)
})

it('leads clients from the seed over a relay to the store that answers for an address', async () => {
  const net = await startServiceNetwork({ routed: true })
  onTestFinished(net.close)
  const ask = (url: string, body?: Json) =>
    new Promise<Json>((done, fail) => {
      const method = body ? 'POST' : 'GET'
      // The default authorities do not include the network's own, so it goes along with the
      // request. `agent: false` keeps connections from being pooled between requests.
      const sent = request(url, { ca: net.authority, agent: false, method }, (response) => {
        json(response).then((value) => done(value as Json), fail)
      })
      sent.on('error', fail).end(body && JSON.stringify(body))
    })

  const seeds = (await ask(net.services.relaySeedUrl)).relays as { host: string; port: number }[]
  // Asks the second relay, so the test fails if only the first, which serves the seed URL, knows
  // the directory.
  const seed = `https://${seeds[1]?.host}:${seeds[1]?.port}`
  const { relays } = await ask(`${seed}/v1/relays`)
  expect(relays).toMatchObject(net.relays.map(({ peerId }) => ({ peerId, clusterId: 57180 })))
  expect(await ask(`${seed}/v1/relay-stat`)).toMatchObject({ peerId: net.relays[1]?.peerId })

  const did = Buffer.alloc(16, 1)
  const lookup = { type: 'receiver', addr: `0x${did.toString('hex')}` }
  const { endpoints, shard_id } = await ask(`${seed}/v1/swarm-lookup`, lookup)
  expect(shard_id).toBe(1)
  const [{ host, http_port }] = endpoints as [{ host: string; http_port: number }]
  const question = { did: did.toString('base64') }
  expect(await ask(`https://${host}:${http_port}/v1/devices`, question)).toEqual({ devices: [] })
  // `storeSwarm0Url` names the first store, which does not answer for the shard 1 found above and
  // so must refuse the same question.
  expect(await ask(`${net.services.storeSwarm0Url}/v1/devices`, question)).toMatchObject({
    code: 'ERR_WRONG_SHARD',
  })
})

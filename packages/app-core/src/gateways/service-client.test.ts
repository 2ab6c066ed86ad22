import { describe, expect, it, vi } from 'vitest'
import { asList, asRecord, didHex } from '../lib/index.ts'
import { gatewaysOver } from './testing/gateways.ts'
import { testNetwork } from './testing/network.ts'
import { accountAt, signIn } from './testing/signed-in.ts'
import { watchRequests } from './testing/spies.ts'
import { holdTime, until } from './testing/time.ts'

const MINUTE = 60_000
const LOOKUP = '/v1/swarm-lookup'

const settings = { settingsEnc: '', notifyOn: true, version: 1, updatedAt: 0 }

/** A routed network, and an account that only a lookup finds: it is not on the configured store. */
async function routedNetwork(deviceAheadMs = 0) {
  const net = await testNetwork({ routed: true, now: () => Date.now() - deviceAheadMs })
  holdTime()
  const account = accountAt(net, 1)
  const disk = new Map<string, string>()

  function start() {
    const device = signIn(net, account, disk)
    return { ...device, ...gatewaysOver(device.store, device.swarm.invalidateSwarmCache) }
  }
  const peerIds = net.relays.map(({ peerId }) => peerId)
  return { ...watchRequests(net.urls), net, account, disk, start, peerIds }
}

describe('a device with a wrong clock', { timeout: 60_000 }, () => {
  it.each([
    ['10 s ahead', 10_000],
    ['10 s behind', -10_000],
    ['10 min ahead', 10 * MINUTE],
    ['10 min behind', -10 * MINUTE],
  ])('finds a relay, corrects itself and has its writes accepted: %s', async (_, aheadMs) => {
    const { start, peerIds } = await routedNetwork(aheadMs)
    const { getRelays, relaySelector, clock, putAppSettings, getAppSettings } = start()

    const relays = await getRelays()
    await relaySelector.prewarm(relays)
    const ranked = relaySelector.snapshot().filter(({ rttMs }) => rttMs >= 0)
    expect(ranked.map(({ record }) => record.peerId)).toEqual(peerIds)
    expect(peerIds).toContain(relaySelector.preferredPeerId(relays))
    expect(clock.clockSkewMs()).toBe(aheadMs)

    await putAppSettings(settings)
    expect((await getAppSettings()).settings?.updatedAt).toBe(Date.now() - aheadMs)
  })

  it('does not trust for longer what it learnt before it was corrected', async () => {
    const { start, basesAskedFor, disk } = await routedNetwork(10 * MINUTE)
    const { getAppSettings, clock } = start()
    await getAppSettings()
    const dates = () => [...disk.values()].map((text) => JSON.parse(text).at)
    expect(dates()).toEqual([Date.now(), Date.now()])

    await getAppSettings()
    await until(() => dates().every((at) => at <= clock.serverTimeNow() + MINUTE))
    expect([basesAskedFor('/relays').length, basesAskedFor(LOOKUP).length]).toEqual([2, 2])
  })
})

describe('on a network of many machines', { timeout: 60_000 }, () => {
  it('knows relays and routes after a restart without asking', async () => {
    const { start, basesAskedFor, peerIds } = await routedNetwork()
    await start().putAppSettings(settings)

    const { getAppSettings, getRelays } = start()
    expect((await getAppSettings()).found).toBe(true)
    expect((await getRelays()).map(({ peerId }) => peerId)).toEqual(peerIds)
    expect([basesAskedFor('/relays').length, basesAskedFor(LOOKUP).length]).toEqual([1, 1])
  })

  it("reaches its store by yesterday's route while no relay answers", async () => {
    const { net, start } = await routedNetwork()
    await start().putAppSettings(settings)
    vi.setSystemTime(Date.now() + 24 * 60 * MINUTE)
    for (const path of ['/relays', LOOKUP]) net.faults.on({ path }, 'silent')

    expect((await start().getAppSettings()).found).toBe(true)
  })

  it('finds a store that has moved, and remembers where it is now', async () => {
    const { net, start, account, disk, basesAskedFor } = await routedNetwork()
    const [host, port] = net.services.storeSwarm0Url.replace('https://', '').split(':')
    const resp = { endpoints: [{ host, http_port: Number(port) }] }
    const route = JSON.stringify({ resp, at: Date.now(), ttlMs: MINUTE })
    disk.set(`swarm.route.v1.receiver|0x${didHex(account.did)}|1`, route)

    expect([await start().listStrangers(), await start().listStrangers()]).toEqual([[], []])
    const [old, moved, again] = basesAskedFor('/v1/relations/stranger')
    expect([old, again]).toEqual([net.services.storeSwarm0Url, moved])
    expect(basesAskedFor(LOOKUP)).toHaveLength(1)
  })

  it('asks a relay that takes clients first, unless it has failed', async () => {
    const { net, start, basesAskedFor, peerIds } = await routedNetwork()
    const { getRelays, relaySelector, store } = start()
    const [first, second] = net.services.relayRestUrls
    net.faults.on(
      { path: '/v1/relay-stat' },
      { reply: (stat) => ({ ...stat, accepting: stat.peerId === peerIds[1] }) },
    )
    await relaySelector.prewarm(await getRelays())
    await store.resolveStoreForBackupIndex('01')
    relaySelector.reportFailure(peerIds[1])
    await store.resolveStoreForBackupIndex('02')

    expect(basesAskedFor(LOOKUP)).toEqual([second, first])
  })

  it('leaves out a relay whose address was changed in the directory', async () => {
    const { net, start, peerIds } = await routedNetwork()
    const wakuMultiaddrs = [`/ip4/192.0.2.1/tcp/1/p2p/${peerIds[0]}`]
    net.faults.on(
      { path: '/v1/relays' },
      {
        reply({ relays }) {
          const [first, second] = asList(relays).map(asRecord)
          return { relays: [{ ...first, wakuMultiaddrs }, second] }
        },
      },
    )
    expect((await start().getRelays()).map(({ peerId }) => peerId)).toEqual([peerIds[1]])
  })
})

import { createServiceClient } from '@quorl/app-core/gateways'
import { createKv } from '@quorl/app-core/storage'
import { expect, it, onTestFinished } from 'vitest'
import { createMachine } from '../../../../test/headless/machine.ts'
import { createRelayNetwork } from './network.ts'

it('says that there is no relay where the services name none', async () => {
  const { storage, network } = createMachine().ports
  const services = createServiceClient({
    kv: createKv(storage.preferences),
    restUrls: async () => [],
    bumpSync() {},
    loadDeviceSession: async () => null,
  })
  const none = { relaySeedUrl: '', relayRestUrls: [], relayPeer: '' }
  const relays = createRelayNetwork(none, storage, services, network.createWaku)
  onTestFinished(relays.close)

  await expect(relays.restUrls()).rejects.toThrow('ERR_DESKTOP_RELAY_UNAVAILABLE')
  await expect(relays.connectedTransport()).rejects.toThrow('ERR_PAIR_RELAY_UNAVAILABLE')
})

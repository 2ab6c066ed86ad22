import { expect, it, vi } from 'vitest'
import { createPrekeyGateway } from './prekeys.ts'
import { testNetwork } from './testing/network.ts'
import { signIn } from './testing/signed-in.ts'
import { watchWarnings } from './testing/spies.ts'

async function peerOnNetwork() {
  const net = await testNetwork()
  const { store } = signIn(net)
  const peer = net.phone.createAccount()
  const keyDiagnostic = vi.fn()
  const { getPrekeyBundle } = createPrekeyGateway({ ...store, keyDiagnostic })
  return { net, peer, keyDiagnostic, getPrekeyBundle }
}

it('gives the devices that the peer vouches for', async () => {
  const { peer, keyDiagnostic, getPrekeyBundle } = await peerOnNetwork()
  const { devices } = await getPrekeyBundle(peer.did)
  const { deviceId, opks } = peer.device
  const opkPubs = [Buffer.from(opks[0].publicKey).toString('hex')]
  expect(devices).toMatchObject([{ deviceId, opkPubs, cert: { did: peer.did } }])
  const value = { deviceId, spkPub: devices[0].spkPub, opks: opkPubs }
  expect(keyDiagnostic).toHaveBeenCalledExactlyOnceWith('store-bundle', value)

  for (const _ of opks) await getPrekeyBundle(peer.did)
  expect((await getPrekeyBundle(peer.did)).devices).toMatchObject([{ opkPubs: [] }])
})

it.each<[string, (device: Record<string, unknown>, other: Record<string, unknown>) => object]>([
  ["another account's certificate", (_, { devicecert }) => ({ devicecert })],
  ['another identity key', (_, { deviceIkPub }) => ({ deviceIkPub })],
  ['a prekey of another device', (_, { signedPrekey }) => ({ signedPrekey })],
  ['no certificate', () => ({ devicecert: undefined })],
])('leaves out a device with %s', async (_, change) => {
  const warn = watchWarnings()
  const { net, peer, getPrekeyBundle } = await peerOnNetwork()
  const [other] = net.state.accounts.get(net.phone.createAccount().did)?.devices.values() ?? []
  net.faults.on(
    { path: '/v1/users/prekey-bundle' },
    {
      reply: (reply) => {
        const [device] = reply.devices as Record<string, unknown>[]
        return { ...reply, devices: [{ ...device, ...change(device, other.bundle) }, device] }
      },
    },
  )
  expect((await getPrekeyBundle(peer.did)).devices).toHaveLength(1)
  expect(warn).toHaveBeenCalledWith('[prekeys] device_refused', peer.device.deviceId.slice(0, 8))
})

it('takes what a bundle lacks from its certificate', async () => {
  const { net, peer, getPrekeyBundle } = await peerOnNetwork()
  net.faults.on(
    { path: '/v1/users/prekey-bundle' },
    {
      reply: (reply) => {
        const [device] = reply.devices as Record<string, unknown>[]
        return { ...reply, devices: [{ ...device, deviceId: undefined, deviceIkPub: undefined }] }
      },
    },
  )
  const { devices } = await getPrekeyBundle(peer.did)
  expect(devices).toMatchObject([{ deviceId: peer.device.deviceId }])
})

it("gives no device without the account's key", async () => {
  const { net, peer, getPrekeyBundle } = await peerOnNetwork()
  net.faults.on({ path: '/v1/users/prekey-bundle' }, { reply: ({ devices }) => ({ devices }) })
  expect(await getPrekeyBundle(peer.did)).toEqual({ accountIkPub: '', devices: [] })
})

it('says whom a refusal concerns', async () => {
  const { net, peer, getPrekeyBundle } = await peerOnNetwork()
  const state = net.state.accounts.get(peer.did)
  if (state) state.revoked = true
  const refused = { code: 'ERR_DID_REVOKED', subjectDid: peer.did }
  await expect(getPrekeyBundle(peer.did)).rejects.toMatchObject(refused)
})

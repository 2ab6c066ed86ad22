/*
 * These tests drive the creation-chain sync and the network lookup through their public functions.
 * The sync tests run several simulated devices over one account's settings on a test network, each
 * with its own local map, so that what they agree on can have passed through the shared settings
 * alone. One test replaces the settings with a stub to reach the failures of a device that cannot
 * encrypt. The last two are tables of chain ids and the answers expected for them.
 */
import { randomBytes } from '@quorl/crypto-app-sdk'
import { expect, it } from 'vitest'
import { createSettingsGateway } from '../../../gateways/index.ts'
import { testNetwork } from '../../../gateways/testing/network.ts'
import { signIn } from '../../../gateways/testing/signed-in.ts'
import type { WalletCreationChain } from '../../../lib/index.ts'
import { createAccountSettings } from '../settings/index.ts'
import { createWalletIdentity, createWalletNetworks } from './index.ts'

/** Makes devices of one account, each of which knows a chain or none. */
async function account() {
  const net = await testNetwork()
  const { store, session } = signIn(net)
  const { did } = session
  const pdk = randomBytes(32)
  // One instance serves all devices of the account, so their updates queue up behind each other
  // and share one data key.
  const settings = createAccountSettings({
    ...createSettingsGateway(store),
    loadRemarkPdk: async () => pdk,
  })

  function device(known?: WalletCreationChain, onShared = async () => {}) {
    // Each device has its own map, so a chain told on one is not found locally on another.
    const stored = new Map<string, unknown>()
    const told: WalletCreationChain[] = []
    const wallet = createWalletIdentity({
      async updateAccountSettings(...update) {
        const after = await settings.updateAccountSettings(...update)
        // Runs after the settings are written but before the sync goes on, which is the gap where
        // a test can slip in a removal.
        await onShared()
        return after
      },
      kvGet: async (key) => stored.get(key) ?? null,
      kvSet: async (key, value) => void stored.set(key, value),
      kvRemove: async (key) => void stored.delete(key),
    })
    const tell = (chain: WalletCreationChain) => void told.push(chain)
    const sync = () => wallet.syncWalletCreationChain(did, known, tell, () => true)
    return { ...wallet, told, stored, sync }
  }
  return { did, settings, device }
}

// The first sync of `unknowing` has nothing to tell or write. `first` tells ETH, uploads it and
// tells it again as the shared chain. `second` tells its own BSC, then ETH, which also replaces
// BSC in its local store. The second run of `unknowing` then gets ETH. One upload in all leaves
// the settings at version 1.
it('settles on the chain that the first device told the others', async () => {
  const { did, settings, device } = await account()
  const [unknowing, first, second] = [device(), device('ETH'), device('BSC')]
  for (const { sync } of [unknowing, first, second, unknowing]) await sync()

  const told = [unknowing, first, second].map((it) => it.told)
  expect(told).toEqual([['ETH'], ['ETH', 'ETH'], ['BSC', 'ETH']])
  expect(await second.loadWalletCreationChain(did)).toBe('ETH')
  const { blob, wire } = await settings.readAccountSettings(did)
  expect(blob).toEqual({ walletIdentity: { version: 1, creationChain: 'ETH' } })
  expect(wire.version).toBe(1)
})

it('brings nothing back of an account that is removed meanwhile', async () => {
  const { did, device } = await account()
  await device('ETH').sync()
  // The callback names `desk` before it is assigned; that works because it runs during the sync,
  // not while the device is being made. BSC has been told and stored by then, so the removal has
  // something to delete, and the shared ETH that arrives afterwards must be dropped.
  const desk = device('BSC', () => desk.clearWalletIdentity(did))
  await desk.sync()
  expect([desk.told, desk.stored.size]).toEqual([['BSC'], 0])
})

it('leaves alone what a later version wrote', async () => {
  const { did, settings, device } = await account()
  const blob = { walletIdentity: { version: 2, creationChain: 'ETH' } }
  await settings.updateAccountSettings(did, () => ({ blob }))
  await expect(device('BSC').sync()).rejects.toThrow('Unsupported wallet identity settings')
  expect((await settings.readAccountSettings(did)).blob).toEqual(blob)
})

// A null blob stands for settings that could not be opened, an empty one for settings with no
// chain yet but no key to seal one. Both make the sync reject, yet the known chain has been
// applied by then.
it.each([
  ['cannot be decrypted', null],
  ['key not ready', {}],
])("keeps its own chain where it lacks the account's data key: %s", async (why, blob) => {
  const did = `did:vq:${'a'.repeat(32)}`
  const wire = { settingsEnc: '', notifyOn: true, version: 0, updatedAt: 0 }
  const { syncWalletCreationChain } = createWalletIdentity({
    async updateAccountSettings(_, change) {
      const view = { wire, blob, canEncrypt: false }
      change(view)
      return view
    },
    kvGet: async () => null,
    kvSet: async () => {},
    kvRemove: async () => {},
  })
  const told: WalletCreationChain[] = []
  const sync = syncWalletCreationChain(
    did,
    'BSC',
    (chain) => told.push(chain),
    () => true,
  )
  await expect(sync).rejects.toThrow(why)
  expect(told).toEqual(['BSC'])
})

const labels = { ETH: 'Ethereum', BSC: 'BNB Chain', Polygon: 'Polygon' }

// On the mainnet, 137 wins over 10 because it is in the preferred list, and over its place in the
// session. On the testnet neither 10 nor 1 is preferred, so the first id other than 1 is shown, by
// its display name or else by its number.
it.each([
  ['mainnet', [10, 137], 'Polygon', true],
  ['mainnet', [1, 10], 'Ethereum', true],
  ['mainnet', [1], 'Ethereum', true],
  ['testnet', [10, 1], 'Chain 10', false],
  ['testnet', [1, 43114], 'Avalanche', false],
  ['testnet', [], '未知网络', false],
] as const)('on the %s, shows a wallet on the chains %j as on %s', (env, ids, label, supported) => {
  const names = { 43114: 'Avalanche' }
  const { resolveNetwork } = createWalletNetworks(env, labels, names, (text) => text)
  expect(resolveNetwork(ids)).toMatchObject({ label, supported })
})

// The first granted id decides: in the second row it is 0, so the route falls back to chain 1 even
// though 56 follows.
it.each([
  [[137, 1], 'eip155:137'],
  [[0, 56], 'eip155:1'],
  [undefined, 'eip155:1'],
])('asks a wallet that granted %j to sign on %s', (granted, chain) => {
  const { signRouteChain } = createWalletNetworks('mainnet', labels, {}, (text) => text)
  expect(signRouteChain(granted)).toBe(chain)
})

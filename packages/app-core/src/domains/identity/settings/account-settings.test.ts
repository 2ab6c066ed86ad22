/*
 * These tests run the account settings against a test network and look at what happens when
 * devices collide, lack the data key or leave the account. Each simulated device is a gateway
 * signed in to the same account plus a key loader, and tests wrap `putAppSettings` to make
 * something happen just before or after a write. Results are checked both in the returned view and
 * in what the network has stored.
 */
import { randomBytes } from '@quorl/crypto-app-sdk'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import { createSettingsGateway } from '../../../gateways/index.ts'
import { testNetwork } from '../../../gateways/testing/network.ts'
import { signIn } from '../../../gateways/testing/signed-in.ts'
import { createAccountSettings } from './index.ts'

/** A device of the account, which has its data key unless told otherwise. */
function deviceOf(net: ServiceNetwork, account: PhoneAccount, pdk: Uint8Array | null) {
  const gateway = createSettingsGateway(signIn(net, account).store)
  return { ...gateway, loadRemarkPdk: async () => pdk }
}

const chain = { walletIdentity: { version: 1, creationChain: 'BSC' } }

it('keeps what another device writes in the same moment', async () => {
  const net = await testNetwork()
  const account = net.phone.createAccount()
  const { did } = account
  const device = deviceOf(net, account, randomBytes(32))
  const phone = createAccountSettings(device)
  // The phone's write lands after the desk has read version 0 and before its put arrives. The desk
  // then sends version 1, which is already taken, so it reads again and writes version 2 on top of
  // the phone's blob. The phone writes through the unwrapped gateway, so the hook does not call
  // itself.
  let isFirst = true
  const desk = createAccountSettings({
    ...device,
    async putAppSettings(...write) {
      if (isFirst) await phone.updateAccountSettings(did, () => ({ blob: chain }))
      isFirst = false
      return device.putAppSettings(...write)
    },
  })

  // Spreading the blob that is handed in is what saves the phone's entry: on the second attempt it
  // already holds the chain.
  const after = await desk.updateAccountSettings(did, ({ blob }) => ({
    plaintext: { notifyDm: false },
    blob: { ...blob, theme: 'dark' },
  }))
  expect(after).toMatchObject({ blob: { ...chain, theme: 'dark' }, wire: { version: 2 } })
  expect((await phone.readAccountSettings(did)).blob).toEqual(after.blob)
  const stored = JSON.stringify(net.state.accounts.get(did)?.settings)
  // The switches are stored readable, with `notifyOn` taken from the defaults, while the chain
  // inside the blob must not show in the stored text.
  expect(stored).toContain('"notifyOn":true,"notifyDm":false')
  expect(stored).not.toContain('BSC')
})

it('gives up when another device is faster twice', async () => {
  const net = await testNetwork()
  const account = net.phone.createAccount()
  const { updateAccountSettings } = createAccountSettings(deviceOf(net, account, null))
  const stale = { status: 412, code: 'ERR_STALE_VERSION' }
  // Each put is answered as stale, so the first attempt and its one repeat both fail. Two hits
  // show that there is no third, and the caller gets the store's own error.
  const fault = net.faults.on({ path: '/v1/settings/put' }, stale)
  const update = updateAccountSettings(account.did, () => ({ plaintext: { notifyOn: false } }))
  await expect(update).rejects.toMatchObject(stale)
  expect(fault.hits).toBe(2)
})

// All three start at once, yet each must see the count left by the one before it: 0, 1, then 2.
// Without the queue they could read the same version and compete for the next one.
it('makes the changes of one device one after the other', async () => {
  const net = await testNetwork()
  const account = net.phone.createAccount()
  const { updateAccountSettings } = createAccountSettings(deviceOf(net, account, randomBytes(32)))
  const count = () =>
    updateAccountSettings(account.did, ({ blob }) => ({
      blob: { count: Number(blob?.count ?? 0) + 1 },
    }))
  const [, , last] = await Promise.all([count(), count(), count()])
  expect(last).toMatchObject({ blob: { count: 3 }, wire: { version: 3 } })
})

// Whether the key is wrong or missing, the existing ciphertext gives a null blob. Replacing the
// blob is therefore refused, even with an empty one, but a switch can be changed and the
// ciphertext goes along untouched as the version moves from 1 to 2.
it.each([
  ['another key', randomBytes(32)],
  ['no key', null],
])('changes with %s only what is not sealed', async (_, otherKey) => {
  const net = await testNetwork()
  const account = net.phone.createAccount()
  const { did } = account
  const phone = createAccountSettings(deviceOf(net, account, randomBytes(32)))
  const { wire } = await phone.updateAccountSettings(did, () => ({ blob: chain }))

  const desk = createAccountSettings(deviceOf(net, account, otherKey))
  const sealing = desk.updateAccountSettings(did, () => ({ blob: {} }))
  await expect(sealing).rejects.toThrow('key unavailable or ciphertext unreadable')
  const after = await desk.updateAccountSettings(did, () => ({ plaintext: { notifyOn: false } }))
  expect(after.wire).toMatchObject({ settingsEnc: wire.settingsEnc, notifyOn: false, version: 2 })
})

it('tells whoever has left meanwhile, although the store has the change', async () => {
  const net = await testNetwork()
  const account = net.phone.createAccount()
  const device = deviceOf(net, account, null)
  let isHere = true
  const { updateAccountSettings } = createAccountSettings({
    ...device,
    async putAppSettings(...write) {
      const reply = await device.putAppSettings(...write)
      // Turned off after the store has replied, so it is the check after the put that fails, not
      // one of those before it.
      isHere = false
      return reply
    },
  })
  const change = () => ({ plaintext: { notifyOn: false } })
  await expect(updateAccountSettings(account.did, change, () => isHere)).rejects.toThrow(
    'identity changed',
  )
  // The rejection does not undo the write: the store keeps `notifyOn` false.
  expect(net.state.accounts.get(account.did)?.settings).toMatchObject({ notifyOn: false })
})

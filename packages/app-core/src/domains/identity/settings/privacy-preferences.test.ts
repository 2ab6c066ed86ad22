import { expect, it } from 'vitest'
import {
  createPrivacyGateway,
  DEFAULT_PRIVACY_PREFS,
  type PrivacyGateway,
} from '../../../gateways/index.ts'
import { testNetwork } from '../../../gateways/testing/network.ts'
import { signIn } from '../../../gateways/testing/signed-in.ts'
import { createPrivacyPreferences } from './index.ts'

async function signedIn() {
  const net = await testNetwork()
  const { account, store } = signIn(net)
  const gateway = createPrivacyGateway(store)
  const stored = async () => (await gateway.getPrivacyPrefs()).prefs
  return { net, did: account.did, gateway, stored, prefs: createPrivacyPreferences(gateway) }
}

it('takes back the change that failed, and not the one after it', async () => {
  const { net, did, prefs, stored } = await signedIn()
  await prefs.hydratePrivacyPrefs(did)
  const before = prefs.getPrivacyPrefsSnapshot()
  net.faults.on({ path: '/v1/privacy/put', times: 1 }, { code: 'ERR_SERVER', status: 500 })

  const changes = [
    prefs.updatePrivacyPrefs({ hideReadReceipt: true }),
    prefs.updatePrivacyPrefs({ whoCanCall: 'contacts' }),
  ]
  const both = { hideReadReceipt: true, whoCanCall: 'contacts' }
  expect(prefs.getPrivacyPrefsSnapshot()).toMatchObject(both)

  expect(await Promise.all(changes)).toEqual([false, true])
  const after = { ...before, whoCanCall: 'contacts', version: before.version + 1 }
  expect(prefs.getPrivacyPrefsSnapshot()).toEqual(after)
  expect(await stored()).toEqual(after)
})

it('keeps a change that is made during a load', async () => {
  const { did, prefs, stored } = await signedIn()
  const loading = prefs.hydratePrivacyPrefs(did)
  expect(await prefs.updatePrivacyPrefs({ whoCanMsg: 'contacts' })).toBe(true)
  await loading
  expect(prefs.getPrivacyPrefsSnapshot()).toMatchObject({ whoCanMsg: 'contacts' })
  expect(await stored()).toEqual(prefs.getPrivacyPrefsSnapshot())
})

it('changes what another device has changed since', async () => {
  const { did, gateway, prefs, stored } = await signedIn()
  const other = createPrivacyPreferences(gateway)
  await prefs.hydratePrivacyPrefs(did)
  await other.hydratePrivacyPrefs(did)
  await other.updatePrivacyPrefs({ whoCanSee: 'anyone' })

  expect(await prefs.updatePrivacyPrefs({ hideReadReceipt: true })).toBe(true)
  expect(await stored()).toMatchObject({ whoCanSee: 'anyone', hideReadReceipt: true })
  expect(prefs.getPrivacyPrefsSnapshot()).toEqual(await stored())
})

it('writes the defaults for a new account, once', async () => {
  const { net, did, gateway } = await signedIn()
  const account = net.state.accounts.get(did)
  if (account) account.privacy = undefined
  const written: unknown[] = []
  const putPrivacyPrefs: PrivacyGateway['putPrivacyPrefs'] = (prefs) => {
    written.push(prefs)
    return gateway.putPrivacyPrefs(prefs)
  }
  const prefs = createPrivacyPreferences({ ...gateway, putPrivacyPrefs })
  await prefs.hydratePrivacyPrefs(did)
  await prefs.hydratePrivacyPrefs(did)
  expect(written).toEqual([DEFAULT_PRIVACY_PREFS])
  expect(account?.privacy).toMatchObject({ whoCanMsg: 'PRIVACY_SCOPE_ANYONE' })
})

it('learns what another device has changed, and else goes by what it knows', async () => {
  const { net, did, gateway, prefs } = await signedIn()
  const other = createPrivacyPreferences(gateway)
  for (const { hydratePrivacyPrefs } of [prefs, other]) await hydratePrivacyPrefs(did)
  await other.updatePrivacyPrefs({ hideReadReceipt: true })
  expect(await prefs.refreshPrivacyPrefs()).toBe(true)
  const known = other.getPrivacyPrefsSnapshot()
  expect(prefs.getPrivacyPrefsSnapshot()).toEqual(known)

  net.faults.on({ path: '/v1/privacy/get', times: 1 }, { code: 'ERR_SERVER', status: 500 })
  expect(await prefs.refreshPrivacyPrefs()).toBe(false)
  const account = net.state.accounts.get(did)
  if (account) account.privacy = undefined
  expect(await prefs.refreshPrivacyPrefs()).toBe(true)
  expect([prefs.getPrivacyPrefsSnapshot(), account?.privacy]).toEqual([known, undefined])
})

it('is not loaded while the store cannot be read', async () => {
  const { net, did, prefs } = await signedIn()
  net.faults.on({ path: '/v1/privacy/get', times: 1 }, { code: 'ERR_SERVER', status: 500 })
  await prefs.hydratePrivacyPrefs(did)
  expect(prefs.privacyPrefsLoadedFor(did)).toBe(false)
  expect(prefs.getPrivacyPrefsSnapshot()).toEqual(DEFAULT_PRIVACY_PREFS)
  await prefs.hydratePrivacyPrefs(did)
  expect(prefs.privacyPrefsLoadedFor(did)).toBe(true)
})

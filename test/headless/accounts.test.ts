import {
  createDeviceRemovalBindings,
  createDeviceRemovalWatch,
} from '@quorl/app-core/domains/identity/device'
import { type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { beforeAll, describe, expect, it } from 'vitest'
import {
  expectStoreAgrees,
  type Installation,
  install,
  listedSigners,
  revokeAccount,
} from './index.ts'

let net: ServiceNetwork
beforeAll(async () => {
  net = await startServiceNetwork()
  return net.close
})

/** What a restart of the program finds. */
async function afterRestart({ disk }: Installation) {
  const { context, accounts, device, lifecycle } = install(net, { disk })
  await lifecycle.hydrateAuth()
  return {
    did: context.auth().did,
    device: await device.loadDeviceSession(),
    saved: accounts.listAccounts().map(({ did }) => did),
  }
}

it('is signed in by a phone, and stays so', async () => {
  const desk = install(net)
  const account = net.phone.createAccount()
  const device = await desk.signIn(account)

  expectStoreAgrees(net, account, device)
  expect(await afterRestart(desk)).toEqual({ did: account.did, device, saved: [account.did] })
  expect(await desk.remarkKey.loadRemarkPdk(account.did)).toHaveLength(32)
})

it('is one of several devices of an account', async () => {
  const account = net.phone.createAccount()
  const [desk, laptop] = [install(net), install(net)]
  const sessions = [await desk.signIn(account), await laptop.signIn(account)]
  expect(listedSigners(net, account)).toEqual(sessions.map(({ signerPub }) => signerPub))
  expect(await desk.device.selfDeviceState(sessions[0])).toBe('registered')
})

it('leaves an account for the next one, and comes back as the same device', async () => {
  const desk = install(net)
  const [alice, bob] = [net.phone.createAccount(), net.phone.createAccount()]
  await desk.signIn(bob)
  const device = await desk.signIn(alice)

  expect(await desk.lifecycle.signOutCurrentIdentity()).toEqual({ kind: 'switched', did: bob.did })
  expect(await afterRestart(desk)).toMatchObject({ did: bob.did, saved: [bob.did] })
  expect(await desk.lifecycle.signOutCurrentIdentity()).toEqual({ kind: 'welcome' })
  expect(await afterRestart(desk)).toEqual({ did: '', device: null, saved: [] })

  expect(await desk.signIn(alice)).toEqual(device)
  expectStoreAgrees(net, alice, device)
})

it('switches between two accounts and removes one of them', async () => {
  const desk = install(net)
  const [alice, bob] = [net.phone.createAccount(), net.phone.createAccount()]
  const device = await desk.signIn(alice)
  await desk.signIn(bob)
  const { lifecycle } = desk

  expect(await desk.storing(() => lifecycle.switchIdentity(alice.did))).toBe('ok')
  expect(await afterRestart(desk)).toEqual({ did: alice.did, device, saved: [alice.did, bob.did] })
  expect(await lifecycle.switchIdentity(alice.did)).toBe('same')
  expect(await lifecycle.switchIdentity(net.phone.createAccount().did)).toBe('unknown')

  expect(await lifecycle.removeIdentity(bob.did)).toBe('ok')
  expect(await lifecycle.removeIdentity(bob.did)).toBe('unknown')
  const left = [...desk.disk.secrets, ...desk.disk.preferences].join()
  expect(left).not.toContain(bob.did.slice(7))
  expect(await afterRestart(desk)).toEqual({ did: alice.did, device, saved: [alice.did] })
})

describe('when another device of the account acts', () => {
  /** Signed in with two accounts, and told of refusals and changes as the running program is. */
  async function watched() {
    const desk = install(net)
    const [alice, bob] = [net.phone.createAccount(), net.phone.createAccount()]
    await desk.signIn(bob)
    const session = await desk.signIn(alice)
    const { services, device, gateway, lifecycle, context } = desk
    const outcome = Promise.withResolvers<string>()
    const watch = createDeviceRemovalWatch({
      serverTimeNow: services.clock.serverTimeNow,
      setServiceErrorObserver: services.setServiceErrorObserver,
    })
    watch.installDeviceRemovalWatch(
      createDeviceRemovalBindings({
        ...device,
        ...gateway,
        ...lifecycle,
        authSnapshot: context.authSnapshot,
        currentCallState: () => ({ phase: 'idle' }),
        conferenceState: () => ({ seededFromInvite: false, conn: 'idle' }),
        subscribeCallState: () => () => {},
        subscribeConference: () => () => {},
        onRemoved: outcome.resolve,
        onAccountRevoked: () => outcome.resolve('revoked'),
      }),
    )
    return { desk, alice, bob, session, outcome: outcome.promise }
  }

  it('signs out once the device is removed, and forgets its keys', async () => {
    const { desk, alice, bob, session, outcome } = await watched()
    await desk.enrollment.revokeDeviceWithIk(alice.ik, alice.did, session.signerPub)
    await desk.device.refreshDeviceActive() // any request that the store refuses
    expect(await outcome).toBe('switched')
    expect(await afterRestart(desk)).toMatchObject({ did: bob.did, saved: [bob.did] })
    expect(await desk.device.hasDeviceSession(alice.did)).toBe(false)
  })

  it('signs out once the account is revoked, and wipes it', async () => {
    const { desk, alice, bob, outcome } = await watched()
    revokeAccount(net, alice)
    await desk.device.refreshDeviceActive()
    expect(await outcome).toBe('revoked')
    expect(await afterRestart(desk)).toEqual({ did: '', device: null, saved: [bob.did] })
    expect([...desk.disk.secrets.keys()].join()).not.toContain(alice.did.slice(7))
  })
})

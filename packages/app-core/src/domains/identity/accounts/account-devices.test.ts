/*
 * Runs the account lifecycle with real device functions against a test network, on a disk that can
 * be handed from one start of the program to the next. `start` builds an installation and restores
 * who was signed in; `afterRestart` does so again on the same disk and reports what has survived.
 * The tests switch and remove accounts, revoke a device and an account, and break off a removal at
 * one write after another.
 */
import { setImmediate } from 'node:timers/promises'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { beforeEach, expect, it } from 'vitest'
import { testNetwork } from '../../../gateways/testing/network.ts'
import { immortal, mortal } from '../../../storage/testing/life.ts'
import { createDeviceRemovalBindings, createDeviceRemovalWatch } from '../device/index.ts'
import { install } from '../device/testing/installation.ts'
import { expectStoreAgrees } from '../device/testing/listed-devices.ts'
import { signedIn } from './testing/signed-in.ts'

let net: ServiceNetwork
let alice: PhoneAccount
let bob: PhoneAccount

// The tests change the network's state, so each one gets its own network and accounts.
beforeEach(async () => {
  net = await testNetwork()
  alice = net.phone.createAccount()
  bob = net.phone.createAccount()
})

type Disk = ReturnType<typeof install>['disk']

/** A sign-in is written down in the background. */
const stored = () => setImmediate()

/** The accounts with their real devices. */
async function start(disk?: Disk, life = immortal) {
  const installed = install(net, disk, life)
  const { kv, device, remarkKey, enroll } = installed
  // The lifecycle gets the device functions and the `kv` of this very installation, so both halves
  // work on the same stored state.
  const started = await signedIn(
    [],
    {
      activate: device.activateDeviceSession,
      suspend: device.suspendDeviceSessionForDid,
      deactivate: device.deactivateDeviceSession,
      clearForDid: device.clearDeviceSessionForDid,
      clearRemarkPdk: remarkKey.clearRemarkPdk,
    },
    kv,
  )
  await started.lifecycle.hydrateAuth()

  return {
    ...installed,
    ...started,
    // The device is enrolled before `login`, which does not create one itself. `login` returns
    // before its writes are done, hence the wait at the end.
    async signIn(account: PhoneAccount) {
      const { session } = await enroll(account)
      await remarkKey.storeRemarkPdk(account.did, 'ab'.repeat(32))
      started.lifecycle.login({ did: account.did })
      await stored()
      return session
    },
  }
}

async function afterRestart(disk: Disk) {
  const { context, accounts, device } = await start(disk)
  return {
    did: context.auth().did,
    device: await device.loadDeviceSession(),
    saved: accounts.listAccounts().map(({ did }) => did),
  }
}

/**
 * `slice(7)` cuts off `did:vq:`, so keys that hold only the bare identifier are found too.
 */
const traces = ({ secrets }: Disk, { did }: PhoneAccount) =>
  [...secrets.keys()].filter((key) => key.includes(did.slice(7)))

it('switches between two accounts and removes one of them', async () => {
  const desk = await start()
  const { did } = alice
  const device = await desk.signIn(alice)
  await desk.signIn(bob)
  const { lifecycle, disk } = desk

  // Bob signed in last, so this goes back to alice, whose device must still be here.
  expect(await lifecycle.switchIdentity(did)).toBe('ok')
  await stored()
  // The device is compared with the session from alice's first sign-in: switching has to take up
  // the old device, not enroll another.
  expect(await afterRestart(disk)).toEqual({ did, device, saved: [did, bob.did] })
  expect(await lifecycle.switchIdentity(did)).toBe('same')
  // This account exists on the network but was never saved here, which is what counts.
  expect(await lifecycle.switchIdentity(net.phone.createAccount().did)).toBe('unknown')

  expect(await lifecycle.removeIdentity(bob.did)).toBe('ok')
  expect(await lifecycle.removeIdentity(bob.did)).toBe('unknown')
  // Both stores are joined into one text, in which nothing of bob's identifier may turn up.
  const left = [...disk.secrets, ...disk.preferences].join()
  expect(left).not.toContain(bob.did.slice(7))
  expect(await afterRestart(disk)).toEqual({ did, device, saved: [did] })
})

/** Signed in with both, and told of refusals and changes as the running program is. */
async function watched() {
  const desk = await start()
  await desk.signIn(bob)
  // Alice comes last and is therefore the current account; bob is the one to fall back to.
  const session = await desk.signIn(alice)
  const { device, services, lifecycle, context } = desk
  // The first callback settles the outcome; a later `resolve` has no effect.
  const { promise: outcome, resolve } = Promise.withResolvers<string>()
  createDeviceRemovalWatch(services).installDeviceRemovalWatch(
    createDeviceRemovalBindings({
      ...device,
      ...services,
      ...lifecycle,
      authSnapshot: context.authSnapshot,
      // Calls and conferences stay idle throughout, so they play no part in the outcome.
      currentCallState: () => ({ phase: 'idle' }),
      conferenceState: () => ({ seededFromInvite: false, conn: 'idle' }),
      subscribeCallState: () => () => {},
      subscribeConference: () => () => {},
      onRemoved: resolve,
      onAccountRevoked: () => resolve('revoked'),
    }),
  )
  return { ...desk, session, outcome }
}

it('signs out once the device is removed, and forgets its keys', async () => {
  const { enrollment, device, disk, session, outcome } = await watched()
  await enrollment.revokeDeviceWithIk(alice.ik, alice.did, session.signerPub)
  await device.refreshDeviceActive() // any request that the store refuses
  expect(await outcome).toBe('switched')
  expect(await afterRestart(disk)).toMatchObject({ did: bob.did, saved: [bob.did] })
  expect(await device.hasDeviceSession(alice.did)).toBe(false)
})

it('signs out once the account is revoked, and wipes it', async () => {
  const { device, disk, outcome } = await watched()
  // The flag is set directly in the network's state, so the device learns of it only from its next
  // request.
  Object.assign(net.state.accounts.get(alice.did) ?? {}, { revoked: true })
  await device.refreshDeviceActive()
  expect(await outcome).toBe('revoked')
  // Unlike a removed device, a revoked account does not give way to bob here: he stays saved, but
  // nobody is signed in.
  expect(await afterRestart(disk)).toEqual({ did: '', device: null, saved: [bob.did] })
  expect(traces(disk, alice)).toEqual([])
})

// The people are given as functions because this table is built before `beforeEach` has assigned
// `alice` and `bob`.
it.each<[string, () => PhoneAccount[]]>([
  ['the signed-in account', () => [alice, bob]],
  ['another account', () => [bob, alice]],
])('is a whole device or none, wherever it dies in removing %s', async (_, people) => {
  const [removed, left] = people()
  const first = await start()
  for (const account of [bob, alice]) await first.signIn(account)
  const { disk: before } = first
  // The network's list is copied as well as the disk, since each round must begin with both in the
  // same state.
  const listed = structuredClone(net.state.accounts)

  // The first round allows 0 writes, the next 1, then 2, until the work reaches its end before it
  // is killed. That last round is checked too.
  for (let writes = 0, isOver = false; !isOver; writes++) {
    for (const [did, account] of structuredClone(listed)) net.state.accounts.set(did, account)
    const disk = structuredClone(before)
    const { life, death } = mortal(writes)
    // The restart runs under the same limited life, so the early rounds may end before the removal
    // has even begun.
    const work = start(disk, life).then(async ({ lifecycle }) => {
      await lifecycle.removeIdentity(removed.did)
      await stored()
      return 'the end'
    })
    const killedBefore = await Promise.race([work, death])
    isOver = killedBefore === 'the end'
    const when = `killed before ${killedBefore}`

    const { did, device } = await afterRestart(disk)
    // Either a device belongs to the signed-in account, or both are missing and two empty strings
    // are compared.
    expect(device?.did ?? '', when).toBe(did)
    if (isOver) expect([did, traces(disk, removed)]).toEqual([left.did, []])
    const again = await start(disk)
    for (const account of [removed, left]) {
      // Whatever state the kill has left, signing in again must be possible and lead to a device
      // that the network agrees with.
      if (!(await again.device.hasDeviceSession(account.did))) await again.signIn(account)
      const session = await again.device.deviceSessionForDid(account.did)
      expectStoreAgrees(net, account, session, when)
    }
  }
})

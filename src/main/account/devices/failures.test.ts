/*
 * Drives a headless program on a simulated service network into failures while it signs in,
 * switches, signs out or loses its device, and checks which account and device it is left with.
 * Faults come from two sides: refuse makes the network answer a path with an error, while life
 * sees the writes and rejects them as broken and isFull tell it. The tests steer life through
 * these module variables, which beforeEach resets before it signs Alice in. Several tests then
 * start again from the same disk, as memory and storage can disagree after a failure.
 */
import { didHex } from '@quorl/app-core/lib'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import {
  dropDevices,
  listedSigners,
  revokeAccount,
} from '../../../../packages/app-core/src/domains/identity/device/testing/listed-devices.ts'
import { testNetwork } from '../../../../packages/app-core/src/gateways/testing/network.ts'
import { immortal, type Life } from '../../../../packages/app-core/src/storage/testing/life.ts'
import { createMachine } from '../../../../test/headless/machine.ts'
import { type Program, startProgram } from '../../../../test/headless/program.ts'
import { overhear } from '../../../../test/headless/secrets.ts'
import { isDiskFull } from '../../desktop/log/index.ts'
import type { TransferGuard } from './settings-authorization.ts'

let net: ServiceNetwork
let alice: PhoneAccount
let bob: PhoneAccount
/** Writes to keys that begin like this fail: all of them, or the first one. */
let broken: string | undefined
let heals: boolean
/** With the first write to this key, the disk is full. */
let lastStraw: string | undefined
/**
 * Stays true once the last straw has fallen, so that later writes fail too, whatever their key,
 * until a test makes room.
 */
let isFull: boolean
/** Alice is signed in. */
let program: Program

const life: Life = {
  ...immortal,
  write(key, make) {
    // Set before the check below, so the write that fills the disk is itself the first to fail.
    if (lastStraw && key.startsWith(lastStraw)) isFull = true
    // Keys that begin with a slash and the key publish take no room, so a full disk does not stop
    // them; broken still can.
    const needsRoom = !key.startsWith('/') && key !== 'publish'
    if (isFull && needsRoom) {
      return Promise.reject(Object.assign(new Error('no room'), { code: 'ENOSPC' }))
    }
    if (!broken || !key.startsWith(broken)) return make()
    // Cleared before the rejection: this write fails, and the next one to the same key goes
    // through.
    if (heals) broken = undefined
    return Promise.reject(new Error('ENOSPC'))
  },
}

// The fault switches are reset before the program starts, since its start and Alice's enrolment
// already write through life.
beforeEach(async () => {
  net = await testNetwork()
  alice = net.phone.createAccount()
  bob = net.phone.createAccount()
  broken = undefined
  heals = false
  lastStraw = undefined
  isFull = false
  program = await startProgram(net, createMachine({ life }))
  await program.enroll(alice)
})

const { signal } = new AbortController()
const refuse = (path: string) => net.faults.on({ path }, { code: 'ERR_SERVER', status: 500 })
/**
 * Takes the session at the moment of the call, so an authorization stays bound to whoever was
 * signed in then, even if it is used later.
 */
const settings = (expectedDid?: string, guard?: TransferGuard) =>
  program.login.settingsAuthorization(program.identity, program.session(), expectedDid, guard)

/**
 * Throws where there is no device, so that a missing one fails the test with a clear message.
 */
async function deviceInUse() {
  const session = await program.login.device.loadDeviceSession()
  if (!session) throw new Error('no device is in use')
  return session
}

/**
 * The fault stays on after the enrolment has failed, so the way back to Alice must also manage
 * without this key.
 */
function addBobWithout(key: string): Promise<void> {
  broken = key
  return program.enroll(bob)
}

it.each<[string, string, () => Promise<unknown>]>([
  [
    'the store does not take the new device',
    'ERR_PAIR_DEVICE_PUBLISH',
    () => refuse('/v1/devices/publish') && program.enroll(bob),
  ],
  [
    'the store cannot say whether it still has the device',
    'ERR_DEVICE_REGISTRATION_UNCONFIRMED',
    () => refuse('/v1/devices') && program.enroll(alice),
  ],
  [
    'the signed-in account would need a new device',
    'ERR_IDENTITY_DEVICE_SESSION',
    () => {
      // The store loses Alice's devices while she is still signed in here, so enrolling her again
      // could only succeed with a new one.
      dropDevices(net, alice)
      return program.enroll(alice)
    },
  ],
  [
    'another account answers than the one that was asked for',
    'ERR_IDENTITY_MISMATCH',
    () => program.enroll(bob, settings(alice.did)),
  ],
  [
    'the device is that of another account',
    'ERR_IDENTITY_MISMATCH',
    async () => {
      // The session is Alice's and the saved account Bob's; this mismatch is what has to be
      // refused.
      const login = { saved: { did: bob.did }, session: await deviceInUse(), signal }
      return program.login.activateSettings(program.identity, login, settings())
    },
  ],
  [
    'the account has no device here',
    'ERR_IDENTITY_DEVICE_SESSION',
    () =>
      program.login.activateSettings(
        program.identity,
        { saved: { did: bob.did }, signal },
        settings(),
      ),
  ],
  [
    'a login of the welcome page comes late',
    'ERR_PAIR_ALREADY_AUTHENTICATED',
    () => program.login.activate(program.identity, { saved: { did: bob.did }, signal }),
  ],
  [
    'the user would rather keep the running transfers',
    'ERR_LOGIN_SWITCH_CANCELLED',
    () => {
      const code = 'ERR_LOGIN_SWITCH_CANCELLED'
      // The code is also set as a property, because the assertion below compares that and not the
      // message.
      const checkTransfers = () => Promise.reject(Object.assign(new Error(code), { code }))
      const guard = { checkTransfers, isCommitting: () => false, finish() {} }
      return program.enroll(bob, settings(undefined, guard))
    },
  ],
  [
    'the account that is prepared is not the one that is signed in',
    'ERR_PAIR_SAVED_SESSION',
    () => program.login.source.prepare(bob.did, signal),
  ],
  [
    'it is to be removed itself',
    'ERR_ACCOUNT_CURRENT',
    () => program.login.accounts.removeIdentity(alice.did),
  ],
  [
    'no removal waits to be confirmed',
    'ERR_STALE_SESSION',
    () => program.login.accounts.selectAfterDeviceRemoval(),
  ],
  [
    'the new device cannot be stored',
    'ERR_PAIR_DEVICE_PUBLISH',
    () => addBobWithout(`device.session.v1.${didHex(bob.did)}`),
  ],
])('stays with its account when %s: %s', async (_, code, attempt) => {
  const { said, expectNoSecrets } = overhear()
  // Turns the rejection into a value. An attempt that succeeds yields its result instead, which
  // then fails the match on the code.
  const failure = await attempt().catch((error) => error)
  expect(failure).toMatchObject({ code })
  // The error joins what was overheard, so that its contents are searched for secrets as well.
  said.push(failure)
  expectNoSecrets(program.disk)
  expect([program.account(), (await deviceInUse()).did]).toEqual([alice.did, alice.did])
})

it.each([
  ['device.session.current', 'ERR_DESKTOP_DEVICE_STORAGE'],
  ['auth.identity.v1', 'ERR_IDENTITY_PERSIST'],
  ['auth.accounts.v1', 'ERR_IDENTITY_PERSIST'],
])('stays with its account, also after a restart, when %s cannot be written', async (key, code) => {
  // Read before the attempt. The comparison at the end spreads this list behind one account, so it
  // also demands that exactly one signer is listed.
  const known = listedSigners(net, alice)
  await expect(addBobWithout(key)).rejects.toMatchObject({ code })
  expect([program.identity.owner.ready, program.account()]).toEqual([true, alice.did])

  broken = undefined
  // The fault is lifted before the restart, so the new start shows what the failed attempt left on
  // the disk, not a new failure.
  await program.stop()
  program = await startProgram(net, createMachine(program))
  expect([program.account(), (await deviceInUse()).signerPub]).toEqual([alice.did, ...known])
})

it('comes back with its account at a start on a full disk', async () => {
  await program.stop()
  // Filled between the stop and the next start, so that the start itself has to do without
  // writing.
  isFull = true
  const next = await startProgram(net, createMachine({ disk: program.disk, life }))
  expect(next.account()).toBe(alice.did)
})

it('keeps the saved accounts through a sign-in that could not read them', async () => {
  await program.stop()
  const machine = createMachine(program)
  const { preferences } = machine.ports.storage
  // Keeps the real method before the spy replaces it; all other keys are still read through it.
  const { getString } = preferences
  const unreadable = vi
    .spyOn(preferences, 'getString')
    .mockImplementation((key) =>
      key === 'auth.accounts.v1' ? Promise.reject(new Error('EIO')) : getString(key),
    )
  program.disk.preferences.delete('auth.session.v1')
  const blind = await startProgram(net, machine)
  // A list that cannot be read must not count as empty: a sign-in that went on would save Bob
  // alone and lose Alice.
  await expect(blind.enroll(bob)).rejects.toThrow()

  unreadable.mockRestore()
  await blind.enroll(bob)
  expect(blind.savedAccounts()).toEqual([alice.did, bob.did])
})

describe('a sign-in in the settings', () => {
  it('ends with the session in which it began', async () => {
    // Made while Alice is signed in and used only after she has signed out.
    const earlier = settings()
    await program.login.signOut(program.identity)
    await expect(program.enroll(bob, earlier)).rejects.toThrow('ERR_STALE_SESSION')
    // Without a session the call itself throws, before there is any promise, hence the function is
    // passed uncalled.
    expect(settings).toThrow('ERR_UNAUTHENTICATED')
    // Nothing is listed for Bob, so the refusal came before a device was published.
    expect(listedSigners(net, bob)).toEqual([])
  })

  it('waits until the one before it has ended', async () => {
    const [first, second] = [settings(), settings()]
    const order: string[] = []
    await first.recoverDevice(bob.did, signal)
    // Its signal is aborted from the beginning, so it fails as soon as its turn comes. Were it not
    // to wait, second would stand before first in the order.
    const waiting = second
      .recoverDevice(bob.did, AbortSignal.abort())
      .catch(() => order.push('second'))
    await deviceInUse() // time enough for one that does not wait
    order.push('first')
    // Ends the first enrolment with the signal it began with, which lets the waiting one go on.
    first.finishEnrollment(signal)
    await waiting
    expect(order).toEqual(['first', 'second'])
  })
})

describe('a saved account', () => {
  // Bob signs in after Alice, which leaves her saved with a device but not signed in.
  beforeEach(() => program.enroll(bob))

  it.each(['/v1/devices', '/v1/users/account-ik'])(
    'is passed over, and keeps its device, while %s does not answer',
    async (path) => {
      const fault = refuse(path)
      // What began before that, as the account was left, answers others who ask meanwhile.
      const check = () => program.login.accounts.checkSavedDevice(alice.did)
      await expect.poll(check, { timeout: 20_000 }).toBe('unconfirmed')
      expect(await program.login.signOut(program.identity)).toEqual({ kind: 'welcome' })
      expect(program.savedAccounts()).toEqual([alice.did])

      fault.lift()
      // Read before Alice signs in again; the same signer afterwards proves that her old device
      // was used and not replaced.
      const known = listedSigners(net, alice)
      await program.enroll(alice)
      expect([(await deviceInUse()).signerPub]).toEqual(known)
    },
  )

  it('stays saved without a device once it is revoked', async () => {
    revokeAccount(net, alice)
    // Null is a definite answer that the device is gone, unlike unconfirmed, after which it is
    // kept.
    expect(await program.login.accounts.checkSavedDevice(alice.did)).toBeNull()
    expect(await program.login.accounts.hasSavedDevice(alice.did)).toBe(false)
    expect(program.savedAccounts()).toEqual([alice.did, bob.did])
  })

  it.each<[string, string, () => unknown]>([
    [
      'its device has gone since the store confirmed it',
      'ERR_DEVICE_SESSION_CHANGED',
      () => program.login.device.clearDeviceSessionForDid(alice.did),
    ],
    [
      'it cannot be noted as the one that is signed in',
      'ERR_IDENTITY_PERSIST',
      () => {
        broken = 'auth.identity.v1'
        // Only the first write fails, so that the return to Bob can still write this key.
        heals = true
      },
    ],
  ])('is not switched to when %s: the other one stays signed in', async (_, code, spoil) => {
    const binding = await program.login.accounts.checkSavedDevice(alice.did)
    if (binding === null || binding === 'unconfirmed') throw new Error('not confirmed')
    // Comes between the confirmation and the switch, so the binding is already out of date when it
    // is used.
    await spoil()
    const change = program.login.switchAccount(program.identity, binding)
    await expect(change).rejects.toMatchObject({ code })
    expect([program.account(), (await deviceInUse()).did]).toEqual([bob.did, bob.did])

    await program.stop()
    const next = await startProgram(net, createMachine(program))
    expect(next.account()).toBe(bob.did)
  })

  const signOut = () => program.login.signOut(program.identity)
  async function switchToAlice(): Promise<void> {
    const binding = await program.login.accounts.checkSavedDevice(alice.did)
    if (binding === null || binding === 'unconfirmed') throw new Error('not confirmed')
    await program.login.switchAccount(program.identity, binding)
  }
  function makeRoom(): void {
    // Both have to go: with the last straw still set, the next write to that key would fill the
    // disk again.
    lastStraw = undefined
    isFull = false
  }

  it.each<[string, string, () => Promise<unknown>, boolean]>([
    ['stays signed in', 'auth.session.v1', signOut, true],
    ['stays signed out', 'device.session.current', signOut, false],
    ['stays signed in', 'device.session.current', switchToAlice, true],
  ])('%s at the next start too, as the disk fills up with %s', async (_, key, leave, stays) => {
    lastStraw = key
    const failure = await leave().catch((error) => error)
    expect(isDiskFull(failure)).toBe(true)
    const expected = stays ? bob.did : null
    expect(program.account()).toBe(expected)

    await program.stop()
    // Only after the stop, so that the program had no chance to repair its storage while it still
    // ran.
    makeRoom()
    const next = await startProgram(net, createMachine(program))
    expect([next.account(), next.savedAccounts()]).toEqual([expected, [alice.did, bob.did]])
  })

  it('is back once there is room, where the disk was too full to go on and to return', async () => {
    lastStraw = 'auth.identity.v1'
    await expect(switchToAlice()).rejects.toThrow('ERR_IDENTITY_PERSIST')
    expect(program.account()).toBeNull()
    makeRoom()
    // Nothing asks the program to return: the poll only watches, for up to 45 seconds, until it
    // has signed Bob in again by itself.
    await expect.poll(program.account, { timeout: 45_000 }).toBe(bob.did)
    expect((await deviceInUse()).did).toBe(bob.did)
  })

  it('follows an account that has removed this device, even if that cannot be noted', async () => {
    const { identity, login } = program
    const { accounts } = login
    // The removal is held in memory before it is written, so a failed write must not hide it from
    // the sign-in below.
    broken = 'desktop.device-removal.v1'
    await program.login.handleRevocation(identity, program.session(), 'deviceRemoved')
    await expect(program.enroll(alice)).rejects.toThrow('ERR_STALE_SESSION')

    broken = undefined
    await identity.transition({ select: accounts.selectAfterDeviceRemoval })
    // Alice takes over, and Bob's device is gone from this installation.
    expect([program.account(), await accounts.hasSavedDevice(bob.did)]).toEqual([alice.did, false])
  })
})

/*
 * Runs the whole program without a window against a network of its own, and follows accounts
 * through sign-in, sign-out, restart, failure and removal of the device. A restart is a new
 * program on a machine made from the first one; a program started without a machine stands for
 * another installation. Most checks compare three views: the account in use, the accounts saved
 * here, and the device that the network lists. Faults are put into the storage or the system and
 * taken away again to see what is left behind.
 */
import { createRemarkKey } from '@quorl/app-core/domains/identity/device'
import { createAccountSettings } from '@quorl/app-core/domains/identity/settings'
import { createSettingsGateway } from '@quorl/app-core/gateways'
import { createWallet, type PhoneAccount, type ServiceNetwork } from '@quorl/dev-network'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import {
  dropDevices,
  listedDevices,
} from '../../../../packages/app-core/src/domains/identity/device/testing/listed-devices.ts'
import { testNetwork } from '../../../../packages/app-core/src/gateways/testing/network.ts'
import { DEADLINE } from '../../../../test/headless/desk.ts'
import { createMachine } from '../../../../test/headless/machine.ts'
import { type Program, startProgram } from '../../../../test/headless/program.ts'

let net: ServiceNetwork
let alice: PhoneAccount
let bob: PhoneAccount

// A new network and new accounts for each test, so that no device listed by one test shows up in
// the next.
beforeEach(async () => {
  net = await testNetwork()
  alice = net.phone.createAccount()
  bob = net.phone.createAccount()
})

/** This installation, as the account's store lists it besides the phone. */
const deviceOf = (account: PhoneAccount) =>
  listedDevices(net, account)
    .map(({ deviceId }) => deviceId)
    .join()

/** Fails the changes of one preference until it is restored. */
function breakPreference(
  { storage: { preferences } }: Program,
  change: 'setString' | 'remove',
  broken: string,
) {
  // Taken before the spy is set, since a call through `preferences` would come back to the mock.
  // All keys but the broken one still reach this function, so the program fails at exactly one
  // place.
  const { [change]: work } = preferences
  return vi
    .spyOn(preferences, change)
    .mockImplementation((key: string, text = '') =>
      key === broken ? Promise.reject(new Error('ENOSPC')) : work(key, text),
    )
}

/** The next account to be signed in gets no place for its data. */
const breakAccountData = ({ system }: Program) =>
  vi.spyOn(system.systemLifecycle, 'onEvent').mockImplementationOnce(() => {
    throw new Error('no')
  })

describe('on the welcome page', () => {
  it('signs in by the phone, for this run and the next, until the user signs out', async () => {
    const first = await startProgram(net)
    expect(first.account()).toBeNull()
    await first.signIn(alice)
    expect(first.account()).toBe(alice.did)
    const device = deviceOf(alice)
    await first.stop()

    const second = await startProgram(net, createMachine(first))
    expect(second.account()).toBe(alice.did)
    expect(await second.login.signOut(second.identity)).toEqual({ kind: 'welcome' })
    expect([second.account(), second.savedAccounts()]).toEqual([null, []])
    await second.stop()

    const third = await startProgram(net, createMachine(first))
    expect(third.account()).toBeNull()
    await third.signIn(alice)
    // The same device id as before signing out: the device stays registered with the account, and
    // the next sign-in takes it up again instead of adding another.
    expect([third.account(), deviceOf(alice)]).toEqual([alice.did, device])
  })

  it('leaves nothing behind of a sign-in that fails, and takes its device up again', async () => {
    const program = await startProgram(net)
    const { storage } = program
    // Three places to fail, each one a later stage of the sign-in: storing the device, storing the
    // identity, opening the account's data. They are functions, so that a fault exists only during
    // its own round.
    const faults: Record<string, () => { mockRestore(): void }> = {
      device: () => breakPreference(program, 'setString', 'device.session.current'),
      identity: () => breakPreference(program, 'setString', 'auth.identity.v1'),
      data: () => breakAccountData(program),
    }
    const devices = new Set<string>()
    for (const [what, strike] of Object.entries(faults)) {
      const fault = strike()
      await expect(program.signIn(alice), what).rejects.toThrow('failed')
      fault.mockRestore()
      expect([program.account(), program.savedAccounts()], what).toEqual([null, []])
      // The set collects the device ids of all three failures. At the end it must hold a single
      // id, the one the successful sign-in uses, so no attempt has registered a further device.
      devices.add(deviceOf(alice))
      const keys = await storage.preferences.keysWithPrefix('')
      // Neither a session nor an identity may stay behind in the preferences, or the next start
      // could take the failed sign-in for a real one.
      expect(
        keys.filter((key) => /session|identity/.test(key)),
        what,
      ).toEqual([])
    }
    await program.signIn(alice)
    expect([program.account(), [...devices]]).toEqual([alice.did, [deviceOf(alice)]])
  })

  it('stays signed in when signing out cannot be stored', async () => {
    const program = await startProgram(net)
    await program.signIn(alice)
    // The identity is what the next start goes by. If it cannot be removed, the sign-out has to
    // fail as a whole: a user shown the welcome page would find the account open again after a
    // restart.
    const fault = breakPreference(program, 'remove', 'auth.identity.v1')
    await expect(program.login.signOut(program.identity)).rejects.toThrow('ENOSPC')
    fault.mockRestore()
    expect([program.account(), program.savedAccounts()]).toEqual([alice.did, [alice.did]])
    expect(await program.login.accounts.hasSavedDevice(alice.did)).toBe(true)
  })

  it('does not take an account for missing whose keys cannot be read', async () => {
    const first = await startProgram(net)
    await first.signIn(alice)
    await first.stop()

    const locked = createMachine(first)
    // Only this machine's secure storage is locked. The start must fail with an error instead of
    // showing the welcome page, and the last line proves that the account was there all along.
    vi.spyOn(locked.ports.storage.secureStorage, 'get').mockRejectedValue(new Error('locked'))
    await expect(startProgram(net, locked)).rejects.toThrow('ERR_IDENTITY_INITIALIZE')
    expect((await startProgram(net, createMachine(first))).account()).toBe(alice.did)
  })
})

it('rotates the signed prekey at a start, without a sign-in in between', async () => {
  const first = await startProgram(net)
  await first.enroll(alice)
  await first.stop()
  const rotation = `spk.lastrotate.v1.${deviceOf(alice)}`
  // Puts the last rotation a week back, 7 × 24 × 3,600,000 = 604,800,000 ms, while no program is
  // running. The next start reads it as its own note.
  first.disk.preferences.set(rotation, `${Date.now() - 7 * 24 * 3_600_000}`)

  await startProgram(net, createMachine(first))
  await vi.waitFor(() => {
    // The refresh runs in the background after the start, so the test polls the store. The prekey
    // with id 2 is the one that replaces the first.
    expect(listedDevices(net, alice)[0].bundle.signedPrekey).toMatchObject({ id: 2 })
  }, DEADLINE)
})

it("learns a wallet's chain from the account's other devices", async () => {
  const owner = net.phone.createAccount({ address: createWallet().address })
  const first = await startProgram(net)
  await first.enroll(owner)
  const blob = { walletIdentity: { version: 1, creationChain: 'BSC' } }
  // Writes the chain into the account's settings through the first program's store and remark key,
  // which is how a second device can come to read it.
  await createAccountSettings({
    ...createSettingsGateway(first.login.services.store),
    ...createRemarkKey(first.storage.secureStorage),
  }).updateAccountSettings(owner.did, () => ({ blob }))
  await first.stop()

  // Started without the first one's machine, so it knows the chain from the network or not at all.
  const second = await startProgram(net)
  const { accounts } = second.login
  const { context } = accounts
  const learnt = Promise.withResolvers<void>()
  // Subscribed before the sign-in, so that no change is missed. Changes that come without a chain
  // are passed over, and resolving more than once has no further effect.
  context.subscribeAuth(() => context.auth().creationChain && learnt.resolve())
  await second.enroll(owner)
  await learnt.promise
  expect(accounts.listAccounts()).toMatchObject([{ method: 'wallet', creationChain: 'BSC' }])
})

describe('beside another account', () => {
  it('signs in, and comes back to the first one when the user signs out', async () => {
    const program = await startProgram(net)
    await program.signIn(alice)
    await program.add(bob)
    expect([program.account(), program.savedAccounts()]).toEqual([bob.did, [alice.did, bob.did]])

    const onSelected = vi.fn()
    const signedOut = await program.login.signOut(program.identity, onSelected)
    expect(signedOut).toEqual({ kind: 'switched', did: alice.did })
    expect(onSelected).toHaveBeenCalledWith(alice.did)
    expect([program.account(), program.savedAccounts()]).toEqual([alice.did, [alice.did]])
  })

  it('comes back to the first one when the new one cannot be opened', async () => {
    const program = await startProgram(net)
    await program.signIn(alice)
    // Set after Alice has signed in, so the single failure falls on Bob's data. Alice's return has
    // to work without a second try.
    breakAccountData(program)
    await expect(program.add(bob)).rejects.toThrow('failed')
    expect([program.account(), program.savedAccounts()]).toEqual([alice.did, [alice.did]])
  })

  it('signs the same account in once more without leaving it', async () => {
    const program = await startProgram(net)
    await program.signIn(alice)
    // Both the local session and the listed device are compared, because a new registration would
    // change at least one of them.
    const before = [program.session(), deviceOf(alice)]
    await program.add(alice)
    expect([program.session(), deviceOf(alice)]).toEqual(before)
  })

  it('passes over an account that has removed this device', async () => {
    const program = await startProgram(net)
    await program.signIn(alice)
    await program.add(bob)
    // The network drops the device without telling the program, which has to find out for itself
    // when it looks for an account to return to.
    dropDevices(net, alice)
    expect(await program.login.signOut(program.identity)).toEqual({ kind: 'welcome' })
    // Alice stays in the list of saved accounts although her device is gone. Being saved and
    // having a usable device are two different things, and only the second lets the program switch
    // to her.
    expect([program.account(), program.savedAccounts()]).toEqual([null, [alice.did]])
    expect(await program.login.accounts.hasSavedDevice(alice.did)).toBe(false)
  })
})

describe('after the account has let this device go', () => {
  it('lets nobody sign in until the user has seen it, even after a restart', async () => {
    const first = await startProgram(net)
    await first.signIn(alice)
    const removed = deviceOf(alice)
    await first.login.handleRevocation(first.identity, first.session(), 'deviceRemoved')
    expect(first.account()).toBeNull()
    // The account is already null, yet Bob is refused as well: a removal the user has not seen
    // blocks every sign-in, not only that of the account concerned.
    await expect(first.signIn(bob)).rejects.toThrow('ERR_PAIR_ALREADY_AUTHENTICATED')
    await first.stop()

    const second = await startProgram(net, createMachine(first))
    const { identity, login } = second
    const { accounts } = login
    expect([second.account(), accounts.removedDevice()]).toEqual([null, alice.did])
    // This transition is the user's acknowledgement. It clears the note of the removal, and with
    // no other account left nobody is selected.
    await identity.transition({ select: accounts.selectAfterDeviceRemoval })
    expect([second.account(), accounts.removedDevice()]).toEqual([null, null])
    await second.signIn(alice)
    // A removed device is not taken up again, unlike after a sign-out; the account gets a new one.
    expect(deviceOf(alice)).not.toBe(removed)
  })
})

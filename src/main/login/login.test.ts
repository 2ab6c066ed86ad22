/*
 * Runs sign-in and sign-out as a whole, with the program's main-process services and a phone on a
 * service network started for the test. A phone scans the shown code, and the tests then compare
 * three places: the account in use, the list of saved accounts, and the devices that the network
 * keeps for the account. Faults are put into storage or into the opening of an account's data, to
 * see that a failed login is taken back.
 */
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { createPairLogin } from './index.ts'
import { createProfile, openNetwork, type Program, startProgram } from './testing/program.ts'

/**
 * Opened anew before each test, so devices and accounts do not carry over.
 */
let net: ServiceNetwork
let alice: PhoneAccount

beforeEach(async () => {
  net = await openNetwork()
  alice = net.phone.createAccount()
})

const authenticated = expect.objectContaining({ phase: 'authenticated' })
const failed = expect.objectContaining({ error: { code: 'ERR_PAIR_AUTHORIZATION' } })

/** As its store lists them, besides the phone. */
const devicesOf = ({ did }: PhoneAccount) =>
  [...(net.state.accounts.get(did)?.devices.keys() ?? [])].slice(1)

/** Fails the writes of one preference until it is restored. */
function breakPreference({ storage: { preferences } }: Program, broken: string) {
  // Taken before the spy is set: looked up inside the mock, it would be the mock itself and call
  // itself without end.
  const { setString } = preferences
  return vi
    .spyOn(preferences, 'setString')
    .mockImplementation((key, text) =>
      key === broken ? Promise.reject(new Error('ENOSPC')) : setString(key, text),
    )
}

describe('on the welcome page', () => {
  it('signs in by the phone, for this run and the next, until the user signs out', async () => {
    const profile = createProfile()
    const first = await startProgram(net, profile)
    expect([first.account(), await first.scan(alice)]).toEqual([null, authenticated])
    expect(first.account()).toBe(alice.did)
    await first.stop()

    const second = await startProgram(net, profile)
    expect(second.account()).toBe(alice.did)
    // No other account is saved, so signing out has none to go on with.
    expect(await second.signOut(second.identity)).toEqual({ kind: 'welcome' })
    expect([second.account(), second.savedAccounts()]).toEqual([null, []])
    await second.stop()

    const third = await startProgram(net, profile)
    expect([third.account(), await third.scan(alice)]).toEqual([null, authenticated])
    // The phone's own entry is cut off by devicesOf, so two sign-ins must have left one device
    // between them.
    expect(devicesOf(alice)).toHaveLength(1)
  })

  it('leaves nothing behind of a sign-in that fails, and takes its device up again', async () => {
    const program = await startProgram(net)
    const { attachConversations, storage } = program
    // Each entry breaks a later point of the same sign-in. They are functions so that a fault is
    // put in place only when its turn comes.
    const attempts: [string, () => { mockRestore(): void }][] = [
      [
        'the device cannot be taken into use',
        () => breakPreference(program, 'device.session.current'),
      ],
      ['the identity cannot be stored', () => breakPreference(program, 'auth.identity.v1')],
      [
        'the data cannot be opened',
        () => attachConversations.mockRejectedValueOnce(new Error('no')),
      ],
    ]
    for (const [reason, fail] of attempts) {
      const { mockRestore } = fail()
      expect(await program.scan(alice), reason).toEqual(failed)
      // Lifted before the next attempt, which would otherwise fail for the old reason and prove
      // nothing about its own.
      mockRestore()
      expect([program.account(), program.savedAccounts()], reason).toEqual([null, []])
      // The account list can look empty while single entries are still stored, so the names of the
      // stored keys are searched too.
      const keys = await storage.preferences.keysWithPrefix('')
      expect(
        keys.filter((key) => /session|identity/.test(key)),
        reason,
      ).toEqual([])
    }
    expect(await program.scan(alice)).toEqual(authenticated)
    // One device after three failed attempts and one that succeeded: a new device for each would
    // have given four.
    expect([program.account(), devicesOf(alice).length]).toEqual([alice.did, 1])
  })
})

describe('in the settings of another account', () => {
  /** Alice is signed in, and a code for others can be shown. */
  async function openSettings() {
    const program = await startProgram(net)
    await program.scan(alice)
    // Made for the session that is current, so Alice has to be signed in before this.
    const authorization = program.settingsAuthorization(program.identity, program.session())
    // A pair login of its own, apart from the one for the welcome page, because it carries the
    // authorization of the settings.
    const pairLogin = createPairLogin(program.pairing(program.identity, authorization))
    const scan = (phone: PhoneAccount) => program.scan(phone, pairLogin)
    return { program, scan }
  }

  it('adds an account, and comes back to the first one when the user signs out', async () => {
    const { program, scan } = await openSettings()
    const bob = net.phone.createAccount()
    expect(await scan(bob)).toEqual(authenticated)
    // Alice stays in the list when Bob becomes current; that is what signing out goes back to
    // below.
    expect([program.account(), program.savedAccounts()]).toEqual([bob.did, [alice.did, bob.did]])

    const onSelected = vi.fn()
    // With a callback given, the transition is also told to defer its invalidation.
    const signedOut = await program.signOut(program.identity, onSelected)
    expect(signedOut).toEqual({ kind: 'switched', did: alice.did })
    expect(onSelected).toHaveBeenCalledWith(alice.did)
    expect([program.account(), program.savedAccounts()]).toEqual([alice.did, [alice.did]])
  })

  it('comes back to the account from before when the new one cannot be opened', async () => {
    const { program, scan } = await openSettings()
    // Fails a single opening. Alice's is already done, so it hits the new account's, and opening
    // hers again on the way back works.
    program.attachConversations.mockRejectedValueOnce(new Error('no'))
    expect(await scan(net.phone.createAccount())).toEqual(failed)
    expect([program.account(), program.savedAccounts()]).toEqual([alice.did, [alice.did]])
  })

  it('signs the same account in again without leaving it', async () => {
    const { program, scan } = await openSettings()
    const session = program.session()
    expect(await scan(alice)).toEqual(authenticated)
    // The session is compared as a whole and not just by its account, so a switch away and back
    // that left a different session would be noticed.
    expect([program.session(), devicesOf(alice).length]).toEqual([session, 1])
  })
})

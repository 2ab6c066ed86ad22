/*
 * Ends a program in the middle of sign-ins, restores, key changes, sign-outs and removals, starts
 * it again from its disk, and checks the state it comes up in. A case is a list of preparing
 * steps, the one step to die in, and a check. `dieEverywhere` tries one fatal moment a round,
 * until a round lives to the end of its step. The rounds share one service network, so each brings
 * its own login and accounts, while the programs within a round follow one another on the disk of
 * the first.
 */
import { randomUUID } from 'node:crypto'
import type { DeviceSession, DeviceSessionManager } from '@quorl/app-core/domains/identity/device'
import { didHex } from '@quorl/app-core/lib'
import { newLogin, type PhoneAccount, type ServiceNetwork } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import {
  dropDevices,
  expectStoreAgrees,
  listedSigners,
} from '../../../../packages/app-core/src/domains/identity/device/testing/listed-devices.ts'
import { testNetwork } from '../../../../packages/app-core/src/gateways/testing/network.ts'
import { mortal } from '../../../../packages/app-core/src/storage/testing/life.ts'
import { createMachine, type Machine } from '../../../../test/headless/machine.ts'
import { type Program, startProgram } from '../../../../test/headless/program.ts'
import { createDesktopLoginRecovery } from '../../features/login/external/login-recovery.ts'
import { desktopRecoveryProfile } from '../../features/login/external/recovery-profile.ts'

/** Each case starts the program about a hundred times. */
const TIMEOUT_MS = 120_000

interface Scene {
  readonly net: ServiceNetwork
  readonly login: ReturnType<typeof newLogin>
  /** Whose login it is. */
  readonly alice: PhoneAccount
  readonly bob: PhoneAccount
}
type Step = (program: Program, scene: Scene) => unknown

/**
 * It never settles, so whatever waits for the first screen goes on waiting for the whole life of
 * the program.
 */
const never = new Promise<never>(() => {})

/** No message passes before the first screen, which is still being drawn. */
const start = (net: ServiceNetwork, machine: Machine) =>
  startProgram(net, machine, { firstScreen: never })

const signInAlice: Step = (program, { alice }) => program.enroll(alice)
const signInBob: Step = (program, { bob }) => program.enroll(bob)
/**
 * Plays the provider's part without a browser: the nonce made for the browser goes into the
 * phone's ID token, and `credential` takes that token back for the recovery. Nobody holds the
 * abort controller, so the signal cannot fire. A result without a session throws, which fails the
 * case instead of letting it pass with nothing restored.
 */
const restoreAlice: Step = async ({ login, identity, storage }, { net, login: google }) => {
  const profile = desktopRecoveryProfile(login.config)
  const { prepareBrowser } = createDesktopLoginRecovery({ storage, login, profile })
  const { nonce, credential } = prepareBrowser('google')
  const { signal } = new AbortController()
  const restored = await credential(net.phone.idToken(google, nonce)).recover({ signal })
  if (!restored || restored === 'need-password') throw new Error('the account is not found')
  await login.activate(identity, { saved: restored.identity, session: restored.session, signal })
}
const signOut: Step = ({ login, identity }) => login.signOut(identity)
const switchToBob: Step = (program, { bob }) => program.switchTo(bob)
/**
 * This changes the network only. The program is not told, so the step that follows meets a device
 * the account no longer lists.
 */
const dropAlicesDevice: Step = (_, { net, alice }) => dropDevices(net, alice)
const unlinkAlice: Step = (_, { net, alice }) => net.phone.unlink(alice)
const removeAlice: Step = ({ login }, { alice }) => login.accounts.removeIdentity(alice.did)
/**
 * The session is loaded when the step runs, not when the table of cases is built, so it belongs to
 * the account in use at that time. Without one the step throws, since a case that did no work
 * would prove nothing.
 */
const withDevice =
  (work: (device: DeviceSessionManager, session: DeviceSession) => Promise<unknown>): Step =>
  async ({ login: { device } }) => {
    const session = await device.loadDeviceSession()
    if (!session) throw new Error('no device is in use')
    await work(device, session)
  }
const learn =
  (cause: 'deviceRemoved' | 'accountRevoked'): Step =>
  (program) =>
    program.login.handleRevocation(program.identity, program.session(), cause)

/**
 * Lets the program die at each moment of `run` in turn: just before a write, and just after it, when
 * the request that follows has not left yet. `check` sees the program after its next start.
 */
async function dieEverywhere(
  prepare: readonly Step[],
  run: Step,
  check: (program: Program, scene: Scene, when: string) => Promise<void>,
): Promise<void> {
  const net = await testNetwork()
  let moment = 0
  // Two rounds go to each write: moments 0 and 1 are before and after write 0, moments 2 and 3
  // before and after write 1. The loop ends with the first round in which the work finishes before
  // death comes.
  for (let isOver = false; !isOver; moment++) {
    const login = newLogin('google', randomUUID())
    const [alice, bob] = [net.phone.createAccount(login), net.phone.createAccount()]
    const scene = { net, login, alice, bob }
    // The preparation runs on a machine without a `life`, so its writes are not among the fatal
    // ones. It is stopped before the next machine takes over its disk.
    const first = await start(net, createMachine())
    for (const step of prepare) await step(first, scene)
    await first.stop()

    const side = moment % 2 === 0 ? 'before' : 'after'
    const { life, death } = mortal(Math.floor(moment / 2), side)
    const machine = createMachine({ disk: first.disk, life })
    // The start is part of the race, so death may come during it as well as during `run`.
    const work = start(net, machine).then((dying) => run(dying, scene))
    // Death yields the name of the write, finished work yields undefined. Work that fails while
    // the program still lives rejects here and fails the test; a failure after death has no
    // effect, as the race is already decided.
    const write = await Promise.race([work.then(() => undefined), death])
    isOver = write === undefined
    // The last round is killed too, although its work is done, so even finished work has to
    // outlast an end without a proper stop.
    await machine.kill()

    const restarted = await start(net, createMachine(first))
    await check(restarted, scene, isOver ? 'at the end' : `killed ${side} writing ${write}`)
    await restarted.stop()
  }
  // Five rounds are the least: four deaths, around writes 0 and 1, and the round that lives. A
  // step with a single write would stop at 3 and fail here, so a step that hardly stores anything
  // cannot pass unnoticed.
  expect(moment).toBeGreaterThan(4)
}

/**
 * Whoever is signed in is saved and has a device that the store agrees with. And a device that the
 * store lists is not lost: the account's next sign-in leads to that very one.
 */
async function expectWhole(program: Program, { net, alice, bob }: Scene, when: string) {
  const { device } = program.login
  // With nobody signed in this is undefined, and then the next check demands that no device is in
  // use either.
  const current = [alice, bob].find(({ did }) => did === program.account())
  const inUse = await device.loadDeviceSession()
  expect(inUse?.did, when).toBe(current?.did)
  if (current) {
    expectStoreAgrees(net, current, inUse, when)
    expect(program.savedAccounts(), when).toContain(current.did)
  }
  for (const account of [alice, bob]) {
    // Read before `enroll` below, which may itself add a device to the list.
    const known = listedSigners(net, account)
    const saved = await device.deviceSessionForDid(account.did)
    // A saved device that the store does not list is let pass here; only one that both sides know
    // has to match.
    if (saved && known.includes(saved.signerPub)) expectStoreAgrees(net, account, saved, when)
    await program.enroll(account)
    expectStoreAgrees(net, account, await device.loadDeviceSession(), when)
    // The list must be the same as before the sign-in: a second device beside the known one would
    // mean that the first was lost. With nothing listed before, a new registration is what should
    // happen, and there is nothing to compare.
    if (known.length > 0) expect(listedSigners(net, account), when).toEqual(known)
  }
}

/**
 * Looks at the names of the keys in both stores, joined into one text, and not at their values.
 */
const expectNoKeys = ({ disk }: Program, { alice }: Scene, beginning: string, when: string) =>
  expect([...disk.secrets.keys(), ...disk.preferences.keys()].join(), when).not.toContain(
    beginning + didHex(alice.did),
  )

// The order of the preparing steps matters, because the account enrolled last is the one in use.
// After `[signInBob, signInAlice]` it is Alice who signs out or is switched away from, and Bob who
// is left.
it.each<[string, Step[], Step]>([
  ['the first registration', [], signInAlice],
  ['the registration of a second account', [signInBob], signInAlice],
  [
    'a registration in place of a dropped device',
    [signInAlice, signInBob, dropAlicesDevice],
    signInAlice,
  ],
  ['a restore by a provider', [], restoreAlice],
  ['a restore in place of a removed device', [signInAlice, signOut, unlinkAlice], restoreAlice],
  [
    'the rotation of the signed prekey',
    [signInAlice],
    withDevice((device, session) => device.rotateSpk(session)),
  ],
  [
    'an exchange of one-time prekeys',
    [signInAlice],
    withDevice((device, session) => device.replaceOpksOnce(session)),
  ],
  ['a top-up', [signInAlice], withDevice((device, session) => device.topUpOpksIfNeeded(session))],
  ['signing out', [signInAlice], signOut],
  ['signing out with another account left', [signInBob, signInAlice], signOut],
  ['coming back', [signInAlice, signOut], signInAlice],
  ['coming back beside another account', [signInBob, signInAlice, signOut], signInAlice],
  ['switching', [signInBob, signInAlice], switchToBob],
  ['leaving a revoked account', [signInAlice], learn('accountRevoked')],
])(
  'is a whole device or none, wherever the program dies in %s',
  (_, prepare, run) => dieEverywhere(prepare, run, expectWhole),
  TIMEOUT_MS,
)

it(
  'keeps an account saved until nothing of it is left, wherever the program dies in removing it',
  () =>
    dieEverywhere([signInAlice, signInBob], removeAlice, async (program, scene, when) => {
      const { did } = scene.alice
      const keys = [...program.disk.secrets.keys()].join()
      // As long as the account still counts as having a saved device, its remark key must be there
      // too. An account that can be opened but has lost this key would be half removed.
      if (await program.login.accounts.hasSavedDevice(did)) {
        expect(keys, when).toContain(`remark.pdk.${didHex(did)}`)
      }
      await removeAlice(program, scene) // does nothing for an account that is no longer saved
      // No key may name the account in any way after the second attempt, wherever the first one
      // broke off.
      expectNoKeys(program, scene, '', when)
      expect([program.account(), program.savedAccounts()], when).toEqual([
        scene.bob.did,
        [scene.bob.did],
      ])
    }),
  TIMEOUT_MS,
)

it(
  'forgets the keys of a removed device, wherever the program dies in doing so',
  () =>
    dieEverywhere(
      [signInAlice, dropAlicesDevice],
      learn('deviceRemoved'),
      async (program, scene, when) => {
        const { identity, login } = program
        const { accounts } = login
        // Where it died before it could note the removal, it learns of it again.
        if (program.account() !== null) await learn('deviceRemoved')(program, scene)
        expect(accounts.removedDevice(), when).toBe(scene.alice.did)
        expectNoKeys(program, scene, 'device.session.v1.', when)
        // The user's acknowledgement comes first, because `expectWhole` signs both accounts in,
        // and a sign-in is refused while a removal is still to be seen.
        await identity.transition({ select: accounts.selectAfterDeviceRemoval })
        await expectWhole(program, scene, when)
      },
    ),
  TIMEOUT_MS,
)

import { didHex } from '@quorl/app-core/lib'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import { testNetwork } from '../../../../packages/app-core/src/gateways/testing/network.ts'
import {
  createDisk,
  type Disk,
  dropDevices,
  expectStoreAgrees,
  immortal,
  type Life,
  listedSigners,
  mortal,
  storageOn,
} from '../../../../test/headless/index.ts'
import { cleanupOf, createProgram, type Program, startProgram } from './testing/program.ts'

/** Each case starts the program about a hundred times. */
const TIMEOUT_MS = 120_000

interface Scene {
  readonly net: ServiceNetwork
  readonly disk: Disk
  readonly alice: PhoneAccount
  readonly bob: PhoneAccount
}
type Step = (program: Program, scene: Scene) => unknown

const on = (disk: Disk, life: Life = immortal) => ({
  storage: storageOn(disk, life),
  cleanup: cleanupOf,
})

const pairAlice: Step = (program, { alice }) => program.pair(alice)
const pairBob: Step = (program, { bob }) => program.pair(bob)
const signOut: Step = (program) => program.signOut(program.identity)
const dropAlicesDevice: Step = (_, { net, alice }) => dropDevices(net, alice)
const removeAlice: Step = ({ accounts }, { alice }) => accounts.removeIdentity(alice.did)
const rotate: Step = async ({ device }) => {
  const session = await device.loadDeviceSession()
  if (!session) throw new Error('no device is in use')
  await device.rotateSpk(session)
}
const learn =
  (cause: 'deviceRemoved' | 'accountRevoked'): Step =>
  (program) =>
    program.handleRevocation(program.identity, program.session(), cause)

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
  for (let isOver = false; !isOver; moment++) {
    const disk = createDisk()
    const scene = { net, disk, alice: net.phone.createAccount(), bob: net.phone.createAccount() }
    const first = await startProgram(net, on(disk))
    for (const step of prepare) await step(first, scene)
    await first.stop()

    const side = moment % 2 === 0 ? 'before' : 'after'
    const { life, death, kill } = mortal(Math.floor(moment / 2), side)
    const dying = createProgram(net, on(disk, life))
    const work = dying.identity.initialize().then(() => run(dying, scene))
    const write = await Promise.race([work.then(() => undefined), death])
    isOver = write === undefined
    kill()

    const restarted = await startProgram(net, on(disk))
    await check(restarted, scene, isOver ? 'at the end' : `killed ${side} writing ${write}`)
    await restarted.stop()
  }
  expect(moment).toBeGreaterThan(4)
}

/**
 * Whoever is signed in is saved and has a device that the store agrees with. And a device that the
 * store lists is not lost: the account's next sign-in leads to that very one.
 */
async function expectWhole(program: Program, { net, alice, bob }: Scene, when: string) {
  const { device } = program
  const current = [alice, bob].find(({ did }) => did === program.account())
  const inUse = await device.loadDeviceSession()
  expect(inUse?.did, when).toBe(current?.did)
  if (current) {
    expectStoreAgrees(net, current, inUse, when)
    expect(program.savedAccounts(), when).toContain(current.did)
  }
  for (const account of [alice, bob]) {
    const known = listedSigners(net, account)
    await program.pair(account)
    expectStoreAgrees(net, account, await device.loadDeviceSession(), when)
    if (known.length > 0) expect(listedSigners(net, account), when).toEqual(known)
  }
}

const expectNoSecrets = ({ disk, alice }: Scene, key: string, when: string) =>
  expect([...disk.secrets.keys()].join(), when).not.toContain(key + didHex(alice.did))

it.each<[string, Step[], Step]>([
  ['the first registration', [], pairAlice],
  ['the registration of a second account', [pairBob], pairAlice],
  [
    'a registration in place of a dropped device',
    [pairAlice, pairBob, dropAlicesDevice],
    pairAlice,
  ],
  ['the rotation of the signed prekey', [pairAlice], rotate],
  ['signing out', [pairAlice], signOut],
  ['signing out with another account left', [pairBob, pairAlice], signOut],
  ['coming back', [pairAlice, signOut], pairAlice],
  ['coming back beside another account', [pairBob, pairAlice, signOut], pairAlice],
  ['switching', [pairBob, pairAlice], (program, { bob }) => program.switchTo(bob)],
  ['leaving a revoked account', [pairAlice], learn('accountRevoked')],
])(
  'is a whole device or none, wherever the program dies in %s',
  (_, prepare, run) => dieEverywhere(prepare, run, expectWhole),
  TIMEOUT_MS,
)

it(
  'keeps an account saved until nothing of it is left, wherever the program dies in removing it',
  () =>
    dieEverywhere([pairAlice, pairBob], removeAlice, async (program, scene, when) => {
      await removeAlice(program, scene) // does nothing for an account that is no longer saved
      expectNoSecrets(scene, '', when)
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
      [pairAlice, dropAlicesDevice],
      learn('deviceRemoved'),
      async (program, scene, when) => {
        const { accounts, identity } = program
        // Where it died before it could note the removal, it learns of it again.
        if (program.account() !== null) await learn('deviceRemoved')(program, scene)
        expect(accounts.removedDevice(), when).toBe(scene.alice.did)
        expectNoSecrets(scene, 'device.session.v1.', when)
        await identity.transition({ select: accounts.selectAfterDeviceRemoval })
        await expectWhole(program, scene, when)
      },
    ),
  TIMEOUT_MS,
)

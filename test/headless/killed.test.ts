import type { DeviceSession } from '@quorl/app-core/domains/identity/device'
import { type PhoneAccount, startServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished } from 'vitest'
import {
  createDisk,
  expectStoreAgrees,
  type Installation,
  install,
  listedSigners,
  mortal,
} from './index.ts'

/** Each of them runs the program a dozen times. */
const TIMEOUT_MS = 120_000

type Accounts = readonly [PhoneAccount, PhoneAccount]
type Step = (desk: Installation, accounts: Accounts) => Promise<unknown>

const nothing: Step = async () => {}
const signIn: Step = (desk, [alice]) => desk.signIn(alice)
const signInOther: Step = (desk, [, bob]) => desk.signIn(bob)
const signOut: Step = (desk) => desk.lifecycle.signOutCurrentIdentity()
const both =
  (first: Step, second: Step): Step =>
  async (desk, accounts) => {
    await first(desk, accounts)
    await second(desk, accounts)
  }

const withDevice =
  (work: (desk: Installation['device'], session: DeviceSession) => Promise<unknown>): Step =>
  async ({ device }) => {
    const session = await device.loadDeviceSession()
    if (!session) throw new Error('no device is in use')
    await work(device, session)
  }

/**
 * Lets the process die before each of its writes in turn. Afterwards an account is signed in with
 * its device, or neither; and a sign-in leads to one device that the store and the installation
 * agree on. Unless the account was to be forgotten, that is the device the store knew already.
 */
async function dieEverywhere(prepare: Step, run: Step, forgets = false): Promise<void> {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const accounts: Accounts = [net.phone.createAccount(), net.phone.createAccount()]
  const diskBefore = createDisk()
  const first = install(net, { disk: diskBefore })
  await prepare(first, accounts)
  const { waku } = first
  const accountsBefore = structuredClone(net.state.accounts)

  for (let writes = 0, isOver = false; !isOver; writes++) {
    for (const [did, account] of structuredClone(accountsBefore)) {
      net.state.accounts.set(did, account)
    }
    const disk = structuredClone(diskBefore)
    const { life, death } = mortal(writes)
    const dying = install(net, { disk, life, waku })
    const work = dying.lifecycle.hydrateAuth().then(() => run(dying, accounts))
    const killedBefore = await Promise.race([work.then(() => 'the end'), death])
    isOver = killedBefore === 'the end'

    const desk = install(net, { disk, waku })
    await desk.lifecycle.hydrateAuth()
    const session = await desk.device.loadDeviceSession()
    expect(session?.did ?? '', `killed before ${killedBefore}`).toBe(desk.context.auth().did)
    for (const account of accounts) {
      const { did } = account
      const known = listedSigners(net, account)
      if (!(await desk.device.hasDeviceSession(did))) await desk.signIn(account)
      expectStoreAgrees(net, account, await desk.device.deviceSessionForDid(did))
      if (known.length > 0 && !forgets) expect(listedSigners(net, account)).toEqual(known)
    }
  }
}

it.each<[string, Step, Step]>([
  ['registration', nothing, signIn],
  ['the registration of a second account', signInOther, signIn],
  ['the rotation of the signed prekey', signIn, withDevice((desk, it) => desk.rotateSpk(it))],
  ['an exchange of one-time prekeys', signIn, withDevice((desk, it) => desk.replaceOpksOnce(it))],
  ['a top-up', signIn, withDevice((desk, it) => desk.topUpOpksIfNeeded(it))],
  ['signing out', signIn, signOut],
  ['signing out with another account left', both(signInOther, signIn), signOut],
  ['coming back', both(signIn, signOut), signIn],
  [
    'switching',
    both(signInOther, signIn),
    (desk, [, bob]) => desk.storing(() => desk.lifecycle.switchIdentity(bob.did)),
  ],
])(
  'is a whole device or none, wherever the process dies in %s',
  (_, prepare, run) => dieEverywhere(prepare, run),
  TIMEOUT_MS,
)

it.each<[string, Step]>([
  ['the signed-in account', (desk, [alice]) => desk.lifecycle.removeIdentity(alice.did)],
  ['another account', (desk, [, bob]) => desk.lifecycle.removeIdentity(bob.did)],
])(
  'is a whole device or none, wherever the process dies in removing %s',
  (_, remove) => dieEverywhere(both(signInOther, signIn), remove, true),
  TIMEOUT_MS,
)

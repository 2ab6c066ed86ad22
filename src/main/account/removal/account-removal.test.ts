/*
 * Plays an account's loss of this device, or of itself, against a simulated network, and checks
 * when the program leaves and when it stays. Each test signs in, changes the server's side or puts
 * a fault in front of a path, then brings the window back or sends a text to set off the check.
 * Leaving needs a clear answer; errors and odd replies must not sign anybody out.
 */
import { expect, it } from 'vitest'
import {
  chatWith,
  connected,
  eventually,
  openNetwork,
  signedIn,
} from '../../../../test/headless/chats.ts'
import type { Desk } from '../../../../test/headless/desk.ts'
import { createMachine } from '../../../../test/headless/machine.ts'
import { startProgram } from '../../../../test/headless/program.ts'

/**
 * The user comes back to the window, which looks whether the account still has this device. Who comes
 * back while it looks already learns what that look finds.
 */
const comeBackUntil = ({ window }: Desk, check: () => void) =>
  eventually(() => {
    // The window is turned away first, so that every attempt is a new return to it.
    window.turn(false)
    window.turn(true)
    check()
  })

/**
 * While the owner is not ready the expression is false, not null, so a program still busy with
 * leaving does not pass.
 */
const hasLeft = (desk: Desk) => () => expect(desk.owner.ready && desk.account()).toBeNull()

it('leaves an account that has removed this device, also while its texts wait', async () => {
  const net = await openNetwork()
  const { desk, phone, did } = await signedIn(net)
  const chat = await chatWith(desk, net.phone.createAccount().did)
  // With the push cut the text stays unsent, and leaving must not wait for it.
  net.faults.on({ push: true }, 'cut')
  await chat.write('hello')
  net.phone.unlink(phone)
  await comeBackUntil(desk, hasLeft(desk))
  expect(desk.login.accounts.removedDevice()).toBe(did)
  expect([...desk.disk.secrets.keys()].join()).not.toContain('device.session.v1.')

  await desk.stop()
  // A new program on the same machine: it must still know which account removed the device, and
  // must not sign in again.
  const again = await startProgram(net, createMachine(desk))
  expect([again.account(), again.login.accounts.removedDevice()]).toEqual([null, did])
})

it('leaves an account that exists no more, as soon as a text is refused for it', async () => {
  const net = await openNetwork()
  const { desk, phone, did } = await signedIn(net)
  const chat = await chatWith(desk, net.phone.createAccount().did)
  net.phone.revoke(phone)
  await chat.write('hello')
  await eventually(hasLeft(desk))
  const { accounts } = desk.login
  // Unlike a removed device, a revoked account is not reported by `removedDevice`. It stays in the
  // list of saved accounts, but without a device to return with.
  expect([accounts.removedDevice(), desk.savedAccounts()]).toEqual([null, [did]])
  expect(await accounts.hasSavedDevice(did)).toBe(false)
})

it.each([
  ['is down', { status: 503, code: 'ERR_SERVER' }],
  ['is hidden behind the page of a network', { body: '<html>' }],
  ['has lost the account', { reply: () => ({}) }],
])('stays with its account while its store %s', async (_, trouble) => {
  const net = await openNetwork()
  const { desk, did } = await signedIn(net)
  // Both paths are disturbed for this account, and the smaller count of hits has to exceed zero,
  // so the check has met trouble on each of them before the test goes on.
  const faults = ['/v1/devices', '/v1/users/account-ik'].map((path) =>
    net.faults.on({ path, account: did }, trouble),
  )
  const hits = () => faults.map((fault) => fault.hits)
  await comeBackUntil(desk, () => expect(Math.min(...hits())).toBeGreaterThan(0))
  const { checkSavedDevice } = desk.login.accounts
  expect(await checkSavedDevice(did)).toBe('unconfirmed')
  for (const fault of faults) fault.lift()
  await eventually(async () => expect(await checkSavedDevice(did)).toMatchObject({ did }))
  expect(desk.account()).toBe(did)
})

it('stays with an account whose store has not heard of this device everywhere', async () => {
  const net = await openNetwork()
  const { desk, did } = await signedIn(net)
  const reply = () => ({ devices: [] })
  // Only the first answer leaves the device out; later ones name it again, as when one machine of
  // the store lags behind.
  const behind = net.faults.on({ path: '/v1/devices', account: did, times: 1 }, { reply })
  await comeBackUntil(desk, () => expect(behind.hits).toBe(1))
  // A delay of zero changes nothing but counts requests. It is set after the first answer, so a
  // hit proves that a second look was taken before the account was kept.
  const asked = net.faults.on({ path: '/v1/devices', account: did }, { delay: 0 })
  await eventually(() => expect(asked.hits).toBeGreaterThan(0))
  await connected(desk)
  expect([desk.account(), desk.login.accounts.removedDevice()]).toEqual([did, null])
})

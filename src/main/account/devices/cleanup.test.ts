/*
 * Removes a saved account from a headless program and compares what is left on its disk with what
 * was there before. In each test another account is enrolled last, because removeIdentity throws
 * for the one that is signed in. One test gives the account a full history first, two make a step
 * of the removal fail and then repeat the call on the same running program, and the last leaves
 * traces of two devices. A removal that fails has to leave the account in the saved list, so that
 * it can be asked for again.
 */
import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { bytesToHex, didKey, groupAddr, hexToBytes } from '@quorl/app-core/lib'
import type { PhoneAccount } from '@quorl/dev-network'
import { expect, it, onTestFinished, vi } from 'vitest'
import { dropDevices } from '../../../../packages/app-core/src/domains/identity/device/testing/listed-devices.ts'
import { testNetwork } from '../../../../packages/app-core/src/gateways/testing/network.ts'
import { immortal, type Life } from '../../../../packages/app-core/src/storage/testing/life.ts'
import { connected, eventually, openNetwork, signedIn } from '../../../../test/headless/chats.ts'
import type { Desk } from '../../../../test/headless/desk.ts'
import {
  found,
  groupsOf,
  join as joinGroup,
  type Member,
  managementOf,
} from '../../../../test/headless/groups.ts'
import { createMachine } from '../../../../test/headless/machine.ts'
import { startProgram } from '../../../../test/headless/program.ts'
import { overhear } from '../../../../test/headless/secrets.ts'
import { installDesktopLog } from '../../desktop/log/index.ts'

/**
 * The installation has keys of its own. Whoever the account is in a privacy group it is again after
 * the next sign-in, and then goes on with its numbers.
 */
const KEPT = /^(auth\.accounts|desktop\.waku|install|relay\.records)\.|^chat\.seq\.v1\.\w{64}$/

/**
 * Yields the hex form with which the cursor, clock and tag keys of a conversation end.
 */
const addressOf = ({ groupId }: Member) => bytesToHex(groupAddr(hexToBytes(groupId)))

/**
 * Joins both stores, since an account has keys in each of them and a removal has to reach both.
 */
const keysOn = ({ disk }: Pick<Desk, 'disk'>) => [
  ...disk.secrets.keys(),
  ...disk.preferences.keys(),
]

it('leaves nothing of an account that has lived here, and all of the others', async () => {
  const net = await testNetwork({ routed: true, now: () => Date.now() })
  const { desk, phone: alice } = await signedIn(net)
  const { desk: peer, did: peerDid } = await signedIn(net)
  for (const kind of ['group', 'privacy'] as const) {
    const group = await found(desk, kind)
    await managementOf(group, kind).announce('We meet on Monday')
    const member = await joinGroup(group, peer, kind)
    member.write('hello')
    await group.shows('hello')
    const lent = { epoch: 99, key: new Uint8Array(32) }
    const { keys } = groupsOf(desk).services
    await keys.lendGroupKey(alice.did, group.groupId, lent, peerDid)
  }
  // A group that Alice and later Bob join on the same desk. Its keys by address then belong to two
  // accounts, so removing Alice must spare them.
  const common = await found(peer, 'privacy')
  // Asks for the account when it is called, so the second call waits for Bob's cursor and not for
  // Alice's. Without that cursor conversationKeys would count the address as Alice's alone, and
  // the shared keys would go with her.
  const readCommon = async () => {
    const member = await joinGroup(common, desk, 'privacy')
    member.look()
    common.write('Who is there?')
    const tag = `push.devtag.v1.${addressOf(common)}`
    const cursor = `chat.cursor.v1.${didKey(desk.data().accountDid)}.${addressOf(common)}`
    await eventually(() => expect(keysOn(desk)).toEqual(expect.arrayContaining([tag, cursor])))
  }
  await readCommon()
  const { messages } = desk.core()

  const club = await found(peer, 'group')
  const former = await joinGroup(club, desk, 'group')
  club.write('hello')
  await former.shows('hello')
  await messages.syncOffline({ afterCurrent: true })
  // Alice must be cut off before she is removed from the club. Waiting for a hit proves that the
  // reconnect has run into the cut; she then learns of her removal through refresh, which leaves a
  // group.ownRemoval.v1. key to clear.
  const outage = net.faults.on({ path: '/v1/messages', account: alice.did }, 'cut')
  await messages.reconnect()
  await eventually(() => expect(outage.hits).toBeGreaterThan(0))
  await managementOf(club, 'group').remove(former)
  await eventually(async () => {
    await former.refresh()
    expect(keysOn(desk).join()).toContain('group.ownRemoval.v1.')
  })
  outage.lift()
  messages.sendMessage(messages.addConversation(peerDid), 'hello')
  await desk.data().myProfile.setNickname('Alice')

  const bob = net.phone.createAccount()
  await desk.login.signOut(desk.identity)
  // Taken before Bob exists, so what is in here is Alice's or the installation's. The check for a
  // session key keeps the later comparison from passing on a history that never came about.
  const before = keysOn(desk)
  expect(before.join()).toContain('dr.session.v1.')
  await desk.enroll(alice)
  await desk.enroll(bob)
  await readCommon()
  // Whatever has been added since must survive. The routes are left out because they are shared by
  // the peers of all accounts and can't be counted as Bob's.
  const isBobs = (key: string) => !before.includes(key) && !key.startsWith('swarm.route.')
  const bobs = keysOn(desk).filter(isBobs)
  const clearLog = vi.fn(async () => {})
  installDesktopLog({ trace() {}, clear: clearLog })
  onTestFinished(() => installDesktopLog())
  expect(await desk.login.accounts.removeIdentity(alice.did)).toBe('ok')

  // Of the old keys that KEPT doesn't cover, exactly two may remain: the clock and the tag of the
  // common group, which Bob's cursor still names. Alice's own cursor for the same group must be
  // gone.
  const left = keysOn(desk).filter((key) => before.includes(key) && !KEPT.test(key))
  const ofCommon = ['chat.hlc.v1.', 'push.devtag.v1.'].map((key) => key + addressOf(common))
  expect(left.sort()).toEqual(ofCommon)
  expect(keysOn(desk)).toEqual(expect.arrayContaining(bobs))
  expect(readdirSync(desk.disk.databases).join()).not.toContain(didKey(alice.did))
  expect(desk.savedAccounts()).toEqual([bob.did])
  expect(clearLog).toHaveBeenCalledOnce()
})

it('finishes what it has begun, and lets nobody into the account until then', async () => {
  const net = await openNetwork()
  const machine = createMachine()
  const { createSqlDriver } = machine.ports
  let isBroken = true
  // Has to be replaced before the program starts with these ports. The flag is read at each
  // removal of a database, so changing it later mends the running program without a restart.
  machine.ports.createSqlDriver = () => {
    const driver = createSqlDriver()
    const remove = (name: string) =>
      isBroken ? Promise.reject(new Error('EBUSY')) : driver.remove(name)
    return { ...driver, remove }
  }
  const program = await startProgram(net, machine)
  const { accounts } = program.login
  const [alice, bob] = [net.phone.createAccount(), net.phone.createAccount()]
  const mediaOf = ({ did }: PhoneAccount) => join(program.disk.media, didKey(did))
  for (const account of [alice, bob]) {
    await program.enroll(account)
    mkdirSync(mediaOf(account), { recursive: true })
  }
  // The error comes before the list of accounts is rewritten, so Alice is still listed and can be
  // removed again. Her device is already gone, though: checkSavedDevice answers null, and
  // switchIdentity would answer 'no-session'.
  await expect(accounts.removeIdentity(alice.did)).rejects.toThrow('ERR_ACCOUNT_CLEANUP')
  expect(program.savedAccounts()).toEqual([alice.did, bob.did])
  expect(await accounts.checkSavedDevice(alice.did)).toBeNull()
  // Its file is of no use to anybody without the key.
  expect(program.disk.secrets.has(`sqlcipher.key.${didKey(alice.did)}`)).toBe(true)

  isBroken = false
  expect(await accounts.removeIdentity(alice.did)).toBe('ok')
  expect([program.savedAccounts(), existsSync(mediaOf(alice)), existsSync(mediaOf(bob))]).toEqual([
    [bob.did],
    false,
    true,
  ])
})

it('touches nothing more of an account once one thing of it cannot be removed', async () => {
  const net = await openNetwork()
  let isFull = true
  // Refuses writes to keys that begin with 'ann-key.' and lets the others through, so one single
  // step of the removal fails while the rest could succeed.
  const write: Life['write'] = (key, make) =>
    isFull && key.startsWith('ann-key.') ? Promise.reject(new Error('ENOSPC')) : make()
  const program = await startProgram(net, createMachine({ life: { ...immortal, write } }))
  const { accounts } = program.login
  const [alice, bob] = [net.phone.createAccount(), net.phone.createAccount()]
  await program.enroll(alice)
  await program.enroll(bob)
  const name = didKey(alice.did)
  // Two groups that exist only as key names. groupIdsOf takes the part after the last dot, here
  // '0101…' and '0202…' with 32 characters each, and needs no database for it.
  for (const group of ['01', '02']) {
    program.disk.secrets.set(`groupkeys.${name}.${group.repeat(16)}`, 'a key')
  }
  // A database that nobody can open any more keeps nothing from being found.
  program.disk.secrets.set(`sqlcipher.key.${name}`, 'damaged')
  const left = () => keysOn(program).filter((key) => key.includes(name))
  const before = left()

  const { text } = overhear()
  await expect(accounts.removeIdentity(alice.did)).rejects.toThrow('ERR_ACCOUNT_CLEANUP')
  // The core logs that clearing the group key ring failed and that it continues. The removal must
  // still end in an error, and the next line shows that not one key with Alice's name has gone.
  expect(text()).toContain('清群钥环失败(继续)')
  expect([left(), program.savedAccounts()]).toEqual([before, [alice.did, bob.did]])

  isFull = false
  expect(await accounts.removeIdentity(alice.did)).toBe('ok')
  expect([left(), program.savedAccounts()]).toEqual([[], [bob.did]])
})

it('finds what earlier devices of the account have left', async () => {
  const net = await openNetwork()
  const { desk, phone: alice } = await signedIn(net)
  const { did: peerDid } = await signedIn(net)
  const sessions = () => [...desk.disk.secrets.keys()].filter((key) => key.startsWith('dr.session'))
  // Waits until the message is sent or delivered, as sessions counted earlier might miss the one
  // that this message needs.
  const writeTo = async () => {
    await connected(desk)
    const { messages } = desk.core()
    const chat = messages.addConversation(peerDid)
    messages.sendMessage(chat, 'hello')
    await expect
      .poll(() => messages.getConversation(chat)?.messages.at(-1)?.status, { timeout: 45_000 })
      .toMatch(/sent|delivered/)
  }
  await writeTo()
  const first = sessions().length
  await desk.login.signOut(desk.identity)
  dropDevices(net, alice)
  await desk.enroll(alice) // as another device
  await writeTo()
  // More sessions than before means that those of the dropped device still lie beside the new
  // ones. Without this the test would not show that a removal finds both.
  expect(sessions().length).toBeGreaterThan(first)

  await desk.enroll(net.phone.createAccount())
  await desk.login.accounts.removeIdentity(alice.did)
  // Holds for the whole store, since the account enrolled last has written to nobody.
  expect(sessions()).toEqual([])
})

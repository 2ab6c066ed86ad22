import { existsSync } from 'node:fs'
import { createRemarkKey } from '@quorl/app-core/domains/identity/device'
import { didKey } from '@quorl/app-core/lib'
import { type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { beforeAll, expect, it } from 'vitest'
import {
  expectStoreAgrees,
  listedSigners,
} from '../../packages/app-core/src/domains/identity/device/testing/listed-devices.ts'
import { testNetwork } from '../../packages/app-core/src/gateways/testing/network.ts'
import { createMachine } from './machine.ts'
import { type Program, startProgram } from './program.ts'

let net: ServiceNetwork
beforeAll(async () => {
  net = await startServiceNetwork()
  return net.close
})

const stateOf = async (program: Program) => ({
  did: program.account(),
  device: await program.login.device.loadDeviceSession(),
  saved: program.savedAccounts(),
})

async function restart(program: Program): Promise<Program> {
  await program.stop()
  return startProgram(net, createMachine(program))
}

it('makes a place for databases only with an account, or those of an earlier version had none', async () => {
  const desk = await startProgram(net)
  expect(existsSync(desk.disk.databases)).toBe(false)
  await desk.enroll(net.phone.createAccount())
  expect(existsSync(desk.disk.databases)).toBe(true)
})

it('is signed in by a phone, and stays so', async () => {
  const desk = await startProgram(net)
  const account = net.phone.createAccount()
  await desk.signIn(account)

  const device = await desk.login.device.loadDeviceSession()
  expectStoreAgrees(net, account, device)
  const { did } = account
  const again = await restart(desk)
  // One-time prekeys come and go while the program runs.
  const opks = expect.any(Array)
  expect(await stateOf(again)).toEqual({ did, device: { ...device, opks }, saved: [did] })
  expect(await createRemarkKey(again.storage.secureStorage).loadRemarkPdk(did)).toHaveLength(32)
})

it('is signed in by a phone although its clock is ten minutes behind', async () => {
  const late = await testNetwork({ routed: true, now: () => Date.now() + 600_000 })
  const program = await startProgram(late)
  // A phone would refuse that code. By now the relays have told the time.
  await expect(program.signInByCode(() => {})).rejects.toThrow('expired')
  await program.signIn(late.phone.createAccount())
  expect(program.account()).not.toBeNull()
})

it('is one of several devices of an account', async () => {
  const account = net.phone.createAccount()
  const desks = [await startProgram(net), await startProgram(net)]
  const signers: unknown[] = []
  for (const { enroll, login } of desks) {
    await enroll(account)
    signers.push((await login.device.loadDeviceSession())?.signerPub)
  }
  expect(listedSigners(net, account)).toEqual(signers)
  const { device } = desks[0].login
  const session = await device.loadDeviceSession()
  expect(session && (await device.selfDeviceState(session))).toBe('registered')
})

it('leaves an account for the next one, and comes back as the same device', async () => {
  const [alice, bob] = [net.phone.createAccount(), net.phone.createAccount()]
  const first = await startProgram(net)
  await first.enroll(bob)
  await first.enroll(alice)
  const { device } = await stateOf(first)

  expect(await first.login.signOut(first.identity)).toEqual({ kind: 'switched', did: bob.did })
  const second = await restart(first)
  expect(await stateOf(second)).toMatchObject({ did: bob.did, saved: [bob.did] })
  expect(await second.login.signOut(second.identity)).toEqual({ kind: 'welcome' })
  const third = await restart(second)
  expect(await stateOf(third)).toEqual({ did: null, device: null, saved: [] })

  await third.signIn(alice)
  expect((await stateOf(third)).device).toEqual(device)
  expectStoreAgrees(net, alice, device)
})

it('lets an account in whose stored device is damaged', async () => {
  const account = net.phone.createAccount()
  const key = `device.session.v1.${didKey(account.did)}`
  const first = await startProgram(net)
  await first.enroll(account)
  await first.login.signOut(first.identity)
  const damaged = first.disk.secrets.get(key)?.slice(0, -9) ?? ''
  await first.stop()
  first.disk.secrets.set(key, damaged)

  const again = await startProgram(net, createMachine(first))
  expect(await again.login.device.deviceSessionForDid(account.did)).toBeNull()
  await again.enroll(account)
  const { device } = await stateOf(again)
  expect(device).toEqual(JSON.parse(again.disk.secrets.get(key) ?? ''))
  expectStoreAgrees(net, account, device)
})

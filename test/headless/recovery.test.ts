import { inspect } from 'node:util'
import { bytesToHex } from '@quorl/app-core/lib'
import { type PhoneAccount, type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest'
import { install } from './index.ts'
import { appleUser, googleUser, type Person, walletOwner } from './people.ts'

let net: ServiceNetwork
beforeAll(async () => {
  net = await startServiceNetwork()
  return net.close
})

const devicesOf = ({ did }: PhoneAccount) =>
  [...(net.state.accounts.get(did)?.devices.values() ?? [])]
    .filter(({ revoked }) => !revoked)
    .map(({ signerPub }) => signerPub)

/** The backup of the person who came last. */
const lastBackup = () => [...net.state.backups.values()].at(-1)

async function restored(desk: ReturnType<typeof install>, person: Person, password?: string) {
  const result = await person.restore(desk, password)
  if (result === null || result === 'revoked') throw new Error(`not restored: ${result}`)
  return result
}

describe.each([
  ['Google', googleUser],
  ['Apple', appleUser],
  ['a wallet', walletOwner],
])('an account of %s', (_, create) => {
  it('comes back on a new installation, which can then let another in', async () => {
    const password = '正确的马'
    const person = create(net, { password })
    const { account } = person
    const [desk, laptop] = [install(net), install(net)]
    await expect(person.restore(desk)).rejects.toBeInstanceOf(desk.recovery.NeedPasswordError)
    await expect(person.restore(desk, 'wrong')).rejects.toThrow('需要两步验证密码')
    expect(devicesOf(account)).toHaveLength(1)

    const { did, session } = await restored(desk, person, password)
    await desk.enter(session, { did })
    const second = await laptop.signInByCode((qr) => person.letIn(desk, qr, password))
    expect([did, second.did]).toEqual([account.did, account.did])
    expect(devicesOf(account).slice(1)).toEqual([session.signerPub, second.signerPub])
    const key = await desk.remarkKey.loadRemarkPdk(did)
    expect(key).toHaveLength(32)
    expect(await laptop.remarkKey.loadRemarkPdk(did)).toEqual(key)
  })

  it('comes back without a password where it has none', async () => {
    const person = create(net)
    expect((await restored(install(net), person)).did).toBe(person.account.did)
  })

  it('is gone when it was revoked, and so is its backup', async () => {
    const { account, restore } = create(net, { password: 'p', hint: 'h' })
    Object.assign(net.state.accounts.get(account.did) ?? {}, { revoked: true })
    expect(await restore(install(net), 'p')).toBe('revoked')
    const hint = { hintEnc: '', enabled: false }
    expect(lastBackup()).toEqual({ blobs: undefined, hint })
    expect(await restore(install(net), 'p')).toBeNull()
  })

  it('keeps its backup when the store merely does not know it', async () => {
    const person = create(net)
    net.state.accounts.delete(person.account.did)
    await expect(person.restore(install(net))).rejects.toThrow('ERR_ACCOUNT_UNCONFIRMED')
    expect(lastBackup()?.blobs).toBeDefined()
  })
})

it('asks a wallet to sign again only before something is deleted', async () => {
  const { account, signed, restore } = walletOwner(net)
  await restore(install(net))
  expect(signed).toEqual([expect.stringContaining('already been created')])
  Object.assign(net.state.accounts.get(account.did) ?? {}, { revoked: true })
  await restore(install(net))
  expect(signed.slice(1)).toEqual([signed[0], expect.stringContaining('encrypted communication')])
})

it('says that an account is revoked although its backup cannot be deleted yet', async () => {
  const { account, restore } = googleUser(net)
  Object.assign(net.state.accounts.get(account.did) ?? {}, { revoked: true })
  const fault = net.faults.on({ path: '/v1/backup/delete', times: 1 }, { code: 'ERR_SERVER' })
  expect([await restore(install(net)), fault.hits]).toEqual(['revoked', 1])
  expect(await restore(install(net))).toBe('revoked')
  expect(await restore(install(net))).toBeNull()
})

it('asks the nodes for nothing unless there is a backup, and needs two of them', async () => {
  const { restore } = googleUser(net)
  const refuse = (node: number) =>
    net.faults.on({ path: `/t/${node}/v2/recover` }, { code: 'ERR_SERVER', status: 500 })
  const first = refuse(1)
  expect(await restore(install(net))).toMatchObject({ did: expect.any(String) })
  expect(first.hits).toBe(1)
  const second = refuse(2)
  await expect(restore(install(net))).rejects.toThrow('仅取回 1/2')

  net.state.backups.clear()
  expect([await restore(install(net)), first.hits]).toEqual([null, 2])
  first.lift()
  second.lift()
})

it('comes back as the device that it was', async () => {
  const person = googleUser(net)
  const desk = install(net)
  const { did, session } = await restored(desk, person)
  await desk.enter(session, { did })
  await desk.lifecycle.signOutCurrentIdentity()
  expect((await restored(desk, person)).session).toEqual(session)
  expect(devicesOf(person.account)).toHaveLength(2)
})

it('gives the old device up only once the new one is registered', async () => {
  const person = googleUser(net)
  const desk = install(net)
  const { did, session } = await restored(desk, person)
  await desk.enter(session, { did })

  const publish = { path: '/v1/devices/publish', account: did, times: 1 }
  net.faults.on(publish, { code: 'ERR_SERVER', status: 500 })
  await restored(desk, person)
  expect(devicesOf(person.account).slice(1)).toEqual([session.signerPub])
  const next = await restored(desk, person)
  expect(devicesOf(person.account).slice(1)).toEqual([next.session.signerPub])
})

it('says nothing of its secrets, whatever happens', async () => {
  const said: unknown[] = []
  for (const level of ['log', 'warn', 'error'] as const) {
    const spy = vi.spyOn(console, level).mockImplementation((...words) => void said.push(words))
    onTestFinished(() => spy.mockRestore())
  }
  const password = 'correct horse'
  const person = walletOwner(net, { password })
  const user = googleUser(net, { password })
  const desk = install(net)
  for (const { restore } of [person, user]) {
    said.push(await restore(desk, 'wrong horse').catch((error) => error))
    net.faults.on({ path: '/v1/devices/publish', times: 1 }, { code: 'ERR_SERVER' })
    net.faults.on({ path: '/v1/backup/get', times: 1 }, { code: 'ERR_SERVER' })
    said.push(await restore(desk, password).catch((error) => error))
  }
  const { did, session } = await restored(desk, user, password)
  await desk.enter(session, { did })

  const { signerSk, ikSk, spkSk, opks } = session
  const text = inspect(said, { depth: Number.POSITIVE_INFINITY })
  const secrets = [
    signerSk,
    ikSk,
    spkSk,
    ...opks.map(({ sk }) => sk),
    ...desk.disk.secrets.values(),
  ]
  const keys = [person, user].map(({ account }) => bytesToHex(account.ik.secretKey))
  for (const secret of [...secrets, ...keys, 'horse', 'eyJ']) expect(text).not.toContain(secret)
  expect(text).toContain('[recover-wallet]')
})

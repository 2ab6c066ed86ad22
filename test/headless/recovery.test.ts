import { bytesToHex } from '@quorl/app-core/lib'
import { type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { beforeAll, describe, expect, it, vi } from 'vitest'
import {
  expectStoreAgrees,
  listedSigners,
  revokeAccount,
} from '../../packages/app-core/src/domains/identity/device/testing/listed-devices.ts'
import { createMachine } from './machine.ts'
import { appleUser, googleUser, type Person, walletOwner } from './people.ts'
import { type RecoveringProgram, startRecovering } from './recovery.ts'
import { overhear } from './secrets.ts'

let net: ServiceNetwork
beforeAll(async () => {
  net = await startServiceNetwork()
  return net.close
})

/** The backup of the person who came last. */
const lastBackup = () => [...net.state.backups.values()].at(-1)

async function restored(desk: RecoveringProgram, person: Person, password?: string) {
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
    const [desk, laptop] = [await startRecovering(net), await startRecovering(net)]
    await expect(person.restore(desk)).rejects.toBeInstanceOf(desk.recovery.NeedPasswordError)
    await expect(person.restore(desk, 'wrong')).rejects.toThrow('需要两步验证密码')
    expect(listedSigners(net, account)).toEqual([])

    const first = await restored(desk, person, password)
    await desk.enter(first)
    await laptop.letIn((qr) => person.endorse(desk, qr, password))
    const second = await laptop.device.loadDeviceSession()
    const { did, session } = first
    expect([did, laptop.account()]).toEqual([account.did, account.did])
    expect(listedSigners(net, account)).toEqual([session.signerPub, second?.signerPub])
    const key = await desk.remarkKey.loadRemarkPdk(did)
    expect(key).toHaveLength(32)
    expect(await laptop.remarkKey.loadRemarkPdk(did)).toEqual(key)
  })

  it('comes back without a password where it has none', async () => {
    const person = create(net)
    expect((await restored(await startRecovering(net), person)).did).toBe(person.account.did)
  })

  it.each(['', 'horse'])('needs no share that is damaged: password "%s"', async (password) => {
    const person = create(net, { password })
    const [damaged] = [...net.state.shares].slice(-3)
    damaged[1][1] ^= 1
    const desk = await startRecovering(net)
    if (password) {
      await expect(person.restore(desk)).rejects.toBeInstanceOf(desk.recovery.NeedPasswordError)
    }
    expect((await restored(desk, person, password)).did).toBe(person.account.did)
  })

  it('is gone when it was revoked, and so is its backup', async () => {
    const { account, restore } = create(net, { password: 'p', hint: 'h' })
    revokeAccount(net, account)
    expect(await restore(await startRecovering(net), 'p')).toBe('revoked')
    const hint = { hintEnc: '', enabled: false }
    expect(lastBackup()).toEqual({ blobs: undefined, hint })
    expect(await restore(await startRecovering(net), 'p')).toBeNull()
  })

  it.each<[string, (did: string) => unknown]>([
    ['merely does not know it', (did) => net.state.accounts.delete(did)],
    [
      'calls it revoked under another key',
      (did) => {
        const stranger = { revoked: true, ik: net.phone.createAccount().ik.publicKey }
        Object.assign(net.state.accounts.get(did) ?? {}, stranger)
      },
    ],
  ])('keeps its backup when the store %s', async (_, mislead) => {
    const person = create(net)
    mislead(person.account.did)
    await expect(person.restore(await startRecovering(net))).rejects.toThrow(
      'ERR_ACCOUNT_UNCONFIRMED',
    )
    expect(lastBackup()?.blobs).toBeDefined()
  })
})

it('asks a wallet to sign again only before something is deleted', async () => {
  const { account, signed, restore } = walletOwner(net)
  await restore(await startRecovering(net))
  expect(signed).toEqual([expect.stringContaining('already been created')])
  revokeAccount(net, account)
  await restore(await startRecovering(net))
  expect(signed.slice(1)).toEqual([signed[0], expect.stringContaining('encrypted communication')])
})

it('says that an account is revoked although its backup cannot be deleted yet', async () => {
  const { account, restore } = googleUser(net)
  revokeAccount(net, account)
  const fault = net.faults.on({ path: '/v1/backup/delete', times: 1 }, { code: 'ERR_SERVER' })
  expect([await restore(await startRecovering(net)), fault.hits]).toEqual(['revoked', 1])
  expect(await restore(await startRecovering(net))).toBe('revoked')
  expect(await restore(await startRecovering(net))).toBeNull()
})

it('asks the nodes for nothing unless there is a backup, and needs two of them', async () => {
  const { restore } = googleUser(net)
  const refuse = (node: number) =>
    net.faults.on({ path: `/t/${node}/v2/recover` }, { code: 'ERR_SERVER', status: 500 })
  const first = refuse(1)
  expect(await restore(await startRecovering(net))).toMatchObject({ did: expect.any(String) })
  expect(first.hits).toBe(1)
  const second = refuse(2)
  await expect(restore(await startRecovering(net))).rejects.toThrow('仅取回 1/2')

  net.state.backups.clear()
  expect([await restore(await startRecovering(net)), first.hits]).toEqual([null, 2])
  first.lift()
  second.lift()
})

it('comes back as the device that it was', async () => {
  const person = googleUser(net)
  const desk = await startRecovering(net)
  const first = await restored(desk, person)
  const { session } = first
  await desk.enter(first)
  await desk.login.signOut(desk.identity)
  expect((await restored(desk, person)).session).toEqual(session)
  expectStoreAgrees(net, person.account, session)
})

it('gives the old device up only once the new one is registered', async () => {
  const person = googleUser(net)
  const desk = await startRecovering(net)
  const first = await restored(desk, person)
  const { did, session } = first
  await desk.enter(first)

  const publish = { path: '/v1/devices/publish', account: did, times: 1 }
  net.faults.on(publish, { code: 'ERR_SERVER', status: 500 })
  await restored(desk, person)
  expect(listedSigners(net, person.account)).toEqual([session.signerPub])
  const next = await restored(desk, person)
  expect(listedSigners(net, person.account)).toEqual([next.session.signerPub])
})

it('takes up the new device that the store has registered, although it was never saved', async () => {
  const person = googleUser(net)
  const desk = await startRecovering(net)
  const first = await restored(desk, person)
  const old = first.session
  await desk.enter(first)
  await desk.login.signOut(desk.identity)
  net.phone.unlink(person.account)
  const { session } = await restored(desk, person)
  await desk.stop()

  const restarted = await startRecovering(net, createMachine(desk))
  const again = await restored(restarted, person)
  await restarted.enter(again)
  expect(again.session).toEqual(session)
  expectStoreAgrees(net, person.account, session)
  expect([...desk.disk.secrets, ...desk.disk.preferences].join()).not.toContain(old.deviceId)
})

it('vouches for nobody without its backup', async () => {
  const person = walletOwner(net)
  net.state.backups.clear()
  const desk = await startRecovering(net)
  const laptop = await startRecovering(net)
  await expect(laptop.letIn((qr) => person.endorse(desk, qr))).rejects.toThrow(
    'store 无该身份的加密备份（GetBackup 未命中）',
  )
})

it('says so when no threshold node is known, before a wallet is asked', async () => {
  const services = { ...net.services, thresholdNodes: [] }
  const desk = await startRecovering({ ...net, services })
  const { recoverWalletSession, recoverWalletIdentity } = desk.recovery
  const wallet = { address: `0x${'c4'.repeat(20)}`, web3SignChallenge: vi.fn() }
  await expect(recoverWalletSession(wallet)).rejects.toThrow('未配置门限网络，无法登录')
  await expect(recoverWalletIdentity(wallet)).rejects.toThrow('未配置门限节点，无法恢复')
  expect(wallet.web3SignChallenge).not.toHaveBeenCalled()
})

it('says nothing of its secrets, whatever happens', async () => {
  const { said, text, expectNoSecrets } = overhear()
  const password = 'correct horse'
  const person = walletOwner(net, { password })
  const user = googleUser(net, { password })
  const desk = await startRecovering(net)
  for (const { restore } of [person, user]) {
    said.push(await restore(desk, 'wrong horse').catch((error) => error))
    net.faults.on({ path: '/v1/devices/publish', times: 1 }, { code: 'ERR_SERVER' })
    net.faults.on({ path: '/v1/backup/get', times: 1 }, { code: 'ERR_SERVER' })
    said.push(await restore(desk, password).catch((error) => error))
  }
  await desk.enter(await restored(desk, user, password))

  const keys = [person, user].map(({ account }) => bytesToHex(account.ik.secretKey))
  expectNoSecrets(desk.disk, [...keys, 'horse', 'eyJ'])
  expect(text()).toContain('[recover-wallet]')
})

/*
 * Drives the profile service through its gateways against a test network, and judges it by the
 * network's state and by which requests went out. Each test gets its own network and signed-in
 * account from `publisher`, so nothing carries over. Faults registered on a path make requests
 * fail or run code first, and their `hits` are the request counts that the tests assert.
 */
import type { Fault, ServiceNetwork } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import { createNameGateway, createProfileGateway } from '../../../gateways/index.ts'
import { testNetwork } from '../../../gateways/testing/network.ts'
import { signIn } from '../../../gateways/testing/signed-in.ts'
import { createProfileService } from './index.ts'

/**
 * The version of the writes here; `NOW + 1` stands for a device that was faster.
 */
const NOW = Date.now()
const photo = `avatar/${'0a'.repeat(32)}`

async function publisher() {
  const net = await testNetwork()
  const { store, clock, json, loadDeviceSession, account } = signIn(net)
  const baseUrl = net.services.nameBaseUrl
  const service = createProfileService({
    ...createNameGateway({ ...clock, ...json, baseUrl, loadDeviceSession }),
    ...createProfileGateway(store),
  })
  const { did } = account
  // Looked up again at each call, so it shows the profile as it is then, and undefined before the
  // first write.
  const published = () => net.state.accounts.get(did)?.profile
  return { ...service, net, did, published }
}

it('claims, keeps, changes and releases a username, whatever is remembered of it here', async () => {
  const { net, did, setUsernameOnNs } = await publisher()
  const names = () => [...net.state.names.values()].map(({ name }) => name)

  expect(await setUsernameOnNs(did, undefined, ' @Ann ')).toEqual({ ok: true })
  expect(names()).toEqual(['Ann'])
  // With all three verbs refused, a write that goes out fails and is counted, and an answer of ok
  // proves that none did.
  const writes = ['claim', 'rename', 'release'].map((verb) =>
    net.faults.on({ path: `/v1/username/${verb}` }, { status: 409, code: 'ERR_IN_COOLDOWN' }),
  )
  // The name service says "Ann", which outweighs the remembered "other": nothing to write. "ann"
  // differs by case alone, yet counts as a change and goes out as the one rename.
  expect(await setUsernameOnNs(did, 'other', 'Ann')).toEqual({ ok: true })
  expect(await setUsernameOnNs(did, undefined, 'ann')).toEqual({ ok: false, reason: 'cooldown' })
  expect(writes.map(({ hits }) => hits)).toEqual([0, 1, 0])
  for (const write of writes) write.lift()

  // The first call releases the name. The second trims to an empty text, finds no name present and
  // writes nothing.
  expect(await setUsernameOnNs(did, undefined, '')).toEqual({ ok: true })
  expect(await setUsernameOnNs(did, undefined, ' ')).toEqual({ ok: true })
  expect(names()).toEqual([])
})

const [put, get] = ['/v1/profile/put', '/v1/profile/get']
/** Where a connection breaks, the same request goes out again at once. */
const BOTH = { path: put, times: 2 }

function writeElsewhere({ state }: ServiceNetwork, did: string): void {
  const account = state.accounts.get(did)
  if (account) account.profile = { nickname: 'x', version: String(NOW + 1) }
}

// Each row gives the case, the expected error text (empty for success), the number of put
// requests, and the fault to arrange.
it.each<[string, string, number, (net: ServiceNetwork, did: string) => Fault]>([
  ['the answer is lost', '', 2, ({ faults }) => faults.on(BOTH, 'cut-after-applying')],
  [
    'the store is away for a moment',
    '',
    2,
    ({ faults }) => faults.on({ path: put, times: 1 }, { status: 503, code: 'ERR_SERVER' }),
  ],
  [
    'the store refuses it',
    'a fault',
    1,
    ({ faults }) => faults.on({ path: put }, { status: 400, code: 'ERR_BAD_REQUEST' }),
  ],
  [
    'another device is faster',
    '其他设备已有更新的头像资料',
    2,
    (net, did) => {
      // Runs when the service reads back after its cut write: it finds `NOW + 1` above its own
      // version and gives up instead of retrying.
      net.faults.on({ path: get }, { before: () => writeElsewhere(net, did) })
      return net.faults.on(BOTH, 'cut')
    },
  ],
])('knows what became of an avatar when %s', async (_, failure, requests, arrange) => {
  const { net, did, pushAvatarProfileWithRetry, published } = await publisher()
  const fault = arrange(net, did)
  // Changes nothing, but counts the puts that the first fault leaves alone. With one 503 that
  // makes 1 + 1 = 2.
  const sound = net.faults.on({ path: put }, { before() {} })
  const fields = { nickname: 'a', avatarRef: photo }

  const saved = pushAvatarProfileWithRetry(did, fields, NOW, () => true)
  if (failure) await expect(saved).rejects.toThrow(failure)
  else {
    expect(await saved).toEqual({ ok: true, version: NOW })
    expect(published()).toMatchObject({ nickname: 'a', avatarUrl: photo, version: String(NOW) })
  }
  expect(fault.hits + sound.hits).toBe(requests)
})

it('sends no avatar again for an account that was left meanwhile', async () => {
  const { net, did, pushAvatarProfileWithRetry, published } = await publisher()
  const fault = net.faults.on({ path: put }, { status: 503, code: 'ERR_SERVER' })
  const check = net.faults.on({ path: get }, { before() {} })
  // Turns false with the first read-back, so the switch falls between the failed write and its
  // retry.
  const isCurrent = () => check.hits === 0
  const saved = pushAvatarProfileWithRetry(did, { avatarRef: photo }, NOW, isCurrent)
  await expect(saved).rejects.toThrow('头像保存时身份已切换')
  expect([fault.hits, published()]).toEqual([1, undefined])
})

it('does not take a nickname from the name service that the store has no more', async () => {
  const { net, did, pushProfile, fetchMyProfileFromServer } = await publisher()
  const old = (card: object) => ({ ...card, nickname: 'old' })
  net.faults.on({ path: '/v1/resolve' }, { reply: old })
  await pushProfile(did, { nickname: ' ', avatarRef: photo }, NOW)
  // `toEqual` passes over undefined fields, so this holds only if the nickname is absent. The
  // empty username comes from a card that names none.
  expect(await fetchMyProfileFromServer(did)).toEqual({
    username: '',
    avatarRef: photo,
    version: NOW,
  })
})

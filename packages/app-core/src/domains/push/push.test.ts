/*
 * Runs the binding and the token codec together against a test network, covering renewal,
 * refusals, the lasting device tag and input that the codec rejects. The device helper signs an
 * account in, keeps stored values in a Map, and exposes a phone object whose token and clock can
 * be changed between two registrations. Overriding a single port makes one chosen step fail.
 */
import { generateGroupIdentity, openSealedBox, randomBytes, sealToBox } from '@quorl/crypto-app-sdk'
import { expect, it } from 'vitest'
import { createPushGateway } from '../../gateways/index.ts'
import { testNetwork } from '../../gateways/testing/network.ts'
import { signIn } from '../../gateways/testing/signed-in.ts'
import { b64ToBytes, bytesToHex, hexToBytes } from '../../lib/index.ts'
import { createPrivacyPushBinding, createPushTokenCodec, type PrivacyPushPorts } from './index.ts'

const codec = createPushTokenCodec({ sealToBox })
const groupId = 'ab'.repeat(16)
const DAY_MS = 86_400_000

/** A device that a push service reaches, as a member of one group. */
async function device(ports: Partial<PrivacyPushPorts> = {}) {
  const net = await testNetwork()
  const { store, session } = signIn(net)
  const gk = generateGroupIdentity()
  const stored = new Map<string, unknown>()
  const now = Date.now()
  const phone = { token: 'apns:1', now }
  // The overrides are spread last, so they also replace what the gateway and the codec bring, such
  // as putPushBind.
  const binding = createPrivacyPushBinding({
    ...createPushGateway(store),
    ...codec,
    kvGet: async (key) => stored.get(key) ?? null,
    kvSet: async (key, value) => void stored.set(key, value),
    randomBytes,
    now: () => phone.now,
    getGk: async () => gk,
    acquireToken: async () => phone,
    resolveHomeHint: async () => '7',
    getDeviceId: async () => session.deviceId,
    ...ports,
  })
  const register = () => binding.registerPrivacyBind(session.did, groupId)
  // The same calculation as in bind for a first version, from the same starting time.
  return { ...binding, net, session, stored, phone, register, ver: Math.floor(now / 1000) }
}

it('has the device woken for a group, and renews that in time', async () => {
  const { net, session, phone, register, ver } = await device()
  const bound = { ok: true, skipped: false }
  expect(await register()).toEqual({ ...bound, ver })
  expect(await register()).toEqual({ ok: true, skipped: true, ver })
  // A new token alone calls for a new binding, although the old one has its full 30 days left.
  phone.token = 'apns:2'
  expect(await register()).toEqual({ ...bound, ver: ver + 1 })
  // Four of the 30 days remain, which is more than the three at which renewal starts.
  phone.now += 26 * DAY_MS
  expect(await register()).toMatchObject({ skipped: true })
  // Now at day 28: two days remain, so the binding is renewed with the next version even though
  // token and key are unchanged.
  phone.now += 2 * DAY_MS
  expect(await register()).toEqual({ ...bound, ver: ver + 2 })

  const [{ encToken, homeHint }] = net.state.pushBinds.values()
  const sealed = b64ToBytes(String(encToken))
  expect([codec.readEncTokenKeyId(sealed), homeHint]).toEqual([1, '7'])
  // The box begins after the four bytes of the key id.
  const opened = bytesToHex(openSealedBox(net.state.pushKey, sealed.subarray(4)))
  const token = bytesToHex(new TextEncoder().encode('apns:2'))
  // Cutting 7 characters removes the "did:vq:" prefix. The rest checks the order inside the box:
  // account, device, token.
  expect(opened).toBe(session.did.slice(7) + session.deviceId + token)
})

it.each<[string, boolean, Partial<PrivacyPushPorts>]>([
  ['无本地 gk', false, { getGk: async () => null }],
  ['无可用推送通道', true, { acquireToken: async () => null }],
  ['取推送公钥或 home 分片句柄失败:x', true, { resolveHomeHint: () => Promise.reject('x') }],
  ['home_hint 为空', true, { resolveHomeHint: async () => '' }],
  ['取不到本机 device_id', false, { getDeviceId: async () => null }],
  ['封装 enc_token 失败', false, { getDeviceId: async () => 'ab' }],
  ['写入隐私群绑定失败:x', true, { putPushBind: () => Promise.reject('x') }],
])('says why a group cannot wake the device: %s', async (why, retryable, ports) => {
  const { register, net } = await device(ports)
  expect(await register()).toEqual({ ok: false, reason: expect.stringContaining(why), retryable })
  // Whatever the refusal, the network must hold no binding afterwards.
  expect(net.state.pushBinds.size).toBe(0)
})

it.each([
  ['as it was stored', 'AB'.repeat(16), true],
  ['anew where the stored one is damaged', 'ab'.repeat(15), false],
  ['anew', undefined, false],
])('names the device in a group %s, and for good', async (_, before, isKept) => {
  const { devTagFor, stored } = await device()
  const key = `push.devtag.v1.${'c'.repeat(64)}`
  if (before) stored.set(key, before)
  // Three lookups at once, the first in upper case, must agree on one tag even where it has yet to
  // be drawn.
  const [tag, ...others] = await Promise.all(
    ['C', 'c', 'c'].map((digit) => devTagFor(digit.repeat(64))),
  )
  expect(others).toEqual([tag, tag])
  expect(hexToBytes(String(stored.get(key)))).toEqual(tag)
  // A valid tag is not written back, so its upper-case spelling survives. The damaged one has 30
  // digits instead of 32 and is overwritten.
  expect(stored.get(key) === before).toBe(isKept)
})

it.each([
  ['key_id 不合法', { keyId: 2 ** 32 }],
  ['推送公钥长度错(需 32B,实为 31B)', { pubkey: new Uint8Array(31) }],
  ['设备 token 为空', { token: '' }],
  ['DID 不是 16B:"did:vq:ab"', { did: 'did:vq:ab' }],
  ['device_id 不是 16B:""', { deviceId: '' }],
])('seals no token that would wake nobody: %s', (why, wrong) => {
  const device = { did: `did:vq:${groupId}`, deviceId: groupId }
  const input = { keyId: 258, pubkey: new Uint8Array(32).fill(9), token: 't', ...device }
  // The unchanged input has to pass first, so that the error below can come from nothing but the
  // one field replaced.
  expect(codec.buildEncToken(input).subarray(0, 4)).toEqual(Uint8Array.of(0, 0, 1, 2))
  expect(() => codec.buildEncToken({ ...input, ...wrong })).toThrow(why)
})

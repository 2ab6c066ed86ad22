/*
 * Tests the pairing data from both ends: the exact text that the encoder writes and what the
 * decoder makes of it, then a table of inputs that the decoder must refuse.
 */
import { expect, it } from 'vitest'
import { decodePairData, encodePairAppData } from './index.ts'

const did = `did:vq:${'0a'.repeat(16)}`
const address = `0x${'aB'.repeat(20)}`
const recoveryKey = { pdk: 'a'.repeat(64), signature: 'b'.repeat(128) }

it('tells how an account signs in, in a fixed order', () => {
  const identity = { method: 'wallet', owner: address, creationChain: 'BSC' } as const
  const text = encodePairAppData(did, identity, recoveryKey)
  expect(text).toBe(
    `{"v":1,"did":"${did}","method":"wallet","owner":"${address}","creationChain":"BSC",` +
      `"recoveryKey":{"pdk":"${recoveryKey.pdk}","signature":"${recoveryKey.signature}"}}`,
  )
  // The account is given in upper case and with another method name, yet it matches, because only
  // the hex body counts.
  expect(decodePairData(text, did.replace('vq', 'vorlink').toUpperCase())).toEqual({
    identity,
    recoveryKey,
  })
  expect(decodePairData(undefined, did)).toEqual({ identity: null })
})

it.each([
  ['{', '不是有效 JSON'],
  ['[]', '格式无效'],
  ['null', '格式无效'],
  [{ v: '1' }, '版本或 DID 不匹配'],
  [{ did: `did:vq:${'0b'.repeat(16)}` }, '版本或 DID 不匹配'],
  [{ method: 'restore' }, '登录方式无效'],
  [{ owner: ' ' }, 'owner 无效'],
  [{ owner: `${'a'.repeat(320)}@b.c` }, 'owner 无效'],
  [{ owner: 'a@b' }, '邮箱无效'],
  [{ owner: 'a@b@c.d' }, '邮箱无效'],
  [{ owner: 'a@b.c', walletId: 'okx' }, '字段与登录方式不匹配'],
  [{ method: 'wallet' }, '钱包地址无效'],
  [{ method: 'wallet', owner: address.slice(1) }, '钱包地址无效'],
  [{ method: 'wallet', owner: address, walletId: 'other' }, '钱包类型无效'],
  [{ method: 'wallet', owner: address, creationChain: 'eth' }, '创建链无效'],
  [{ recoveryKey: null }, '配对恢复凭据格式无效'],
  [{ recoveryKey: { ...recoveryKey, pdk: 'A'.repeat(64) } }, '配对恢复凭据格式无效'],
])('refuses %j', (data, why) => {
  // Strings go in as they are; an object overrides members of an otherwise valid Google record, so
  // each such row has one cause of failure. The long owner has 320 letters plus 4 characters, 324
  // in all, which is over the limit of 320.
  const text =
    typeof data === 'string' ? data : JSON.stringify({ v: 1, did, method: 'google', ...data })
  expect(() => decodePairData(text, did)).toThrow(why)
})

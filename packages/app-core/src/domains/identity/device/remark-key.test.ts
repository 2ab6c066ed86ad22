/*
 * Checks the account's data key against a store in memory: what is refused, under which name the
 * key is kept, and that it loads as the same bytes.
 */
import { expect, it } from 'vitest'
import { hexToBytes } from '../../../lib/index.ts'
import { createRemarkKey } from './index.ts'

const did = 'did:vq:aa'

it("keeps the account's data key, and nothing that is none", async () => {
  const texts = new Map<string, string>()
  const { storeRemarkPdk, cacheRemarkPdk, loadRemarkPdk } = createRemarkKey({
    get: async (key) => texts.get(key) ?? null,
    set: async (key, text) => void texts.set(key, text),
    remove: async (key) => void texts.delete(key),
  })
  // Upper case, 63 digits instead of 64, and no digits at all: each is refused before anything is
  // written, so the load below finds nothing.
  for (const pdk of ['A'.repeat(64), 'a'.repeat(63), '']) {
    await expect(storeRemarkPdk(did, pdk)).rejects.toThrow('无效的账号数据密钥')
  }
  expect(await loadRemarkPdk(did)).toBeNull()

  await cacheRemarkPdk({ secretKey: new Uint8Array(32), publicKey: new Uint8Array() }, did)
  // From Python's hmac: HKDF-SHA256 of 32 zeros for "remark-key:v1".
  const pdk = 'ef0a7e7eeaf6f5544669ac6524500aa906056c2f3923d22eb9199d07bfc1f543'
  expect([...texts]).toEqual([['remark.pdk.aa', pdk]])
  expect(await loadRemarkPdk(did)).toEqual(hexToBytes(pdk))
})

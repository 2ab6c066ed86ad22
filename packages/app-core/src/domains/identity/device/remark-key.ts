import { deriveRemarkKey, type KeyPair } from '@quorl/crypto-app-sdk'
import { bytesToHex, didHex, hexToBytes } from '../../../lib/index.ts'
import type { SecretStore } from '../../../storage/index.ts'

const keyFor = (did: string) => `remark.pdk.${didHex(did)}`

export type RemarkKeyStore = ReturnType<typeof createRemarkKey>

/** The device's copy of the key that seals what all devices of the account may read. */
export function createRemarkKey(secure: SecretStore) {
  async function storeRemarkPdk(did: string, pdk: string): Promise<void> {
    if (!/^[0-9a-f]{64}$/.test(pdk)) throw new Error('无效的账号数据密钥')
    await secure.set(keyFor(did), pdk)
  }

  return {
    storeRemarkPdk,

    /** While the account's own key is at hand. */
    cacheRemarkPdk: (ik: KeyPair, did: string): Promise<void> =>
      storeRemarkPdk(did, bytesToHex(deriveRemarkKey(ik))),

    async loadRemarkPdk(did: string): Promise<Uint8Array | null> {
      const text = await secure.get(keyFor(did))
      return text && /^[0-9a-f]+$/i.test(text) ? hexToBytes(text) : null
    },

    clearRemarkPdk: (did: string): Promise<void> => secure.remove(keyFor(did)),
  }
}

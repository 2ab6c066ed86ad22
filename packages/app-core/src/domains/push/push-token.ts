/*
 * Packs what wakes a device into bytes for the push service: a readable key id in front, then a
 * sealed box with account, device and token. Input is checked before anything is sealed, and the
 * key id can be read back without opening the box.
 */
import { concat, didHex, hexToBytes, utf8 } from '../../lib/index.ts'

const MAX_KEY_ID = 0xffff_ffff

export interface PushTokenInput {
  /** Which of the push service's keys this is. */
  readonly keyId: number
  readonly pubkey: Uint8Array
  readonly did: string
  readonly deviceId: string
  readonly token: string
}

function bytes16(hex: string, name: string, original: string): Uint8Array {
  if (/^[0-9a-f]{32}$/i.test(hex)) return hexToBytes(hex)
  throw new Error(`[push] ${name} 不是 16B:${JSON.stringify(original)}`)
}

export type PushTokenCodec = ReturnType<typeof createPushTokenCodec>

/** What wakes a device, for the push service alone to read. */
export const createPushTokenCodec = ({
  sealToBox,
}: {
  sealToBox(publicKey: Uint8Array, message: Uint8Array): Uint8Array
}) => ({
  buildEncToken({ keyId, pubkey, did, deviceId, token }: PushTokenInput): Uint8Array {
    if (!Number.isInteger(keyId) || keyId < 0 || keyId > MAX_KEY_ID) {
      throw new Error(`[push] key_id 不合法(需 uint32):${keyId}`)
    }
    if (pubkey.length !== 32) {
      throw new Error(`[push] 推送公钥长度错(需 32B,实为 ${pubkey.length}B)`)
    }
    if (!token) {
      throw new Error(
        '[push] 设备 token 为空,拒绝封装 —— 空 token 登记上去等于每条推送投给一个死地址',
      )
    }
    const account = bytes16(didHex(did), 'DID', did)
    const device = bytes16(deviceId, 'device_id', deviceId)
    const head = new Uint8Array(4)
    // Big-endian, the default of DataView: 258 becomes 0, 0, 1, 2.
    new DataView(head.buffer).setUint32(0, keyId)
    // Account and device take 16 bytes each, so the token can come last without a length of its
    // own.
    return concat(head, sealToBox(pubkey, concat(account, device, utf8(token))))
  },

  readEncTokenKeyId(encToken: Uint8Array): number {
    if (encToken.length < 4) throw new Error('[push] enc_token 过短,读不出 key_id')
    // The array may be a view into a larger buffer; without byteOffset the read would start at
    // that buffer's beginning.
    return new DataView(encToken.buffer, encToken.byteOffset).getUint32(0)
  },
})

import { hkdfSha256, type KeyPair } from '../primitives/index.ts'
import { openText, sealText } from '../sealed-text.ts'

const PDK_LENGTH = 32

/** The account data key, the same on every device of the account. It seals what only they read. */
export const deriveRemarkKey = (ik: KeyPair): Uint8Array =>
  hkdfSha256(ik.secretKey, PDK_LENGTH, undefined, 'remark-key:v1')

/** A remark opens for the peer it was sealed for; other records have a tag in place of the peer. */
export const sealRemark = sealText

export const openRemark = (pdk: Uint8Array, remarkEnc: string, peerDidNorm: string): string =>
  openText(pdk, remarkEnc, peerDidNorm, {
    field: 'remark_enc',
    code: 'REMARK_DECRYPT_FAILED',
    message: '备注解密失败（PDK / 对端 DID 不匹配或密文被篡改）',
  })

/*
 * Seals and opens group messages under a shared key. The caller builds the additional data from
 * group id and epoch, and must pass equal bytes to both sides.
 */
import { CryptoError } from '../errors.ts'
import { failingAs } from '../failing-as.ts'
import {
  aeadDecrypt,
  aeadEncrypt,
  concatBytes,
  randomBytes,
  uint64ToBytes,
  utf8ToBytes,
} from '../primitives/index.ts'

export const GROUP_KEY_LENGTH = 32

export const generateGroupKey = (): Uint8Array => randomBytes(GROUP_KEY_LENGTH)

export function assertKeyEpoch(keyEpoch: number): void {
  if (Number.isInteger(keyEpoch) && keyEpoch >= 0) return
  throw new CryptoError('INVALID_INPUT', `key_epoch 必须为非负整数，收到 ${keyEpoch}。`)
}

/** Binds a message to its group and epoch. Of the group's id it takes the text, not the bytes. */
export function groupMessageAad(groupId: string, keyEpoch: number): Uint8Array {
  assertKeyEpoch(keyEpoch)
  // The epoch fills the last eight bytes, so ids of different lengths can't run into it.
  return concatBytes(utf8ToBytes(groupId), uint64ToBytes(keyEpoch))
}

export function sealGroupMessage(
  key: Uint8Array,
  plaintext: Uint8Array,
  aad: Uint8Array,
): { nonce: Uint8Array; ciphertext: Uint8Array } {
  // A nonce must not repeat under one key, so it is drawn here and handed back for storing beside
  // the ciphertext.
  const nonce = randomBytes(24)
  return { nonce, ciphertext: aeadEncrypt(key, nonce, plaintext, aad) }
}

export const openGroupMessage = (
  key: Uint8Array,
  nonce: Uint8Array,
  ciphertext: Uint8Array,
  aad: Uint8Array,
): Uint8Array =>
  failingAs('GROUP_MSG_DECRYPT_FAILED', '群消息解密失败（群钥 / 纪元不匹配或密文被篡改）', () =>
    aeadDecrypt(key, nonce, ciphertext, aad),
  )

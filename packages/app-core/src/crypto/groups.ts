/*
 * Seals and opens group messages and the account's own group identity, each bound to its context.
 * Both go through the same toolkit calls, with additional data made from the group id and, for
 * messages, the key epoch; opening must rebuild the same data or it fails. A message keeps its
 * nonce apart, while the identity becomes one blob with the nonce in front.
 */
import {
  type GroupIdentity,
  groupMessageAad,
  openGroupMessage,
  sealGroupMessage,
} from '@quorl/crypto-app-sdk'
import { bytesToHex, concat, hexToBytes, utf8 } from '../lib/index.ts'

export const sealGroupText = (
  key: Uint8Array,
  plaintext: Uint8Array,
  groupId: string,
  keyEpoch: number,
): ReturnType<typeof sealGroupMessage> =>
  sealGroupMessage(key, plaintext, groupMessageAad(groupId, keyEpoch))

export const openGroupText = (
  key: Uint8Array,
  nonce: Uint8Array,
  ciphertext: Uint8Array,
  groupId: string,
  keyEpoch: number,
): Uint8Array => openGroupMessage(key, nonce, ciphertext, groupMessageAad(groupId, keyEpoch))

/**
 * The label sets these bytes apart from those of other purposes, and the group id keeps an
 * identity from opening under another group.
 */
export const privacyGkAad = (groupId: string): Uint8Array =>
  concat(utf8('privacy-gk:v1'), hexToBytes(groupId))

/**
 * The blob states no lengths, so this must equal the length of the nonce that the toolkit returns.
 */
const NONCE_LENGTH = 24

/** Who the account is in a privacy group, for its other devices. `ownerAnon` is the owner's key. */
export function sealMyGk(
  pdk: Uint8Array,
  { sign, box }: GroupIdentity,
  ownerAnon: Uint8Array,
  groupId: string,
): Uint8Array {
  // These short names are the stored format: openMyGk reads the same five, also from blobs that
  // another device has sealed.
  const plaintext = JSON.stringify({
    ss: bytesToHex(sign.secretKey),
    sp: bytesToHex(sign.publicKey),
    bs: bytesToHex(box.secretKey),
    bp: bytesToHex(box.publicKey),
    oa: bytesToHex(ownerAnon),
  })
  const { nonce, ciphertext } = sealGroupMessage(pdk, utf8(plaintext), privacyGkAad(groupId))
  return concat(nonce, ciphertext)
}

export function openMyGk(
  pdk: Uint8Array,
  blob: Uint8Array,
  groupId: string,
): { gk: GroupIdentity; ownerAnon: Uint8Array } {
  // Slicing does not fail on short input: 20 bytes give a nonce of 20 and an empty ciphertext,
  // which the toolkit then refuses.
  const nonce = blob.subarray(0, NONCE_LENGTH)
  const ciphertext = blob.subarray(NONCE_LENGTH)
  const plaintext = openGroupMessage(pdk, nonce, ciphertext, privacyGkAad(groupId))
  const { ss, sp, bs, bp, oa } = JSON.parse(new TextDecoder().decode(plaintext))
  return {
    gk: {
      sign: { secretKey: hexToBytes(ss), publicKey: hexToBytes(sp) },
      box: { secretKey: hexToBytes(bs), publicKey: hexToBytes(bp) },
    },
    ownerAnon: hexToBytes(oa),
  }
}

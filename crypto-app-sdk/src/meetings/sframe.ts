/*
 * Derives media keys in two steps: the meeting's secret and id give a base key, and that with a
 * sender's DID gives the sender's key. The generation is turned into a small index that goes along
 * with the key.
 */
import { CryptoError } from '../errors.ts'
import { concatBytes, hkdfSha256, utf8ToBytes } from '../primitives/index.ts'
import { MEETING_SECRET_LENGTH } from './meeting.ts'

export const SFRAME_KEY_LENGTH = 32

const KEY_INDEX_MODULUS = 256

/** `mms` is the meeting's media secret. */
export function deriveSframeBaseKey(mms: Uint8Array, meetingId: Uint8Array): Uint8Array {
  if (mms.length !== MEETING_SECRET_LENGTH) {
    throw new CryptoError('INVALID_INPUT', `mms 必须为 32 字节，收到 ${mms.length}。`)
  }
  // An empty id would leave the salt as the bare prefix, the same for all meetings that share a
  // secret.
  if (meetingId.length === 0) throw new CryptoError('INVALID_INPUT', 'meetingId 不得为空。')
  const salt = concatBytes(utf8ToBytes('vq-sframe|'), meetingId)
  return hkdfSha256(mms, SFRAME_KEY_LENGTH, salt, 'sframe:meeting:v2')
}

/** Each sender's frames have a key of their own. */
export function deriveSframeSenderKey(kBase: Uint8Array, senderDid: string): Uint8Array {
  if (kBase.length !== SFRAME_KEY_LENGTH) {
    throw new CryptoError('INVALID_INPUT', `kBase 必须为 32 字节，收到 ${kBase.length}。`)
  }
  if (senderDid === '') throw new CryptoError('INVALID_INPUT', 'senderDid 不得为空串。')
  // The DID enters as written, so another spelling of it gives another key.
  return hkdfSha256(kBase, SFRAME_KEY_LENGTH, utf8ToBytes(senderDid), 'snd')
}

/** Tells receivers which of the meeting's successive secrets a frame was sealed under. */
export function sframeKeyIndex(generation: number): number {
  if (!Number.isInteger(generation) || generation < 0) {
    throw new CryptoError('INVALID_INPUT', `generation 必须为非负整数，收到 ${generation}。`)
  }
  // Generations 1 and 257 both give 1, so the index alone can't tell apart secrets that are 256
  // generations apart.
  return generation % KEY_INDEX_MODULUS
}

export function deriveSframeSender(
  mms: Uint8Array,
  meetingId: Uint8Array,
  senderDid: string,
  generation: number,
): { key: Uint8Array; keyIndex: number } {
  // Runs first, so a bad generation throws before any key is derived. The generation does not
  // enter the key: a new key needs a new mms.
  const keyIndex = sframeKeyIndex(generation)
  return { key: deriveSframeSenderKey(deriveSframeBaseKey(mms, meetingId), senderDid), keyIndex }
}

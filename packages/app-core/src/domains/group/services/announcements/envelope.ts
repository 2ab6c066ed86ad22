/*
 * Turns announcements into sealed bytes and back. Sealing derives a key from the group key,
 * encrypts the JSON text and puts version, epoch and nonce in front. Opening reads that header
 * first, because version and epoch decide which key is looked up, then decrypts and checks the
 * JSON. Group id and epoch go into the encryption as well, so both must be the same on opening.
 */
import { announcementKey, openGroupText, sealGroupText } from '../../../../crypto/index.ts'
import { u64BE } from '../../../../gateways/index.ts'
import { asRecord, concat, messageOf, parseJson, utf8 } from '../../../../lib/index.ts'
import type { AnnouncementText } from '../../records/index.ts'

/**
 * One byte of version, eight of epoch and 24 of nonce.
 */
const HEADER_BYTES = 33
const NONCE_BYTES = 24
const TAG_BYTES = 16

/**
 * A sealed announcement. The first version is sealed with the group's key itself, the second with
 * one that opens nothing else, and can be given to those who joined later.
 */
export interface AnnounceEnvelope {
  readonly ver: 1 | 2
  readonly keyEpoch: number
  readonly nonce: Uint8Array
  readonly ciphertext: Uint8Array
}

/** The key of an epoch, where it is here. */
export type KeyOfEpoch = (epoch: number) => Uint8Array | undefined

export function packAnnounceEnc(
  keyEpoch: number,
  nonce: Uint8Array,
  ciphertext: Uint8Array,
  ver: AnnounceEnvelope['ver'] = 2,
): Uint8Array {
  // The nonce's length isn't stored, so any other size would shift where the reader finds the
  // ciphertext.
  if (nonce.length !== NONCE_BYTES) {
    throw new Error(`[group] 公告 nonce 必须 ${NONCE_BYTES}B,实为 ${nonce.length}`)
  }
  // Negative epochs become 0 and fractions are dropped: 3.7 is written as 3.
  const epoch = Math.max(0, Math.trunc(keyEpoch))
  return concat(Uint8Array.of(ver), u64BE(epoch), nonce, ciphertext)
}

export function unpackAnnounceEnc(bytes: Uint8Array): AnnounceEnvelope | null {
  const [ver] = bytes
  // The shortest envelope has 33 + 16 = 49 bytes, a header and the tag of an empty text.
  if (bytes.length < HEADER_BYTES + TAG_BYTES || (ver !== 1 && ver !== 2)) return null
  // The offset matters where the bytes are a view into a larger buffer. DataView reads big-endian
  // by default, which matches u64BE.
  const epoch = new DataView(bytes.buffer, bytes.byteOffset).getBigUint64(1)
  return {
    ver,
    keyEpoch: Number(epoch),
    nonce: bytes.slice(HEADER_BYTES - NONCE_BYTES, HEADER_BYTES),
    ciphertext: bytes.slice(HEADER_BYTES),
  }
}

export const encodeAnnouncePlain = ({ text, by, at }: AnnouncementText): Uint8Array =>
  utf8(JSON.stringify({ t: text, by, at }))

/** Null where it is no announcement. */
export function decodeAnnouncePlain(bytes: Uint8Array): AnnouncementText | null {
  // Only the text is required. A missing or mistyped author becomes an empty string, and such a
  // time becomes 0.
  const { t, by, at } = asRecord(parseJson(new TextDecoder().decode(bytes)))
  if (typeof t !== 'string') return null
  return { text: t, by: typeof by === 'string' ? by : '', at: typeof at === 'number' ? at : 0 }
}

export function sealAnnouncement(
  groupKey: Uint8Array,
  epoch: number,
  groupId: string,
  plain: AnnouncementText,
): Uint8Array {
  const key = announcementKey(groupKey, groupId, epoch)
  const { nonce, ciphertext } = sealGroupText(key, encodeAnnouncePlain(plain), groupId, epoch)
  return packAnnounceEnc(epoch, nonce, ciphertext)
}

function keyFor(
  { ver, keyEpoch }: AnnounceEnvelope,
  groupId: string,
  groupKeyOf: KeyOfEpoch,
  sharedKeyOf?: KeyOfEpoch,
): Uint8Array | undefined {
  // The group key is preferred, and a key that was handed over serves only version 2 where the
  // group key is absent. It is already the derived one, so it is not derived again.
  const groupKey = groupKeyOf(keyEpoch)
  if (ver === 1) return groupKey
  return groupKey ? announcementKey(groupKey, groupId, keyEpoch) : sharedKeyOf?.(keyEpoch)
}

/** Null where it cannot be read. Never fails. */
export function openAnnouncement(
  bytes: Uint8Array,
  groupId: string,
  groupKeyOf: KeyOfEpoch,
  sharedKeyOf?: KeyOfEpoch,
): AnnouncementText | null {
  const envelope = unpackAnnounceEnc(bytes)
  if (!envelope) {
    console.warn(`[announce] 信封不合法(版本/长度) len=${bytes.length} ver=${bytes[0]}`)
    return null
  }
  const { ver, keyEpoch, nonce, ciphertext } = envelope
  // Key lookup, decryption and JSON parsing can all throw; each ends as null with a warning.
  try {
    const key = keyFor(envelope, groupId, groupKeyOf, sharedKeyOf)
    if (!key) {
      console.warn(`[announce] 缺能开它的钥 ver=${ver} epoch=${keyEpoch} → 暂时读不出公告`)
      return null
    }
    const plain = decodeAnnouncePlain(openGroupText(key, nonce, ciphertext, groupId, keyEpoch))
    if (!plain) console.warn('[announce] 解出来了但明文不合法(不是预期 JSON)')
    return plain
  } catch (error) {
    console.warn(`[announce] 解密失败 epoch=${keyEpoch}`, messageOf(error))
    return null
  }
}

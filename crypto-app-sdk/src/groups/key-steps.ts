import {
  concatBytes,
  hexToBytes,
  hkdfSha256,
  uint64ToBytes,
  utf8ToBytes,
} from '../primitives/index.ts'

const STEP_INFO = 'kestro:group-key-step:v1'
const ANNOUNCE_INFO = 'kestro:group-announcement:v1'
const KEY_BYTES = 32

const derivation =
  (info: string) =>
  (key: Uint8Array, groupId: string, epoch: number): Uint8Array =>
    hkdfSha256(
      key,
      KEY_BYTES,
      hexToBytes(groupId),
      concatBytes(utf8ToBytes(info), uint64ToBytes(epoch)),
    )

/**
 * The key of an epoch, from that of the epoch before: whoever was there reaches what others join
 * into, and nobody gets back.
 */
export const stepGroupKey = derivation(STEP_INFO)

/** What seals a group's announcement. It opens no message of its epoch. */
export const announcementKey = derivation(ANNOUNCE_INFO)

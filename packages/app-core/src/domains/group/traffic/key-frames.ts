import { u64BE } from '../../../gateways/index.ts'
import { bytesToHex, concat, hexToBytes } from '../../../lib/index.ts'
import { bytes, recordCodec, uint } from '../../../lib/proto/index.ts'
import type { AnnouncementKey } from './text-frames.ts'

/** A group's key on its way to a member's account, as a one-to-one message. */
export interface KeyDistFrame {
  /** In hex. */
  readonly groupId: string
  readonly keyEpoch: number
  /** Empty where none came. */
  readonly key: Uint8Array
  readonly announcement?: AnnouncementKey
}

const KEY_BYTES = 32
const EPOCH_AT = 16
const WITH_EPOCH = 24

const keyDist = recordCodec(
  { groupId: bytes(1), keyEpoch: uint(2), key: bytes(3) },
  {
    announcementEpoch: {
      ...uint(4),
      // Epoch 0 is one like any other.
      write: (out, epoch: number) => void out.varint(4, epoch),
    },
    announcementKey: bytes(5),
  },
)

export const encodeKeyDistFrame = ({
  groupId,
  keyEpoch,
  key,
  announcement,
}: KeyDistFrame): Uint8Array =>
  keyDist.encode({
    groupId: hexToBytes(groupId),
    keyEpoch,
    key,
    announcementEpoch: announcement?.epoch,
    announcementKey: announcement?.key,
  })

export function decodeKeyDistFrame(body: Uint8Array): KeyDistFrame {
  const { groupId, announcementEpoch = 0, announcementKey, ...dist } = keyDist.decode(body)
  const announcement = announcementKey?.length === KEY_BYTES && {
    announcement: { epoch: announcementEpoch, key: announcementKey },
  }
  return { ...dist, groupId: bytesToHex(groupId), ...announcement }
}

/** Asks a member's account for the group's keys, or for that of one epoch. */
export interface KeyReqFrame {
  readonly groupId: string
  readonly epoch?: number
}

export const encodeKeyReqFrame = (groupId: string, epoch?: number): Uint8Array =>
  concat(hexToBytes(groupId), ...(epoch === undefined ? [] : [u64BE(epoch)]))

export function decodeKeyReqFrame(body: Uint8Array): KeyReqFrame {
  if (body.length !== WITH_EPOCH) return { groupId: bytesToHex(body) }
  const view = new DataView(body.buffer, body.byteOffset, body.length)
  return {
    groupId: bytesToHex(body.subarray(0, EPOCH_AT)),
    epoch: Number(view.getBigUint64(EPOCH_AT)),
  }
}

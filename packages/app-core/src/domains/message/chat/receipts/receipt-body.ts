import { u64BE } from '../../../../gateways/index.ts'
import { bytesToHex, concat, hexToBytes, utf8 } from '../../../../lib/index.ts'

/** Numbers of one sending device, from the first to the second, both of them included. */
export type SeqRange = [lo: number, hi: number]

/** What a receipt leaves out although it is below the mark, by the sending device in hex. */
export type Exclusions = Record<string, SeqRange[]>

/** All messages of this device up to this number. */
export interface ReceiptMark {
  readonly deviceHex: string
  readonly seq: number
}

export interface DecodedReceipt {
  readonly marks: ReceiptMark[]
  /** Null where the sender says nothing about them. */
  readonly exclusions: Exclusions | null
}

const DEVICE_LENGTH = 16
const MARK_LENGTH = DEVICE_LENGTH + 8
const RANGE_LENGTH = 16
/** Two bytes that nobody else writes here, and the version. */
const EXTENSION = Uint8Array.of(0xb3, 0x71, 0x01)
const MAX_COUNT = 255

const readU64 = (bytes: Uint8Array, at: number): number =>
  Number(new DataView(bytes.buffer, bytes.byteOffset).getBigUint64(at))

const deviceAt = (bytes: Uint8Array, at: number): string =>
  bytesToHex(bytes.subarray(at, at + DEVICE_LENGTH))

function encodeExclusions(exclusions: Exclusions): Uint8Array {
  const devices = Object.entries(exclusions)
    .filter(([, ranges]) => ranges.length > 0)
    .slice(0, MAX_COUNT)
  const entries = devices.map(([deviceHex, all]) => {
    const ranges = all.slice(0, MAX_COUNT)
    return concat(hexToBytes(deviceHex), Uint8Array.of(ranges.length), ...ranges.flat().map(u64BE))
  })
  return concat(EXTENSION, Uint8Array.of(devices.length), ...entries)
}

/** With exclusions, even none, the receiver knows that they are all. */
export const encodeReceipt = (marks: readonly ReceiptMark[], exclusions?: Exclusions): Uint8Array =>
  concat(
    Uint8Array.of(marks.length),
    ...marks.flatMap(({ deviceHex, seq }) => [hexToBytes(deviceHex), u64BE(seq)]),
    ...(exclusions ? [encodeExclusions(exclusions)] : []),
  )

/** Of a body that was cut, those that are whole. */
export function decodeReceiptMarks(body: Uint8Array): ReceiptMark[] {
  const whole = Math.floor((body.length - 1) / MARK_LENGTH)
  return Array.from({ length: Math.min(body[0] ?? 0, whole) }, (_, i) => {
    const at = 1 + i * MARK_LENGTH
    return { deviceHex: deviceAt(body, at), seq: readU64(body, at + DEVICE_LENGTH) }
  })
}

/** All of them or null: with a part, the receipt would confirm what was refused. */
function decodeExclusions(body: Uint8Array): Exclusions | null {
  if (EXTENSION.some((byte, i) => byte !== body[i]) || body.length <= EXTENSION.length) return null
  const exclusions: Exclusions = {}
  let at = EXTENSION.length
  for (let left = body[at++]; left > 0; left--) {
    const deviceHex = deviceAt(body, at)
    at += DEVICE_LENGTH
    const end = at + 1 + RANGE_LENGTH * body[at]
    if (!(end <= body.length)) return null
    exclusions[deviceHex] = []
    for (at += 1; at < end; at += RANGE_LENGTH) {
      exclusions[deviceHex].push([readU64(body, at), readU64(body, at + 8)])
    }
  }
  return exclusions
}

export function decodeReceipt(body: Uint8Array): DecodedReceipt {
  const marks = decodeReceiptMarks(body)
  const exclusions = decodeExclusions(body.subarray(1 + marks.length * MARK_LENGTH))
  return { marks, exclusions }
}

/** Only earlier versions write these. */
export const decodeGroupReceipt = (body: Uint8Array) => ({
  groupId: deviceAt(body, 0),
  marks: decodeReceiptMarks(body.subarray(DEVICE_LENGTH)),
})

/** A text message is its text. */
export const frameText = utf8
export const decodeText = (body: Uint8Array): string => new TextDecoder().decode(body)

import { base64, fromHex, hex, u64 } from '../lib/bytes.ts'
import { bytesAt, numberAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { toJson } from '../lib/protobuf.ts'
import { MEETING_CONTROL, REACTION, type RelayMessage, typeName } from './relay-message.ts'

interface Row {
  /** Clock, device and sequence number, each of fixed width: texts compare as messages do. */
  key: string
  arrival: number
  json: Json
}

/** The messages of one conversation, in the order of their senders' clocks. */
export interface Log {
  rows: Row[]
  /** By the device and number of the message that they belong to, in order of arrival. */
  reactions: Map<string, Json[]>
  hashes: Set<string>
  arrivals: number
}

export const createLog = (): Log => ({
  rows: [],
  reactions: new Map(),
  hashes: new Set(),
  arrivals: 0,
})

const KEPT_MS = 14 * 24 * 3600_000

const CLOCK_DIGITS = 20
const DEVICE_DIGITS = 32

function clockBytes(l: bigint, c: number): Uint8Array {
  const counter = Buffer.alloc(2)
  counter.writeUInt16BE(c)
  return Buffer.concat([u64(l), counter])
}

const keyOf = (clock: Uint8Array, device: Uint8Array, seq: bigint): string =>
  hex(clock) + hex(device).padEnd(DEVICE_DIGITS, '0') + hex(u64(seq))

const fits = (value: bigint | number, most: number): boolean => value >= 0 && value <= most

/** Whether clock, device and number fit the widths by which messages are sorted and named. */
export const hasPlace = ({ hlc = {}, messageId = {}, anchorMsgId = {} }: RelayMessage): boolean =>
  fits(hlc.physicalTime ?? 0, Number.MAX_SAFE_INTEGER) &&
  fits(hlc.logicalCounter ?? 0, 0xffff) &&
  [messageId, anchorMsgId].every(
    ({ senderDeviceId = [], senderSeq = 0 }) =>
      senderDeviceId.length <= DEVICE_DIGITS / 2 && fits(senderSeq, Number.MAX_SAFE_INTEGER),
  )

/** Where a message with this key belongs: behind everything that sorts before it or equal. */
function placeAfter(rows: readonly Row[], key: string): number {
  let low = 0
  let high = rows.length
  while (low < high) {
    const middle = (low + high) >>> 1
    if ((rows[middle]?.key ?? '') <= key) low = middle + 1
    else high = middle
  }
  return low
}

const messageRef = (device: Uint8Array, seq: bigint): string => hex(device) + hex(u64(seq))

/** A message without a hash or with a known one counts as a repeat and is not kept. */
export function append(log: Log, message: RelayMessage): void {
  const { ackDevice: _, ...kept } = message
  const type = message.messageType ?? 0
  const hash = hex(message.messageHash ?? new Uint8Array())
  if (type === MEETING_CONTROL || hash === '' || log.hashes.has(hash)) return
  log.hashes.add(hash)

  const json = { ...(toJson(kept) as Json), messageType: typeName(type) }
  if (type === REACTION) {
    const { senderDeviceId = new Uint8Array(), senderSeq = 0n } = message.anchorMsgId ?? {}
    const ref = messageRef(senderDeviceId, senderSeq)
    log.reactions.set(ref, [...(log.reactions.get(ref) ?? []), json])
    return
  }
  const { physicalTime = 0n, logicalCounter = 0 } = message.hlc ?? {}
  const { senderDeviceId = new Uint8Array(), senderSeq = 0n } = message.messageId ?? {}
  const key = keyOf(clockBytes(physicalTime, logicalCounter), senderDeviceId, senderSeq)
  const oldest = Number(message.serverTimestamp) - KEPT_MS
  while (Number(log.rows[0]?.json.serverTimestamp) < oldest) log.rows.shift()
  log.rows.splice(placeAfter(log.rows, key), 0, { key, arrival: ++log.arrivals, json })
}

export interface Page {
  messages: Json[]
  /** Clients hand it back, or write one without `arrival` to return to a message. */
  maxPullIndex?: Json
  reachedEnd: boolean
}

/**
 * What follows the cursor, and what has arrived before it since: a text that waited in its
 * sender's outbox comes late, with its old clock value.
 */
export function readPage(log: Log, cursor: Json | undefined, limit: number): Page {
  const at = cursor
    ? keyOf(
        bytesAt(cursor, 'hlc', 10),
        bytesAt(cursor, 'senderDeviceId', 16),
        BigInt(numberAt(cursor, 'senderSeq')),
      )
    : ''
  const place = placeAfter(log.rows, at)
  const named = log.rows[place - 1]
  const seen = cursor?.arrival ?? (named?.key === at ? named.arrival : 0)
  const late = log.rows.slice(0, place).filter(({ arrival }) => arrival > Number(seen))
  const newer = log.rows.slice(place, place + limit)
  const messages = [...late, ...newer].map(({ json }) => json)
  const reachedEnd = place + newer.length === log.rows.length
  if (messages.length === 0) return { messages, maxPullIndex: cursor, reachedEnd }

  const last = newer.at(-1)?.key ?? at
  const maxPullIndex = {
    hlc: base64(fromHex(last.slice(0, CLOCK_DIGITS))),
    senderDeviceId: base64(fromHex(last.slice(CLOCK_DIGITS, CLOCK_DIGITS + DEVICE_DIGITS))),
    senderSeq: String(BigInt(`0x${last.slice(CLOCK_DIGITS + DEVICE_DIGITS)}`)),
    arrival: String(log.arrivals),
  }
  return { messages, maxPullIndex, reachedEnd }
}

/** `target` is a device id of 16 bytes with a sequence number of 8. */
export const reactionsTo = (log: Log, target: Uint8Array): Json[] =>
  log.reactions.get(hex(target)) ?? []

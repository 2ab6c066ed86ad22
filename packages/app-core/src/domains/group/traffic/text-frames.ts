import { asRecord, bytesToHex, hexToBytes, type JsonRecord, parseJson } from '../../../lib/index.ts'

/** What travels as the text of a group's message without being one: two NULs, a tag and a colon. */
const SYSTEM = '\0\0gsys:'
const ANNOUNCEMENT_KEY = '\0\0gannk:'
const MEETING = '\0\0gmeet:'

/** What the payload holds is a member's own: logs name the fault alone. */
const warn = (what: string): null => {
  console.warn(`[group-system] ${what},丢弃`)
  return null
}

function recordIn(text: string, prefix: string): JsonRecord | undefined {
  const payload = parseJson(text.slice(prefix.length))
  return payload === undefined ? undefined : asRecord(payload)
}

/** A notice to all members. */
export const frameGroupSystem = (text: string): string => SYSTEM + text

export const parseGroupSystem = (text: string): string | null =>
  text.startsWith(SYSTEM) ? text.slice(SYSTEM.length) : null

/** What opens a privacy group's announcement of that epoch. */
export interface AnnouncementKey {
  readonly epoch: number
  /** 32 bytes. */
  readonly key: Uint8Array
}

export const frameAnnouncementKey = ({ epoch, key }: AnnouncementKey): string =>
  ANNOUNCEMENT_KEY + JSON.stringify({ e: epoch, k: bytesToHex(key) })

export const isAnnouncementKeyFrame = (text: string): boolean => text.startsWith(ANNOUNCEMENT_KEY)

export function parseAnnouncementKey(text: string): AnnouncementKey | null {
  if (!isAnnouncementKeyFrame(text)) return null
  const payload = recordIn(text, ANNOUNCEMENT_KEY)
  if (!payload) return warn('公告钥载荷解析失败')
  const { e: epoch, k } = payload
  if (typeof epoch !== 'number' || typeof k !== 'string' || !/^[0-9a-f]{64}$/.test(k)) {
    return warn('公告钥载荷字段不对')
  }
  return { epoch, key: hexToBytes(k) }
}

/** What a group keeps of one of its meetings. */
export interface MeetingRecord {
  readonly kind: 'started' | 'ended'
  readonly hostDid: string
  readonly durationSec: number
  readonly participants: number
  readonly mediaType?: 'audio' | 'video'
}

export const frameMeetingRecord = (record: MeetingRecord): string =>
  MEETING +
  JSON.stringify({
    k: record.kind,
    h: record.hostDid,
    d: Math.max(0, Math.round(record.durationSec)),
    p: record.participants,
    m: record.mediaType,
  })

export const isMeetingFrame = (text: string): boolean => text.startsWith(MEETING)

export function parseMeetingRecord(text: string): MeetingRecord | null {
  if (!isMeetingFrame(text)) return null
  const payload = recordIn(text, MEETING)
  if (!payload) return warn('会议记录载荷解析失败')
  const { k, h: hostDid, d: durationSec, p: participants, m } = payload
  const hasNumbers = typeof durationSec === 'number' && typeof participants === 'number'
  if (typeof hostDid !== 'string' || !hasNumbers) return warn('会议记录字段类型不对')
  return {
    kind: k === 'started' ? 'started' : 'ended',
    hostDid,
    durationSec,
    participants,
    ...((m === 'video' || m === 'audio') && { mediaType: m }),
  }
}

import { asNumber, asText, type JsonRecord } from '../../lib/index.ts'
import type { GroupRole } from './canonical.ts'

/** Whatever prefix a store gives its enumerations, the word that counts is in there. */
const says = (value: unknown, word: string): boolean => asText(value).includes(word)

export const isDissolved = (status: unknown): boolean => says(status, 'DISSOLVED')

export const roleFromWire = (role: unknown): GroupRole => (says(role, 'OWNER') ? 'owner' : 'member')

export type MemberStatus = 'active' | 'left' | 'removed'

export function statusFromWire(status: unknown): MemberStatus {
  if (says(status, 'REMOVED')) return 'removed'
  return says(status, 'LEFT') ? 'left' : 'active'
}

/** What groups of both kinds tell about themselves. The sealed texts are base64. */
export interface GroupAbout {
  readonly name: string
  readonly avatarRef?: string
  readonly keyEpoch: number
  readonly inviteVer: number
  readonly descriptionEnc?: string
  readonly announcementEnc?: string
  /** Until when only the owner may write. */
  readonly muteAllUntil: number
  readonly metaVersion: number
}

export const aboutFromWire = (group: JsonRecord): GroupAbout => ({
  name: asText(group.name),
  avatarRef: asText(group.avatarUrl) || undefined,
  keyEpoch: asNumber(group.keyEpoch),
  inviteVer: asNumber(group.inviteVer),
  descriptionEnc: asText(group.descriptionEnc) || undefined,
  announcementEnc: asText(group.announcementEnc) || undefined,
  muteAllUntil: asNumber(group.muteAllUntil),
  metaVersion: asNumber(group.metaVersion),
})

/** A write replaces all of it, so each field has to be named: without a value, it is gone. */
export interface GroupAboutUpdate {
  readonly groupId: string
  readonly name: string | undefined
  readonly avatarUrl: string | undefined
  readonly descriptionEnc: string | undefined
  readonly announcementEnc: string | undefined
  /** One more than the present one. */
  readonly metaVersion: number | undefined
}

export const sealedAboutToWire = (about: GroupAboutUpdate): JsonRecord => ({
  descriptionEnc: about.descriptionEnc || undefined,
  announcementEnc: about.announcementEnc || undefined,
  metaVersion: about.metaVersion ? String(about.metaVersion) : undefined,
})

/*
 * Sample records with fixed values for tests; the preference's sessionAddr is the same 64-digit
 * ADDRESS that is exported.
 */
import type { ConvPref } from '../conversation-prefs.ts'

export const ADDRESS = 'ab'.repeat(32)

export const settings = {
  settingsEnc: 'YQ==',
  notifyOn: true,
  notifyDm: false,
  version: 3,
  updatedAt: 0,
}

export const pref: ConvPref = {
  sessionAddr: ADDRESS,
  pinned: true,
  pinnedAt: 11,
  muted: true,
  muteUntil: 0,
  hidden: false,
  deleted: false,
  readWm: 7,
  version: 3,
  updatedAt: 12,
  ownerSeq: 0,
}

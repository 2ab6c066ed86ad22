import { textHash } from '../text-hash.ts'

/** Parts of a group's picture as fractions of its side. */
export const GROUP_AVATAR_RATIO = { radius: 0.25, glyph: 26 / 48, badge: 20 / 48 } as const

/** For groups without a picture: what fills it, and the glyph on it. */
export const GROUP_AVATAR_PALETTE = [
  { bg: '#E3F2EA', fg: '#2EA525' },
  { bg: '#FFF8E7', fg: '#B45309' },
  { bg: '#E4EEFC', fg: '#2563C4' },
  { bg: '#E3F2E4', fg: '#2B7A35' },
  { bg: '#EFE9FB', fg: '#6B46C1' },
  { bg: '#E2F2F4', fg: '#1F7A8C' },
] as const

/** Which entry of the palette a group has, on every device. */
export const groupAvatarColorIndex = (groupId: string): number =>
  textHash(groupId) % GROUP_AVATAR_PALETTE.length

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

/** Which entry of the palette a group has, on every device: FNV-1a over the id's UTF-16 units. */
export function groupAvatarColorIndex(groupId: string): number {
  let hash = 2166136261
  for (let i = 0; i < groupId.length; i++) {
    hash = Math.imul(hash ^ groupId.charCodeAt(i), 16777619)
  }
  return (hash >>> 0) % GROUP_AVATAR_PALETTE.length
}

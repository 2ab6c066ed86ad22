import { asRecord, parseJson } from '../../../lib/index.ts'

/** How an account presents itself. */
export interface MyProfileRecord {
  readonly nickname?: string
  readonly username?: string
  /** A photo, "builtin:" and the choice among the built-in pictures, or absent. */
  readonly avatarRef?: string
  /** The store's; absent until something was written there. */
  readonly version?: number
}

export const isPhoto = (avatarRef: string | undefined): boolean =>
  avatarRef?.startsWith('avatar/') ?? false

const textOrNothing = (value: unknown) => (typeof value === 'string' ? value : undefined)

/** Undefined where nothing is stored, or nothing that can be read. */
export function storedProfile(text: string | null): MyProfileRecord | undefined {
  const stored = parseJson(text ?? '')
  if (stored === undefined) return
  const { nickname, username, avatarRef, version } = asRecord(stored)
  return {
    nickname: textOrNothing(nickname),
    username: textOrNothing(username),
    avatarRef: textOrNothing(avatarRef),
    version: typeof version === 'number' ? version : undefined,
  }
}

/** The newest edit wins on all devices. Usernames are given out elsewhere, whatever the version. */
export function mergeProfileByVersion(
  local: MyProfileRecord,
  server: MyProfileRecord,
): MyProfileRecord {
  const isNewer = (server.version ?? 0) > (local.version ?? 0)
  const { nickname, avatarRef, version } = isNewer ? server : local
  const username = (server.username ?? local.username) || undefined // empty: it was released
  return { nickname, username, avatarRef, version }
}

export const isSameProfile = (a: MyProfileRecord, b: MyProfileRecord): boolean =>
  a.nickname === b.nickname &&
  a.username === b.username &&
  a.avatarRef === b.avatarRef &&
  a.version === b.version

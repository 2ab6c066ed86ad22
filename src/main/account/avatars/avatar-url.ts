import { didKey } from '@quorl/app-core/lib'
import { BUILTIN_AVATAR_URI_PREFIX, builtinAvatarById } from '@quorl/ui-shared/assets/avatars'

/** A picture as its address names it. */
export interface AvatarAddress {
  /** Only this account can load it. */
  readonly account: string
  readonly kind: 'builtin' | 'user' | 'group'
  /** Of the picture that the program brings, or of who shows it. */
  readonly id: string
  readonly ref: string
}

const BUILTIN = /^\/builtin\/([a-z]+-\d{2})$/
const SHOWN = /^\/(user|group)\/([0-9a-f]{32})\/([^/]+)$/

const avatarUrl = (account: string, path: string) => `quorl-avatar://${didKey(account)}/${path}`

export const builtinAvatarUrl = (account: string, id: string): string =>
  avatarUrl(account, `builtin/${id}`)

/** For a picked file that no form has saved yet. */
export const draftAvatarUrl = (account: string, grant: string): string =>
  avatarUrl(account, `draft/${grant}`)

/** For the picture that a person or a group shows now. */
export const shownAvatarUrl = (
  account: string,
  kind: 'user' | 'group',
  id: string,
  ref: string,
): string => avatarUrl(account, `${kind}/${id}/${encodeURIComponent(ref)}`)

export const builtinAvatarRef = (id: string): string => BUILTIN_AVATAR_URI_PREFIX + id

/** The id of a picture that the program brings; undefined where it doesn't. */
export function builtinAvatarIdOf(ref: string): string | undefined {
  if (!ref.startsWith(BUILTIN_AVATAR_URI_PREFIX)) return
  return builtinAvatarById(ref.slice(BUILTIN_AVATAR_URI_PREFIX.length))?.id
}

/** Peers write what they like into their profiles: nothing else counts as a picture. */
export const isDesktopAvatarRef = (ref: string): boolean =>
  /^avatar\/[0-9a-f]{64}$/.test(ref) || builtinAvatarIdOf(ref) !== undefined

function decoded(segment: string): string | undefined {
  try {
    return decodeURIComponent(segment)
  } catch {
    return undefined
  }
}

/** Undefined for everything but the exact address of a picture, and for drafts. */
export function parseAvatarUrl(value: string): AvatarAddress | undefined {
  const [, account, path = ''] = /^quorl-avatar:\/\/([0-9a-f]{32})(\/[^?#]*)$/.exec(value) ?? []
  if (!account) return
  const [, builtin = ''] = BUILTIN.exec(path) ?? []
  if (builtinAvatarById(builtin)) {
    return { account, kind: 'builtin', id: builtin, ref: builtinAvatarRef(builtin) }
  }
  const [, kind, id, segment = ''] = SHOWN.exec(path) ?? []
  const ref = decoded(segment)
  if ((kind !== 'user' && kind !== 'group') || !id || !ref || !isDesktopAvatarRef(ref)) return
  return { account, kind, id, ref }
}

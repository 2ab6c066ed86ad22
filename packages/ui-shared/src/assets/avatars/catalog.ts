import type { TextKey } from '../../i18n/index.ts'
import { textHash } from '../../text-hash.ts'
import { plainAvatar } from './plain.ts'

/**
 * The sets in the order of the pickers, each under the text that names it. Their order and sizes
 * decide which picture everybody has who chose none, so they never change.
 */
const SETS = [
  { slug: 'animals', title: '小动物们' },
  { slug: 'mood', title: '情绪' },
  { slug: 'clay', title: '黏土' },
  { slug: 'sprout', title: '芽苗菜' },
  { slug: 'thumb', title: '拇指' },
  { slug: 'pelio', title: '佩欧' },
] as const satisfies readonly { slug: string; title: TextKey }[]

const SET_SIZE = 12

export type AvatarSlug = (typeof SETS)[number]['slug']

export interface BuiltinAvatar {
  readonly id: string
  readonly group: AvatarSlug
  /** The picture, as an SVG document. */
  readonly xml: string
}

export const AVATAR_GROUPS = SETS.map((set, place) => ({
  ...set,
  items: Array.from({ length: SET_SIZE }, (_, index): BuiltinAvatar => {
    const number = String(index + 1).padStart(2, '0')
    const xml = plainAvatar(place * SET_SIZE + index)
    return { id: `${set.slug}-${number}`, group: set.slug, xml }
  }),
}))

export const BUILTIN_AVATARS: readonly BuiltinAvatar[] = AVATAR_GROUPS.flatMap(({ items }) => items)

/** Before an id, it makes the reference that profiles and groups store and peers read. */
export const BUILTIN_AVATAR_URI_PREFIX = 'builtin:'

export const builtinAvatarById = (id: string): BuiltinAvatar | undefined =>
  BUILTIN_AVATARS.find((avatar) => avatar.id === id)

/** The picture of somebody who chose none: the same on every device that knows the seed. */
export const builtinAvatarFor = (seed: string): BuiltinAvatar =>
  BUILTIN_AVATARS[textHash(seed) % BUILTIN_AVATARS.length] as BuiltinAvatar

export const builtinAvatarIdFor = (seed: string): string => builtinAvatarFor(seed).id

import type { TextKey } from '../../i18n/index.ts'
import { textHash } from '../../text-hash.ts'
import { ANIMALS_ART } from './animals.ts'
import { CLAY_ART } from './clay.ts'
import { MOOD_ART } from './mood.ts'
import { PELIO_ART } from './pelio.ts'
import type { Drawing } from './picture.ts'
import { SPROUT_ART } from './sprout.ts'
import { THUMB_ART } from './thumb.ts'

/**
 * The sets in the order of the pickers, each under the text that names it. Their order and sizes
 * decide which picture everybody has who chose none, so they never change.
 */
const SETS = [
  { slug: 'animals', title: '小动物们', art: ANIMALS_ART },
  { slug: 'mood', title: '情绪', art: MOOD_ART },
  { slug: 'clay', title: '黏土', art: CLAY_ART },
  { slug: 'sprout', title: '芽苗菜', art: SPROUT_ART },
  { slug: 'thumb', title: '拇指', art: THUMB_ART },
  { slug: 'pelio', title: '佩欧', art: PELIO_ART },
] as const satisfies readonly { slug: string; title: TextKey; art: readonly Drawing[] }[]

export type AvatarSlug = (typeof SETS)[number]['slug']

export interface BuiltinAvatar {
  readonly id: string
  readonly group: AvatarSlug
  /** The picture, as an SVG document. */
  readonly xml: string
}

/** Most pictures are never asked for, so each is drawn when it first is. */
function entry(group: AvatarSlug, set: number, index: number, draw: Drawing): BuiltinAvatar {
  const number = String(index + 1).padStart(2, '0')
  let xml: string | undefined
  return {
    id: `${group}-${number}`,
    group,
    get xml() {
      xml ??= draw(`${set + 1}_${number}`)
      return xml
    },
  }
}

export const AVATAR_GROUPS = SETS.map(({ slug, title, art }, set) => ({
  slug,
  title,
  items: art.map((draw, index) => entry(slug, set, index, draw)),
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

/*
 * Pins what has to stay the same about the built-in avatars: which one a seed gets, which ids
 * exist, the order of the sets and the form of the markup. The last test reads all drawings as
 * text, as if they shared one page.
 */
import { expect, it } from 'vitest'
import {
  AVATAR_GROUPS,
  BUILTIN_AVATARS,
  builtinAvatarById,
  builtinAvatarFor,
  builtinAvatarIdFor,
} from './index.ts'

// Another answer would give people another picture than their peers see.
it.each([
  ['did:vq:0123456789abcdef0123456789abcdef', 'clay-06'],
  ['did:vq:00000000000000000000000000000000', 'mood-10'],
  ['did:vq:ffffffffffffffffffffffffffffffff', 'pelio-02'],
  ['匿名成员', 'pelio-06'],
  ['🐼', 'mood-09'],
  ['', 'pelio-02'],
])('gives a person without a picture the same one everywhere: %s', (seed, id) => {
  expect(builtinAvatarIdFor(seed)).toBe(id)
  // Identity is meant here: both ways must lead to the same catalog entry.
  expect(builtinAvatarById(id)).toBe(builtinAvatarFor(seed))
})

it.each(['animals-1', 'animals-001', 'Animals-01', 'animals-13', 'builtin:animals-01', ''])(
  'knows no picture "%s"',
  (id) => {
    expect(builtinAvatarById(id)).toBeUndefined()
  },
)

it('lists the sets one after another', () => {
  expect(BUILTIN_AVATARS.map(({ group }) => group).filter((_, index) => index % 12 === 0)).toEqual(
    AVATAR_GROUPS.map(({ slug }) => slug),
  )
  expect(BUILTIN_AVATARS[9]?.id).toBe('animals-10')
})

it('draws every avatar whole, and apart from those beside it on a page', () => {
  const pictures = BUILTIN_AVATARS.map(({ xml }) => xml)
  // The suffix differs for each avatar, so it is removed first; otherwise two equal drawings would
  // count as different.
  expect(new Set(pictures.map((xml) => xml.replace(/_\d+_\d+/g, ''))).size).toBe(72)

  const all = pictures.join('')
  const ids = [...all.matchAll(/ id="([^"]+)"/g)].map(([, id]) => id)
  const uses = [...all.matchAll(/url\(#([^)]+)\)/g)].map(([, id]) => id)
  expect(new Set(ids).size).toBe(ids.length)
  // Sorted lists, not sets: each id must be used exactly once.
  expect(uses.sort()).toEqual(ids.sort())

  const paths = [...all.matchAll(/ d="([^"]*)"/g)].map(([, data]) => data)
  // Only absolute commands pass, without arcs.
  expect(paths.filter((data) => !/^M[-\d. MLHVCZ]+$/.test(data ?? ''))).toEqual([])
  expect(new Set(all.match(/<[a-z]+/gi))).toEqual(
    new Set(['<svg', '<g', '<mask', '<path', '<defs', '<clipPath', '<rect']),
  )
})

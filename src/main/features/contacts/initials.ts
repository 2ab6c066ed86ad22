const { compare } = new Intl.Collator('zh-CN')

/** No syllable begins with I, U or V. */
const LETTERS = [...'ABCDEFGHJKLMNOPQRSTWXYZ']

/** Where the collation itself begins each letter. */
const boundaryOf = (letter: string): string => `\uFDD0${letter}`

const isHan = (character: string): boolean => character >= '\u4E00' && character <= '\u9FA5'

/** Most people share their surname with others. */
const known = new Map<string, string>()

function initialOf(character: string): string {
  if (/^[a-z]$/i.test(character)) return character.toUpperCase()
  if (!isHan(character)) return '#'
  return LETTERS.findLast((letter) => compare(character, boundaryOf(letter)) >= 0) ?? '#'
}

/** The letter under which people look for a name; "#" for what has none. */
export function nameInitial(name: string): string {
  const first = name.trim().charAt(0)
  const initial = known.get(first) ?? initialOf(first)
  known.set(first, initial)
  return initial
}

interface Named {
  readonly title: string
  readonly initial: string
}

/** By letter, those without one first, and by name under each. */
export function compareNames(a: Named, b: Named): number {
  if (a.initial !== b.initial) return a.initial < b.initial ? -1 : 1
  return compare(a.title, b.title)
}

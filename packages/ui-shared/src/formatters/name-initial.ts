/** No syllable begins with I, U or V. */
const LETTERS = [...'ABCDEFGHJKLMNOPQRSTWXYZ']

/** Where the collation itself begins each letter. */
const boundaryOf = (letter: string): string => `\uFDD0${letter}`

const isHan = (character: string): boolean => character >= '\u4E00' && character <= '\u9FA5'

/** Most people share their surname with others. */
const known = new Map<string, string>()
let collator: Intl.Collator | undefined

function initialOf(character: string): string {
  if (/^[a-z]$/i.test(character)) return character.toUpperCase()
  if (!isHan(character)) return '#'
  collator ??= new Intl.Collator('zh-CN')
  const { compare } = collator
  return LETTERS.findLast((letter) => compare(character, boundaryOf(letter)) >= 0) ?? '#'
}

/** The letter under which people look for a name; "#" for what has none. */
export function nameInitial(name: string): string {
  const first = name.trim().charAt(0)
  const initial = known.get(first) ?? initialOf(first)
  known.set(first, initial)
  return initial
}

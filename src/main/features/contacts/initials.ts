const { compare } = new Intl.Collator('zh-CN')

/** No syllable begins with I, U or V. */
const LETTERS = [...'ABCDEFGHJKLMNOPQRSTWXYZ']

/** Where the collation itself begins each letter. */
const boundaryOf = (letter: string): string => `\uFDD0${letter}`

const isHan = (character: string): boolean => character >= '\u4E00' && character <= '\u9FA5'

/** The letter under which people look for a name; "#" for what has none. */
export function nameInitial(name: string): string {
  const first = name.trim().charAt(0)
  if (/^[a-z]$/i.test(first)) return first.toUpperCase()
  if (!isHan(first)) return '#'
  return LETTERS.findLast((letter) => compare(first, boundaryOf(letter)) >= 0) ?? '#'
}

/** By letter, those without one first; the names of each letter in their order. */
export function groupByInitial<Item extends { readonly title: string; readonly initial: string }>(
  items: readonly Item[],
): { readonly initial: string; readonly items: readonly Item[] }[] {
  const groups = Map.groupBy(items, ({ initial }) => initial)
  return ['#', ...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].flatMap((initial) => {
    const items = groups.get(initial)?.sort((a, b) => compare(a.title, b.title))
    return items ? [{ initial, items }] : []
  })
}

import { splitGraphemes } from './graphemes.ts'

/** The length that limits nicknames and remarks: in characters, as their readers count them. */
export const identityFieldLength = (text: string): number => [...splitGraphemes(text)].length

export const limitIdentityField = (text: string, maximum: number): string =>
  [...splitGraphemes(text)].slice(0, maximum).join('')

/** Where an edit makes the text too long, what was put in is cut, and not what stood behind it. */
export function limitIdentityFieldEdit(previous: string, next: string, maximum: number): string {
  const [before, after] = [previous, next].map((text) => [...splitGraphemes(text)])
  if (after.length <= maximum) return next
  let end = 0
  while (end < before.length && before.at(-1 - end) === after.at(-1 - end)) end++
  const kept = after.slice(after.length - end)
  const edited = after.slice(0, Math.max(0, maximum - end))
  // Signs that stood apart may have joined, or come apart.
  return limitIdentityField([...edited, ...kept].join(''), maximum)
}

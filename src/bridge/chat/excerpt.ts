/** More than the widest window shows in one line. */
const MAX_LENGTH = 500

/**
 * The beginning of a text, for where it stands in one line. The page lays out all that it is given,
 * also what it hides, and a stranger can write a text that takes it minutes.
 */
export function excerpt(text: string): string {
  if (text.length <= MAX_LENGTH) return text
  const beginning = text.slice(0, MAX_LENGTH - 1).replace(/[\ud800-\udbff]$/, '')
  return `${beginning}…`
}

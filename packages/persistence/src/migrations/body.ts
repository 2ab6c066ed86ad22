const ESCAPE = '\u0001'

/** SQLite's functions end a text at U+0000, with which every framed message begins. */
export const encodeBody = (text: string): string =>
  text.includes('\0') || text.startsWith(ESCAPE) ? ESCAPE + JSON.stringify(text) : text

/** Empty where nothing is stored, or nothing readable. */
export function decodeBody(stored: string | null): string {
  if (!stored?.startsWith(ESCAPE)) return stored ?? ''
  try {
    const text: unknown = JSON.parse(stored.slice(ESCAPE.length))
    return typeof text === 'string' ? text : ''
  } catch {
    return ''
  }
}

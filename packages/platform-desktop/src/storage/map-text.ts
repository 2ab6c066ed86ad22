/** The order of the entries is that in which their keys were first written. */
export const formatMap = (map: ReadonlyMap<string, string>): string =>
  JSON.stringify({ version: 1, entries: [...map] })

const isEntry = (raw: unknown): raw is [string, string] =>
  Array.isArray(raw) && raw.length === 2 && raw.every((text) => typeof text === 'string')

/** Takes nothing that `formatMap` would not have written: a write replaces the whole file. */
export function parseMap(text: string): Map<string, string> {
  const raw: unknown = JSON.parse(text)
  if (raw && typeof raw === 'object' && 'version' in raw && 'entries' in raw) {
    const { version, entries } = raw
    if (version === 1 && Array.isArray(entries) && entries.every(isEntry)) {
      const map = new Map(entries)
      if (map.size === entries.length) return map
    }
  }
  throw new SyntaxError('not a map of strings')
}

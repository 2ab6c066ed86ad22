import { pathToFileURL } from 'node:url'
import type { Plugin } from 'esbuild'

/** Each text in a function of its own: the page neither reads nor keeps those that nobody asks for. */
const codeOf = (value: unknown, languages?: readonly string[]): string => {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value)
  const texts = Object.entries(value)
    .filter(([name]) => languages?.includes(name) ?? true)
    .map(([name, text]) => `get ${JSON.stringify(name)}() { return ${JSON.stringify(text)} }`)
  return `{ ${texts.join(', ')} }`
}

/**
 * Runs the module that packs the pages' texts, and bundles what it exports in its place: all
 * languages, or some for a comparison.
 */
export const packTexts = (languages?: readonly string[]): Plugin => ({
  name: 'packed-texts',
  setup(build) {
    build.onLoad({ filter: /\/i18n\/packed\.ts$/ }, async ({ path }) => {
      const values: object = await import(pathToFileURL(path).href)
      const lines = Object.entries(values).map(
        ([name, value]) => `export const ${name} = ${codeOf(value, languages)}`,
      )
      return { contents: lines.join('\n') }
    })
  },
})

export const packedTexts = packTexts()

import type { Plugin } from 'esbuild'

/**
 * Runs the module that packs the pages' texts, and bundles what it exports in its place: all
 * languages, or some for a comparison.
 */
export const packTexts = (languages?: readonly string[]): Plugin => ({
  name: 'packed-texts',
  setup(build) {
    build.onLoad({ filter: /\/i18n\/packed\.ts$/ }, async ({ path }) => {
      const values: object = await import(path)
      const lines = Object.entries(values).map(
        ([name, value]) =>
          `export const ${name} = ${JSON.stringify(value, typeof value === 'string' ? undefined : languages?.slice())}`,
      )
      return { contents: lines.join('\n') }
    })
  },
})

export const packedTexts = packTexts()

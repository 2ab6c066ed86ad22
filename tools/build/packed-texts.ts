import type { Plugin } from 'esbuild'

/** Runs the module that packs the pages' texts, and bundles what it exports in its place. */
export const packedTexts: Plugin = {
  name: 'packed-texts',
  setup(build) {
    build.onLoad({ filter: /\/i18n\/packed\.ts$/ }, async ({ path }) => {
      const values: object = await import(path)
      const lines = Object.entries(values).map(
        ([name, value]) => `export const ${name} = ${JSON.stringify(value)}`,
      )
      return { contents: lines.join('\n') }
    })
  },
}

/*
 * Opens a page in a desktop started by the shell's tests, with the bridge script in it and the
 * registry behind it. The two page scripts and the scene are bundled first; then the program
 * starts, opens the window and loads the scene, which attaches that window to a registry.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'esbuild'
import { bundleProgram } from '../../../../tools/build/bundle.ts'
import type { DesktopGlobals } from '../../../bridge/index.ts'
import type { createDesktop } from '../../../shell/testing/desktop.ts'

declare global {
  /** In the page: what the bridge gave it. */
  var bridged: DesktopGlobals
}

const bridge = join(import.meta.dirname, '../../../bridge')

/**
 * Bundles the source in memory. Its imports resolve from the bridge's folder, and the `iife`
 * format lets the result run as a plain script.
 */
async function bundlePageScript(contents: string): Promise<string> {
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: bridge, loader: 'ts' },
    bundle: true,
    format: 'iife',
    write: false,
  })
  return outputFiles[0].text
}

/** A page in the real engine, on the real registry. */
export async function openBridgedPage({ home, start }: Awaited<ReturnType<typeof createDesktop>>) {
  const scene = join(home, 'scene')
  const [script, page] = await Promise.all([
    bundlePageScript(readFileSync(join(bridge, 'script.ts'), 'utf8')),
    bundlePageScript(
      "import { desktopGlobals } from './index.ts'\nglobalThis.bridged = desktopGlobals()",
    ),
    bundleProgram(join(import.meta.dirname, 'scene.ts'), scene),
  ])
  const program = await start()
  await program.run(
    async ({ shell, open }, scene, script, page) => {
      // In here `scene` is the path of the bundled module, not the folder of that name outside.
      const { window, url } = await open(`<script>${page}</script>`, script)
      // An `import` would be rewritten for the tests' own process.
      const { openScene } = process.getBuiltinModule('node:module').createRequire(scene)(scene)
      // Awaited, so that the window is attached before the test gets its page.
      await openScene(shell, window, url)
    },
    join(scene, 'main.mjs'),
    script,
    page,
  )
  return program.page()
}

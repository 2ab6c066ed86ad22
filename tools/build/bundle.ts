import { cpSync, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join, relative, resolve } from 'node:path'
import { build } from 'esbuild'
import { packagesIn } from './licences.ts'
import { packedTexts } from './packed-texts.ts'

const modules = resolve(import.meta.dirname, '../../node_modules')

/** They load binaries from beside their own files, so they stay packages. */
const WHOLE = ['better-sqlite3-multiple-ciphers', 'sharp']

/** Sources and the binaries of other systems, which no running program reads. */
const UNUSED = /better-sqlite3-multiple-ciphers\/(deps|src|prebuilds\/(?!linux-x64|linux-arm64))/

function copyPackage(name: string, folder: string): void {
  const from = join(modules, name)
  const to = join(folder, 'node_modules', name)
  if (!existsSync(from) || existsSync(to)) return
  // File by file: a copied folder is read-only if the package's is, and the next build has to remove it.
  for (const entry of readdirSync(from, { recursive: true, withFileTypes: true })) {
    const file = join(entry.parentPath, entry.name)
    if (entry.isFile() && !UNUSED.test(file)) cpSync(file, join(to, relative(from, file)))
  }
  const { dependencies, optionalDependencies } = JSON.parse(
    readFileSync(join(from, 'package.json'), 'utf8'),
  )
  const needed = { ...dependencies, ...optionalDependencies }
  for (const other of Object.keys(needed)) copyPackage(other, folder)
}

/**
 * Makes a folder that runs from anywhere: `main.mjs` and beside it what cannot be bundled, and the
 * code of other processes under their names. Answers the packages that the bundle holds.
 */
export async function bundleProgram(
  entry: string,
  folder: string,
  processes: Readonly<Record<string, string>> = {},
): Promise<string[]> {
  rmSync(folder, { recursive: true, force: true })
  const { metafile } = await build({
    entryPoints: { main: entry, ...processes },
    outdir: folder,
    outExtension: { '.js': '.mjs' },
    bundle: true,
    splitting: true, // what is imported later is loaded later
    platform: 'node',
    target: 'node24',
    format: 'esm',
    // The running program keeps its text, at two bytes a letter if a comment has a wide one.
    minifyWhitespace: true,
    sourcemap: 'linked',
    metafile: true,
    plugins: [packedTexts],
    external: WHOLE,
    logLevel: 'warning',
    // Packages of the older kind call `require` for Node's own modules.
    banner: {
      js: "import { createRequire as requireFrom } from 'node:module'; const require = requireFrom(import.meta.url);",
    },
  })
  const imported = Object.values(metafile.outputs).flatMap(({ imports }) => imports)
  for (const name of WHOLE) {
    if (imported.some(({ path }) => path === name)) copyPackage(name, folder)
  }
  return packagesIn(metafile)
}

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { build } from 'esbuild'
import { type BrowserContextOptions, chromium } from 'playwright-core'
import { packTexts } from '../../../tools/build/packed-texts.ts'
import { buildPages, INJECTED } from '../../../tools/build/pages.ts'

const SIZES = {
  usual: { width: 1280, height: 832 },
  least: { width: 960, height: 600 },
} as const

/** Who is signed in, where a test wants anybody to be. */
export const ACCOUNT = `did:vq:${'a1'.repeat(16)}`

const PAGE = join(import.meta.dirname, 'page.tsx')

export type Browser = Awaited<ReturnType<typeof openBrowser>>

interface OpenOptions {
  entry?: string
  measures?: boolean
  /** If the page has only some. */
  languages?: readonly string[]
}

/**
 * The built page over a made-up program, in a browser without a window. React complains of more
 * while it develops; for measurements it is the React that users get.
 */
export async function openBrowser({ entry = PAGE, measures = false, languages }: OpenOptions = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'quorl-page-'))
  await buildPages(folder)
  await build({
    entryPoints: { page: entry },
    outdir: folder,
    bundle: true,
    format: 'iife',
    jsx: 'automatic',
    charset: 'utf8', // as in the program
    plugins: [packTexts(languages)],
    inject: INJECTED,
    external: ['*.svg', '*.png', '*.ttf'],
    logLevel: 'warning',
    ...(measures && { minify: true, define: { 'process.env.NODE_ENV': '"production"' } }),
  })
  const browser = await chromium.launch({
    executablePath: '/usr/bin/chromium',
    args: ['--no-sandbox'],
  })

  return {
    /** Whatever the page complains about, its policy's refusals among them, goes to `complain`. */
    async open(
      size: keyof typeof SIZES = 'usual',
      { account = '', ...options }: BrowserContextOptions & { account?: string } = {},
      complain: (line: string) => void = console.error,
    ) {
      const context = await browser.newContext({
        viewport: SIZES[size],
        locale: 'zh-CN',
        ...options,
      })
      const page = await context.newPage()
      page.on('console', (line) => {
        if (line.type() === 'error' || line.type() === 'warning') complain(line.text())
      })
      page.on('pageerror', (error) => complain(String(error)))
      const url = pathToFileURL(join(folder, 'page.html'))
      if (account) url.searchParams.set('account', account)
      await page.goto(url.href)
      return page
    },

    async close(): Promise<void> {
      await browser.close()
      rmSync(folder, { recursive: true })
    },
  }
}

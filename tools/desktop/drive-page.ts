import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'

/**
 * The page of an engine that was started with a port for it, driven past whoever started it. Each
 * engine gives its page once, so that nobody waits for one and gets that of its predecessor.
 */
export async function drivePage(engineDirectory: string): Promise<Page> {
  const file = join(engineDirectory, 'DevToolsActivePort')
  const read = () => (existsSync(file) ? readFileSync(file, 'utf8') : '')
  while (!read().includes('\n')) await wait(10)
  const [port] = read().split('\n')
  rmSync(file)
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const [page] = browser.contexts()[0].pages()
  page.on('dialog', () => {}) // the program answers
  return page
}

/** When it drew something for the first time, by a clock that all processes share. */
export const paintedAt = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const paints = () => performance.getEntriesByType('paint')
    while (paints().length === 0) await new Promise((resolve) => setTimeout(resolve, 10))
    return performance.timeOrigin + paints()[0].startTime
  })

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'

/** Each engine gives its port once, so that nobody waits for one and gets that of its predecessor. */
async function connect(engineDirectory: string): Promise<Browser> {
  const file = join(engineDirectory, 'DevToolsActivePort')
  const read = () => (existsSync(file) ? readFileSync(file, 'utf8') : '')
  while (!read().includes('\n')) await wait(10)
  const [port] = read().split('\n')
  rmSync(file)
  return chromium.connectOverCDP(`http://127.0.0.1:${port}`)
}

/**
 * The page of an engine that was started with a port for it, driven past whoever started it. Settles
 * once the window has left the empty page that it starts with.
 */
export async function drivePage(engineDirectory: string): Promise<Page> {
  const [context] = (await connect(engineDirectory)).contexts()
  context.on('dialog', () => {}) // the program answers
  const page = context.pages()[0] ?? (await context.waitForEvent('page'))
  await page.waitForURL(({ pathname }) => !/(^|\/)blank(\.html)?$/.test(pathname))
  return page
}

/** When it drew something for the first time, by a clock that all processes share. */
export const paintedAt = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const paints = () => performance.getEntriesByType('paint')
    while (paints().length === 0) await new Promise((resolve) => setTimeout(resolve, 10))
    return performance.timeOrigin + paints()[0].startTime
  })

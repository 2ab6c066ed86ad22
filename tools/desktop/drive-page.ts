import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'

/** The page of a program whose engine has a port for tests, driven past the program itself. */
export async function drivePage(engineDirectory: string): Promise<Page> {
  const [port] = readFileSync(join(engineDirectory, 'DevToolsActivePort'), 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const [page] = browser.contexts()[0].pages()
  page.on('dialog', () => {}) // the program answers
  return page
}

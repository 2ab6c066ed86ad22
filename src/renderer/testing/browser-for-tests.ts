import { beforeAll } from 'vitest'
import { type Browser, openBrowser } from './open-page.ts'

/** For building the page and starting the browser on a machine that is busy with other tests. */
const PATIENCE_MS = 120_000

/** One browser for all tests of the file that calls this. */
export function browserForTests(
  options?: Parameters<typeof openBrowser>[0],
): Pick<Browser, 'open'> {
  let browser: Browser
  beforeAll(async () => {
    browser = await openBrowser(options)
    return browser.close
  }, PATIENCE_MS)
  return { open: (...page) => browser.open(...page) }
}

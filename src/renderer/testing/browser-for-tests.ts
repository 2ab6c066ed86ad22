import { beforeAll, vi } from 'vitest'
import { type Browser, openBrowser } from './open-page.ts'

/** Long enough for a machine that is busy with other tests. */
const PATIENCE_MS = 120_000

/** One browser for all tests of the file that calls this. */
export function browserForTests(
  options?: Parameters<typeof openBrowser>[0],
): Pick<Browser, 'open'> {
  vi.setConfig({ testTimeout: PATIENCE_MS, hookTimeout: PATIENCE_MS })
  let browser: Browser
  beforeAll(async () => {
    browser = await openBrowser(options)
    return browser.close
  })
  return { open: (...page) => browser.open(...page) }
}

/*
 * Measures what the texts of all languages cost at the start. One browser has the page with every
 * catalog, the other with Thai and Chinese alone, and both open it in Thai, so that the catalogs
 * make the difference. Both timings go to inTurns, whose result is spread into the single row.
 */
import type { Page } from 'playwright-core'
import type { BenchRow } from '../../../tools/bench/compare.ts'
import { openBrowser } from '../testing/open-page.ts'
import { inTurns } from '../testing/time-to-paint.ts'

const STARTS = 41

async function timeToFirstPaint(page: Page): Promise<number> {
  // A reload begins a new timeline, so the entry found below belongs to this start and not to the
  // one before.
  await page.reload()
  await page.waitForFunction(
    () => performance.getEntriesByName('first-contentful-paint').length > 0,
  )
  return page.evaluate(
    () => performance.getEntriesByName('first-contentful-paint')[0]?.startTime ?? 0,
  )
}

/** Everybody's page brings the texts of all languages. */
export default async function languages(): Promise<BenchRow[]> {
  const all = await openBrowser({ measures: true })
  // Chinese is what the workspace speaks.
  const one = await openBrowser({ measures: true, languages: ['th', 'zh-Hans'] })
  try {
    const [page, floor] = await Promise.all(
      [all, one].map((browser) => browser.open('usual', { locale: 'th' })),
    )
    return [
      {
        measured: 'page: start in Thai, beside the same page built with one catalog',
        noticed: 'the start',
        ...(await inTurns(STARTS, [() => timeToFirstPaint(page), () => timeToFirstPaint(floor)])),
        target: 1.1,
      },
    ]
  } finally {
    // Runs after a failed measurement too.
    await Promise.all([all.close(), one.close()])
  }
}

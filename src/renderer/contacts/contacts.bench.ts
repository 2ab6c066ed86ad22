/*
 * Measures in a real browser how long the contacts page takes to paint, once for opening its tab
 * and once for a search, each with 2,000 people and with 200. Both go through openWith, which
 * fills a fresh page, and then openTab. The two sizes are handed to inTurns as a pair of
 * functions, and its result is spread into the row that is returned.
 */
import type { Page } from 'playwright-core'
import type { BenchRow } from '../../../tools/bench/compare.ts'
import { fakePeople } from '../testing/fake-contacts.ts'
import { ACCOUNT, openBrowser } from '../testing/open-page.ts'
import { inTurns, timeToPaint } from '../testing/time-to-paint.ts'

const OPENINGS = 7
const SEARCHES = 15

/** The page as users get it, over a made-up program. */
export default async function contacts(): Promise<BenchRow[]> {
  const browser = await openBrowser({ measures: true })

  async function openWith(count: number): Promise<Page> {
    const page = await browser.open('usual', { account: ACCOUNT })
    await page.evaluate((people) => program.contacts.setPeople(people), fakePeople(count))
    return page
  }
  const openTab = (page: Page) =>
    timeToPaint(page, { event: 'click', selector: '.contact-row' }, () =>
      page.getByTestId('nav-contacts').click(),
    )
  // Each call opens a page of its own and closes it again, so that every opening is a first one
  // and nothing drawn earlier shortens it.
  const first = (count: number) => async () => {
    const page = await openWith(count)
    const time = await openTab(page)
    await page.close()
    return time
  }

  async function search(count: number) {
    const page = await openWith(count)
    await openTab(page)
    const box = page.getByRole('textbox', { name: '搜索', exact: true })
    // The page is filled and its tab opened once, outside what is timed; only this function is
    // repeated.
    return async (): Promise<number> => {
      await box.fill('A')
      // Marks left from the search before could be taken for the new result, so they have to be
      // gone before Enter is pressed.
      await page.waitForSelector('.contact-row mark', { state: 'detached' })
      const time = await timeToPaint(
        page,
        { event: 'keydown', selector: '.contact-row mark' },
        () => box.press('Enter'),
      )
      await box.press('Escape')
      return time
    }
  }

  try {
    return [
      {
        measured: 'page: click to first paint of 2,000 contacts, beside 200',
        noticed: 'searches and contacts',
        ...(await inTurns(OPENINGS, [first(2000), first(200)])),
        target: 15,
      },
      {
        measured: 'page: Enter to what was found among 2,000 contacts, beside 200',
        noticed: 'searches and contacts',
        ...(await inTurns(SEARCHES, [await search(2000), await search(200)])),
        target: 15,
      },
    ]
  } finally {
    // Also ends the two search pages, which nothing above closes, and does so when a measurement
    // throws.
    await browser.close()
  }
}

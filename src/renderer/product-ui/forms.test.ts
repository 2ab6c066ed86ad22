/*
 * Tries the choice of people and the choice of pictures in a browser page, a new one before each
 * test. The page's `madeUp` stands in for the source of contacts: it notes each request and can
 * hold its answers back or let them fail. Tests wait for a certain row or text before they go on,
 * since answers arrive later than the keys that ask for them.
 */
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeEach, expect, it } from 'vitest'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { keyboardOf } from '../testing/keyboard.ts'
import { followToasts } from '../testing/toasts.ts'

const browser = browserForTests({ entry: join(import.meta.dirname, 'testing/forms.tsx') })
let page: Page
beforeEach(async () => {
  page = await browser.open('least')
  return () => page.close()
})

/**
 * Each entry is the search, a colon and where to go on from: `:` is the first request without a
 * search, `:30` the one after 30 rows.
 */
const asked = () => page.evaluate(() => madeUp.asked)
const row = (name: string) => page.getByRole('checkbox', { name, exact: true })

// Person 75 is not among the first 30 rows, so its arrival shows that the list is that of the
// search before any key goes to it. Space checks the row that the arrows reached and, after End,
// the last one, which makes two.
it('finds, chooses and goes on by keyboard, and gives the focus back', async () => {
  const { press, focused, reach } = keyboardOf(page)
  const told = await followToasts(page)
  await reach('people')
  await press('Enter')
  expect(await focused()).toBe('Search DID / username')
  await page.keyboard.type('Person 7')
  await row('Person 75').waitFor()

  await press('Tab', 'ArrowDown', 'ArrowDown', 'Space', 'End', 'Space')
  expect(await page.getByRole('checkbox', { checked: true }).count()).toBe(2)
  await press('Tab', 'Tab', 'Enter')
  await told('2 selected')

  await press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await focused()).toBe('people')
})

// The 75 rows come in three requests. A scroll to the end causes the second, and the End key the
// third.
it('asks for more rows near the end, and begins at the top for another search', async () => {
  await page.getByRole('button', { name: 'people' }).click()
  const list = page.getByRole('group', { name: 'Contacts' })
  await row('Person 30').waitFor()
  expect(await asked()).toEqual([':'])

  await list.evaluate((element) => element.scrollTo(0, element.scrollHeight))
  await row('Person 60').waitFor()
  await list.press('End')
  await row('Person 75').waitFor()
  expect(await asked()).toEqual([':', ':30', ':60'])

  await page.getByRole('textbox').fill('Person')
  await row('Person 30').waitFor()
  expect(await list.evaluate((element) => element.scrollTop)).toBe(0)
})

it('shows what a search came to, and tries a failed one again', async () => {
  await page.getByRole('button', { name: 'people' }).click()
  await row('Person 1').waitFor()
  const search = page.getByRole('textbox')
  // Holding the answer keeps the loading state on the page long enough to look at. The former rows
  // have to be gone by then, not only once the answer is there.
  await page.evaluate(() => madeUp.hold())
  await search.fill(' nobody ')
  expect(await page.getByRole('status').textContent()).toMatch(/^Loading/)
  expect(await row('Person 1').count()).toBe(0)
  await page.evaluate(() => madeUp.release())
  // The spaces around the search are dropped before it is quoted.
  await page.getByText('No contacts match “nobody”').waitFor()

  await page.evaluate(() => {
    madeUp.fails = true
  })
  await search.fill('Person 75')
  const retry = page.getByRole('button', { name: /Retry/ })
  await retry.waitFor()
  await page.evaluate(() => {
    madeUp.fails = false
  })
  await retry.press('Enter')
  await row('Person 75').waitFor()
  // The Retry button goes away with the failure, and the focus it had moves to the list instead of
  // getting lost.
  expect(await keyboardOf(page).focused()).toBe('Contacts')
})

// The text goes in at once, as a paste does. Of its 5000 characters, 4096 are asked for.
it('searches for no more of a pasted text than can be asked for', async () => {
  await page.getByRole('button', { name: 'people' }).click()
  await page.getByRole('textbox').focus()
  await page.keyboard.insertText('x'.repeat(5000))
  await page.getByText('No contacts match').waitFor()
  expect((await asked()).at(-1)).toBe(`${'x'.repeat(4096)}:`)
})

// Two steps on and one back from Clay 2 end at Clay 3, which Enter chooses. The next Tab leaves
// for Cancel, so the pictures are a single stop.
it('leads through the pictures with the arrows, from the one that is chosen', async () => {
  const { press, focused } = keyboardOf(page)
  await page.getByRole('button', { name: 'pictures' }).click()
  await page.getByRole('button', { pressed: true }).waitFor()
  await press('Tab')
  expect(await focused()).toBe('Clay 2')
  await press('ArrowRight', 'ArrowRight', 'ArrowLeft', 'Enter')
  expect(await page.getByRole('button', { pressed: true }).getAttribute('aria-label')).toBe(
    'Clay 3',
  )
  await press('Tab')
  expect(await focused()).toBe('Cancel')
})

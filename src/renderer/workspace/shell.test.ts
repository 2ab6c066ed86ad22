import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { keyboardOf } from '../testing/keyboard.ts'

const browser = browserForTests({ entry: join(import.meta.dirname, 'testing/shell.tsx') })
let page: Page
beforeAll(async () => {
  page = await browser.open()
})

const edges = async (role: 'region' | 'main' | 'complementary', name?: string) => {
  const box = await page.getByRole(role, { name }).boundingBox()
  return box && [box.x, box.x + box.width]
}

it.each([
  ['the narrowest window', 960, [72, 332], [332, 960]],
  ['one in between', 1120, [72, 352], [352, 1120]],
  ['one that is wide enough for all', 1280, [72, 372], [372, 980]],
])('divides %s', async (_, width, column, main) => {
  await page.setViewportSize({ width, height: 600 })
  const toast = await page.getByText('Saved').boundingBox()
  const middle = toast && toast.x + toast.width / 2

  expect([await edges('region', 'Chats'), await edges('main')]).toEqual([column, main])
  expect(await edges('complementary')).toEqual([width - 300, width])
  // Halves of a text's width are rounded, which depends on the fonts that are installed.
  expect(middle).toBeCloseTo((main[0] + 1 + width - 300) / 2, 1)
})

it('brings the details back where the user left them', async () => {
  const content = page.getByText('About Bob').locator('..')
  await content.evaluate((element) => element.scrollTo(0, 500))
  await page.getByRole('button', { name: 'Close', exact: true }).click()
  await content.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Open' }).click()
  expect(await content.evaluate((element) => element.scrollTop)).toBe(500)
})

it('leaves only the title bar within reach while a picture covers the rest', async () => {
  const { press, focused } = keyboardOf(page)
  await page.getByRole('button', { name: 'View' }).click()
  await page.getByRole('button', { name: 'Maximize window' }).focus()
  await press('Tab')
  expect(await focused()).toBe('Close window')
  await press('Tab')
  expect(await focused()).toBe('Leave')
})

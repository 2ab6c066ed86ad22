import type { Page } from 'playwright-core'
import { expect } from 'vitest'

/** For getting through a page without a mouse. */
export function keyboardOf(page: Page) {
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }

  /** Its name, or its text. Nothing where the focus is lost. */
  const focused = () =>
    page.evaluate(() => {
      const { activeElement } = document
      if (activeElement === document.body) return ''
      return activeElement?.getAttribute('aria-label') ?? activeElement?.textContent
    })

  /** Goes on to the control of that name. */
  const reach = async (name: string) => {
    for (let tabs = 0; tabs < 20 && (await focused()) !== name; tabs++) await press('Tab')
    expect(await focused()).toBe(name)
  }

  return { press, focused, reach }
}

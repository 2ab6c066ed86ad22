import type { Page } from 'playwright-core'

declare global {
  /** What toasts have said on the page. */
  var told: Set<string>
}

/**
 * Gives what waits until a toast has said something. The toast itself may be gone before a busy
 * machine looks.
 */
export async function followToasts(page: Page): Promise<(message: string) => Promise<unknown>> {
  await page.evaluate(() => {
    globalThis.told = new Set()
    new MutationObserver(() => {
      const toasts = document.querySelectorAll('[data-testid="desktop-toast"]')
      for (const { textContent } of toasts) told.add(textContent ?? '')
    }).observe(document, { childList: true, subtree: true, characterData: true })
  })
  return (message) => page.waitForFunction((message) => told.has(message), message)
}

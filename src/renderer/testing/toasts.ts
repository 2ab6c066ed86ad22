import type { Page } from 'playwright-core'

/**
 * Gives what waits until a toast has said something, anywhere or in one place of the page. The toast
 * itself may be gone before a busy machine looks.
 */
export async function followToasts(
  page: Page,
  place = '',
): Promise<(message: string) => Promise<unknown>> {
  const told = await page.evaluateHandle((toasts) => {
    const told = new Set<string>()
    new MutationObserver(() => {
      for (const { textContent } of document.querySelectorAll(toasts)) told.add(textContent ?? '')
    }).observe(document, { childList: true, subtree: true, characterData: true })
    return told
  }, `${place} [data-testid="desktop-toast"]`)
  return (message) =>
    page.waitForFunction(([told, text]) => told.has(text), [told, message] as const)
}

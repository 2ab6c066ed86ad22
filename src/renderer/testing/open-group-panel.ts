import type { Page } from 'playwright-core'

/** Opens a group with its panel. Nothing there is found by its texts: they are in any language. */
export async function openGroupPanel(page: Page) {
  await page.locator('[data-conversation-id="4"]').click()
  await page.locator('.chat-header button').last().click()
  return {
    row: (id: string) => page.locator(`[data-group-info-row="${id}"]`),
    leave: async () => {
      await page.keyboard.press('Escape')
      await page.locator('dialog').waitFor({ state: 'detached' })
    },
  }
}

import type { Page } from 'playwright-core'
import type { ChatMessageView } from '../../bridge/chat/index.ts'

/** Opens the first conversation of the made-up program, with that history behind it. */
export async function openChat(page: Page, messages: readonly ChatMessageView[], loaded?: number) {
  await page.evaluate(
    (history) => void program.chat.histories.set('1', JSON.parse(history)),
    JSON.stringify({ messages, loaded }),
  )
  await page.getByRole('button', { name: /韩梅梅/ }).click()
  await page.waitForFunction(
    () => document.querySelectorAll('.message').length >= program.chat.thread().messages().length,
  )
}

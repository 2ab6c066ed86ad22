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

/** Opens chats only once the test says so, and each with this draft. */
export const holdChats = (page: Page, text = '') =>
  page.evaluateHandle((text) => {
    const { promise, resolve } = Promise.withResolvers<undefined>()
    const { client, thread } = program.chat
    const { open } = client
    client.open = async (scope) => {
      await promise
      const opened = await open(scope)
      thread(scope.conversationId).change({ composer: { mode: 'text', text } })
      return opened
    }
    return { open: () => resolve(undefined) }
  }, text)

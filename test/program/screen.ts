import type { Page } from 'playwright-core'
import type { MessageStatus } from '../../src/bridge/chat/index.ts'
import type { DesktopGlobals } from '../../src/bridge/index.ts'

/** Long enough for a machine that is busy with other tests. */
export const PATIENCE = { timeout: 60_000 }

/** A bubble: what it says, and for an own one how far it has come. */
export type Line = [text: string, state: MessageStatus | 'theirs']

const MARKS = {
  发送中: 'sending',
  已发送: 'sent',
  已送达: 'delivered',
  已读: 'read',
} as const

/** What a person sees in the window and does there. */
export function onScreen(page: Page) {
  page.setDefaultTimeout(PATIENCE.timeout)
  const composer = page.getByRole('textbox', { name: '输入消息' })
  const conversation = page.locator('.conversation-row').first()

  return {
    page,
    composer,
    /** The uppermost one of the list. */
    conversation,

    async openChat(): Promise<void> {
      await conversation.click()
      await page.locator('.message').last().waitFor()
    },

    /** Completes when the text stands in the chat. */
    async write(text: string): Promise<void> {
      await composer.fill(text)
      await composer.press('Enter')
      await page.waitForFunction((text) => {
        const own = [...document.querySelectorAll('.message[data-mine="true"] .bubble')]
        return own.at(-1)?.firstChild?.textContent === text
      }, text)
    },

    /** The open chat, oldest first, as far as it is loaded. */
    lines: (): Promise<Line[]> =>
      page.locator('.message').evaluateAll(
        (rows, marks: Readonly<Record<string, MessageStatus>>) =>
          rows.map((row): Line => {
            const bubble = row.querySelector('.bubble')
            const text = bubble?.firstChild?.textContent ?? ''
            if (row.getAttribute('data-mine') !== 'true') return [text, 'theirs']
            return [text, marks[bubble?.querySelector('img')?.alt ?? ''] ?? 'failed']
          }),
        MARKS,
      ),

    /** Loads older messages until the chat begins with this text. */
    async scrollBackTo(first: string, timeout: number): Promise<void> {
      await page.waitForFunction(
        (first) => {
          const viewport = document.querySelector('.desktop-messages-viewport')
          // Like a wheel, it leaves the start and comes back.
          viewport?.scrollBy(0, Math.random() < 0.5 ? -1e9 : 10)
          return document.querySelector('.message .bubble')?.firstChild?.textContent === first
        },
        first,
        { timeout },
      )
    },

    isMinimized: (): Promise<boolean> =>
      page.evaluate(async () => {
        const { desktopWindow } = globalThis as unknown as DesktopGlobals
        const answer = await desktopWindow.getSnapshot()
        return answer.ok && answer.value.minimized
      }),

    /** The badge of the uppermost conversation. */
    async unread(): Promise<number> {
      const [label = '0'] = await conversation.locator('.conversation-row-unread').allInnerTexts()
      return Number(label)
    },
  }
}

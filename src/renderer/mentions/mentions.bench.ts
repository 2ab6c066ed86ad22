/*
 * Measures how long a key press takes to be painted in a long chat whose draft names somebody,
 * against a plain text area in the same browser. Both pages are set up first, then `inTurns`
 * alternates between them.
 */
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { BenchRow } from '../../../tools/bench/compare.ts'
import { livelyHistory } from '../testing/fake-chat.ts'
import { openChat } from '../testing/open-chat.ts'
import { openBrowser } from '../testing/open-page.ts'
import { inTurns, timeToPaint } from '../testing/time-to-paint.ts'

const KEYS = 101
const MESSAGES = 10_000

/** Drafts that name somebody are drawn a second time, to colour them. */
export default async function mentions(): Promise<BenchRow[]> {
  const entry = join(import.meta.dirname, 'testing/page.tsx')
  const browser = await openBrowser({ entry, measures: true })
  try {
    const chat = await browser.open()
    await openChat(chat, livelyHistory(MESSAGES), MESSAGES)
    const bare = await browser.open()
    await bare.goto('about:blank')
    await bare.setContent('<body lang="zh-CN"><textarea cols="100" rows="5"></textarea></body>')
    for (const page of [chat, bare]) await page.focus('textarea')
    // Naming somebody first puts the mirror in place, and waiting for its mark makes sure that the
    // coloured layer is there before the first measured key.
    await chat.keyboard.type('@Lucy')
    await chat.keyboard.press('Enter')
    await chat.waitForSelector('.mention-mirror mark')

    // Goes through the six characters of "hello " over and over: round 7 types "e".
    const press = (page: Page) => (round: number) =>
      timeToPaint(page, { event: 'keydown', selector: 'textarea' }, () =>
        page.keyboard.press('hello '[round % 6]),
      )
    return [
      {
        measured: 'page: key to paint in a draft that names somebody, beside a bare text area',
        noticed: 'typing and sending',
        ...(await inTurns(KEYS, [press(chat), press(bare)])),
        target: 1.5,
      },
    ]
  } finally {
    // Runs after a failed set-up too, so no browser is left behind.
    await browser.close()
  }
}

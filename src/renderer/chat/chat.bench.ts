/*
 * Measures how long the chat takes to paint after a key and after a click, each beside a bare page
 * that does the least a browser must for the same. Both pages of a pair live in one browser and
 * are measured through `inTurns`. The bare page is the yardstick, so the rows can be judged as a
 * comparison and not by the speed of the machine alone.
 */
import type { Page } from 'playwright-core'
import type { BenchRow } from '../../../tools/bench/compare.ts'
import { fakeHistory, livelyHistory } from '../testing/fake-chat.ts'
import { openChat } from '../testing/open-chat.ts'
import { ACCOUNT, type Browser, openBrowser } from '../testing/open-page.ts'
import { inTurns, timeToPaint } from '../testing/time-to-paint.ts'

const KEYS = 101
const OPENINGS = 21

/**
 * Starts from a blank page, so none of the program's scripts or styles weigh on the yardstick.
 */
async function openBare(browser: Browser, body: string): Promise<Page> {
  const page = await browser.open()
  await page.goto('about:blank')
  await page.setContent(`<body lang="zh-CN" style="font: 14px/20px system-ui">${body}</body>`)
  return page
}

async function typing(browser: Browser): Promise<BenchRow> {
  const chat = await browser.open('usual', { account: ACCOUNT })
  await openChat(chat, livelyHistory(10_000), 10_000)
  const bare = await openBare(browser, '<textarea cols="100" rows="5"></textarea>')
  // Both fields need the focus beforehand, as the keys are pressed on the page and not on an
  // element.
  for (const page of [chat, bare]) await page.focus('textarea')

  // Goes round the six characters of "hello ": round 0 types "h", round 5 the space, and round 6
  // "h" again.
  const press = (page: Page) => (round: number) =>
    timeToPaint(page, { event: 'keydown', selector: 'textarea' }, () =>
      page.keyboard.press('hello '[round % 6]),
    )
  const times = await inTurns(KEYS, [press(chat), press(bare)])
  await Promise.all([chat.close(), bare.close()])
  return {
    measured: 'page: key to paint in a chat of 10,000 messages, beside a bare text area',
    noticed: 'typing and sending',
    ...times,
    target: 1.5,
  }
}

async function opening(browser: Browser): Promise<BenchRow> {
  const messages = fakeHistory(300)
  const chat = await browser.open('usual', { account: ACCOUNT })
  // All 300 messages are loaded, to match the 300 rows of the bare page.
  await openChat(chat, messages, messages.length)
  const bare = await openBare(
    browser,
    '<button>open</button><div style="height: 600px; overflow: auto"></div>',
  )
  // The lines are made out here and passed in, because a function given to `evaluate` runs in the
  // page and sees none of the variables around it.
  await bare.evaluate(
    (lines) => {
      // Relies on the body holding the button first and the list second.
      const [button, list] = document.body.children
      button.addEventListener('click', () => {
        for (const line of lines) list.appendChild(document.createElement('p')).textContent = line
        // Scrolls to the last row, as a chat opens at its newest message. Reading `scrollHeight`
        // also makes the engine lay out the new rows.
        list.scrollTop = list.scrollHeight
      })
    },
    messages.map(({ body }) => `${body.kind === 'text' && body.text} 9:05`),
  )

  // Leaves for the other conversation first, and waits until the last message is gone. Otherwise
  // the selector would match the row of the round before, and the time would say nothing of
  // opening.
  async function openReal(): Promise<number> {
    await chat.click('[data-conversation-id="2"]')
    await chat.waitForSelector('[data-message-id="m299"]', { state: 'detached' })
    return timeToPaint(chat, { event: 'click', selector: '[data-message-id="m299"]' }, () =>
      chat.click('[data-conversation-id="1"]'),
    )
  }

  // Takes out the rows of the last round, outside the measured time, so that a `p` can come only
  // from this click.
  async function openPlain(): Promise<number> {
    await bare.evaluate(() => document.querySelector('div')?.replaceChildren())
    return timeToPaint(bare, { event: 'click', selector: 'p' }, () => bare.click('button'))
  }

  return {
    measured: 'page: click to first paint of a chat of 300 messages, beside 300 plain rows',
    noticed: 'going through chats',
    ...(await inTurns(OPENINGS, [openReal, openPlain])),
    target: 1.5,
  }
}

/** The page as users get it, over a made-up program. What the bridge adds has a row of its own. */
export default async function chat(): Promise<BenchRow[]> {
  // The two measurements run one after the other, so neither slows the other down. The browser is
  // closed even if one of them throws.
  const browser = await openBrowser({ measures: true })
  try {
    return [await typing(browser), await opening(browser)]
  } finally {
    await browser.close()
  }
}

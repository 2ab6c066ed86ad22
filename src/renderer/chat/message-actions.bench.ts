import type { Page } from 'playwright-core'
import type { BenchRow } from '../../../tools/bench/compare.ts'
import { livelyHistory } from '../testing/fake-chat.ts'
import { openChat } from '../testing/open-chat.ts'
import { ACCOUNT, type Browser, openBrowser } from '../testing/open-page.ts'
import { inTurns, timeToPaint } from '../testing/time-to-paint.ts'

const ROUNDS = 21
const DELETED = 500

async function openWith(browser: Browser, count: number): Promise<Page> {
  const page = await browser.open('usual', { account: ACCOUNT })
  await openChat(page, livelyHistory(count), count)
  await page.locator('.bubble').last().focus()
  return page
}

const press = (page: Page, key: string, selector: string) =>
  timeToPaint(page, { event: 'keydown', selector }, () => page.keyboard.press(key))

const gone = (page: Page, selector: string) =>
  page.locator(selector).first().waitFor({ state: 'detached' })

async function openMenu(page: Page): Promise<number> {
  const time = await press(page, 'ContextMenu', '[role="menu"]')
  await page.keyboard.press('Escape')
  await gone(page, '[role="menu"]')
  return time
}

async function beginMarking(page: Page): Promise<number> {
  await page.keyboard.press('ContextMenu')
  await page.getByRole('menuitem', { name: '选择' }).focus()
  const time = await press(page, 'Enter', '.message-check :checked')
  await page.keyboard.press('Escape')
  await gone(page, '.message-check')
  await page.locator('.bubble').last().focus()
  return time
}

/** Needs a chat in which messages are being marked, and none is. */
async function mark(page: Page): Promise<number> {
  const time = await press(page, 'Space', '.message-check :checked')
  await page.keyboard.press('Space')
  await gone(page, '.message-check :checked')
  return time
}

/** Needs a chat in which nothing is being marked. It is the same afterwards. */
async function deleteMany(page: Page): Promise<number> {
  await page.evaluate((count) => {
    const thread = program.chat.thread()
    const ids = thread
      .messages()
      .slice(-count)
      .map(({ id }) => id)
    thread.change({ selection: { active: true, ids, confirmingDelete: true } })
  }, DELETED)
  await page.getByRole('alertdialog').getByRole('button', { name: '删除' }).focus()
  const messages = await page.evaluateHandle(() => program.chat.thread().messages())
  const time = await press(page, 'Enter', 'textarea')
  await messages.evaluate((value) => {
    program.chat.thread().change({ messages: { status: 'ready', value } })
  })
  return time
}

/** From the program's word until the end of the frame that shows it. */
const react = (page: Page) => (round: number) =>
  page.evaluate(async (count) => {
    const thread = program.chat.thread()
    const value = thread.messages().with(-1, {
      ...thread.messages()[thread.messages().length - 1],
      reactions: [{ emoji: '🔥', count, mine: false }],
    })
    // To search the whole page takes longer in a long chat, which is no cost of the program’s.
    const newest = document.querySelector('.messages')?.lastElementChild
    const start = performance.now()
    thread.change({ messages: { status: 'ready', value } })
    await new Promise((done) => {
      requestAnimationFrame(function look() {
        if (!newest?.querySelector(`[aria-label="🔥 ${count}"]`)) return requestAnimationFrame(look)
        const afterFrame = new MessageChannel()
        afterFrame.port1.onmessage = done
        afterFrame.port2.postMessage(null)
      })
    })
    return performance.now() - start
  }, round + 2)

/** The page as users get it, over a made-up program. */
export default async function messageActions(): Promise<BenchRow[]> {
  const browser = await openBrowser({ measures: true })
  const rows: BenchRow[] = []
  try {
    const [long, short] = [await openWith(browser, 10_000), await openWith(browser, 100)]
    const middling = await openWith(browser, DELETED + 100)

    async function measure(
      what: string,
      act: (page: Page) => (round: number) => Promise<number>,
      floor = { page: short, count: 100 },
    ): Promise<void> {
      const times = await inTurns(ROUNDS, [act(long), act(floor.page)])
      const measured = `page: ${what} in a chat of 10,000 messages, beside one of ${floor.count}`
      rows.push({ measured, noticed: 'going through chats', ...times, target: 1.5 })
    }

    await measure('key to a message’s menu', (page) => () => openMenu(page))
    await measure('an arriving reaction', react)
    await measure(`deleting ${DELETED} marked messages`, (page) => () => deleteMany(page), {
      page: middling,
      count: DELETED + 100,
    })
    await middling.close()
    for (const page of [long, short]) await page.locator('.bubble').last().focus()
    await measure('key to the boxes', (page) => () => beginMarking(page))
    for (const page of [long, short]) {
      await page.keyboard.press('ContextMenu')
      await page.getByRole('menuitem', { name: '选择' }).press('Enter')
      await page.locator('.message-check :checked').press('Space')
      await gone(page, '.message-check :checked')
    }
    await measure('key to a mark', (page) => () => mark(page))
    return rows
  } finally {
    await browser.close()
  }
}

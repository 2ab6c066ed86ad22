import type { Page } from 'playwright-core'
import type { BenchRow } from '../../../tools/bench/compare.ts'
import { fakeHistory } from '../testing/fake-chat.ts'
import { openChat } from '../testing/open-chat.ts'
import { ACCOUNT, openBrowser } from '../testing/open-page.ts'
import { inTurns, timeToPaint } from '../testing/time-to-paint.ts'

const MESSAGES = 200
const KEYS = 101

const texts = fakeHistory(MESSAGES)
const pictures = texts.map((message) => {
  const asset = { id: `${message.id}/0`, name: 'photo.jpg', mime: 'image/jpeg', bytes: 100_000 }
  return { ...message, body: { kind: 'image', asset } as const }
})

/** Tells of another percent twenty times a second. */
const download = (page: Page, assetId: string) =>
  page.evaluate((assetId) => {
    let percent = 0
    setInterval(() => {
      percent = (percent + 1) % 100
      const state = { status: 'downloading', completedBytes: percent, totalBytes: 100 } as const
      program.chat.thread().change({ downloads: { [assetId]: state } })
    }, 50)
  }, assetId)

/** What a key costs below pictures, one of which is being fetched. */
export default async function media(): Promise<BenchRow[]> {
  const browser = await openBrowser({ measures: true })
  try {
    const [busy, plain] = [
      await browser.open('usual', { account: ACCOUNT }),
      await browser.open('usual', { account: ACCOUNT }),
    ]
    await openChat(busy, pictures, MESSAGES)
    await openChat(plain, texts, MESSAGES)
    await download(busy, `m${MESSAGES - 1}/0`)
    for (const page of [busy, plain]) await page.focus('textarea')
    const press = (page: Page) => (round: number) =>
      timeToPaint(page, { event: 'keydown', selector: 'textarea' }, () =>
        page.keyboard.press('hello '[round % 6]),
      )
    const times = await inTurns(KEYS, [press(busy), press(plain)])
    const measured = 'page: key to paint below 200 pictures during a download, beside 200 texts'
    return [{ measured, noticed: 'typing and sending', ...times, target: 1.5 }]
  } finally {
    await browser.close()
  }
}

import { startServiceNetwork } from '@quorl/dev-network'
import type { Page } from 'playwright-core'
import type { BenchRow } from '../../tools/bench/compare.ts'
import { seat, writeFirst } from './two-people.ts'

const [FEW, MANY] = [50, 2000]
const MIB = 2 ** 20

/** Opens the two chats of the list in turns, each until its messages are drawn. */
const switchChats = (page: Page, times: number): Promise<void> =>
  page.evaluate(async (times) => {
    const nextFrame = () => new Promise(requestAnimationFrame)
    for (let done = 0; done < times; done++) {
      const rows = document.querySelectorAll<HTMLElement>('.conversation-row')
      rows[done % 2].click()
      const { textContent: preview } = rows[done % 2]
      const isDrawn = () => {
        const text = document.querySelector('.message .bubble')?.firstChild?.textContent
        return text && preview?.includes(text)
      }
      while (!isDrawn()) await nextFrame()
    }
  }, times)

/** What is left once both of the page's worlds have told each other what they have let go. */
async function heapOf(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page)
  for (let round = 0; round < 5; round++) {
    await session.send('HeapProfiler.collectGarbage')
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)))
  }
  const { usedSize } = await session.send('Runtime.getHeapUsage')
  await session.detach()
  return usedSize / MIB
}

export default async function chatSwitches(): Promise<BenchRow[]> {
  const closers: (() => unknown)[] = []
  const onEnd = (close: () => unknown) => closers.unshift(close)
  const net = await startServiceNetwork()
  onEnd(net.close)
  const { account, page } = await seat(net, onEnd)
  for (const text of ['first', 'second']) {
    await writeFirst(net, net.phone.createAccount(), account.did, text)
  }
  await page.locator('.conversation-row').nth(1).waitFor()

  await switchChats(page, FEW)
  const floor = await heapOf(page)
  await switchChats(page, MANY - FEW)
  const figure = await heapOf(page)
  for (const close of closers) await close()

  return [
    {
      measured: `the page's memory after ${MANY.toLocaleString('en')} changes of the chat, beside ${FEW}`,
      noticed: 'a window that is open for days',
      figure,
      floor,
      unit: 'MiB',
      target: 1.1,
    },
  ]
}

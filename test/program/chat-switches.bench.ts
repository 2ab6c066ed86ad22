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

async function type(page: Page, keys: number): Promise<void> {
  for (let done = 0; done < keys; done++) {
    await page.keyboard.press(done % 100 === 99 ? 'Control+Backspace' : 'a')
  }
}

/** The parts of the engine's own picture of its memory that are read here. */
interface HeapPicture {
  readonly snapshot: {
    readonly meta: { readonly node_fields: string[]; readonly node_types: [string[]] }
  }
  /** One number for each field of each thing in memory. */
  readonly nodes: number[]
}

/**
 * What is left once both of the page's worlds have told each other what they have let go. Compiled
 * code doesn't count: the engine goes on making it for what runs often, to an end that comes late.
 */
async function heapOf(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page)
  for (let round = 0; round < 5; round++) {
    await session.send('HeapProfiler.collectGarbage')
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)))
  }
  const chunks: string[] = []
  session.on('HeapProfiler.addHeapSnapshotChunk', ({ chunk }) => chunks.push(chunk))
  await session.send('HeapProfiler.takeHeapSnapshot')
  await session.detach()

  const { snapshot, nodes }: HeapPicture = JSON.parse(chunks.join(''))
  const { node_fields: fields, node_types } = snapshot.meta
  const [type, size] = [fields.indexOf('type'), fields.indexOf('self_size')]
  const code = node_types[0].indexOf('code')
  let bytes = 0
  for (let at = 0; at < nodes.length; at += fields.length) {
    if (nodes[at + type] !== code) bytes += nodes[at + size]
  }
  return bytes / MIB
}

export default async function chatSwitches(): Promise<BenchRow[]> {
  const closers: (() => unknown)[] = []
  const onEnd = (close: () => unknown) => closers.unshift(close)
  const net = await startServiceNetwork()
  onEnd(net.close)
  const { account, page, composer } = await seat(net, onEnd)
  for (const text of ['first', 'second']) {
    await writeFirst(net, net.phone.createAccount(), account.did, text)
  }
  await page.locator('.conversation-row').nth(1).waitFor()

  await switchChats(page, FEW)
  const floor = await heapOf(page)
  await switchChats(page, MANY - FEW)
  const figure = await heapOf(page)

  await composer.focus()
  await type(page, FEW)
  const afterFew = await heapOf(page)
  await type(page, MANY - FEW)
  const afterMany = await heapOf(page)
  for (const close of closers) await close()

  const row = { noticed: 'memory', unit: 'MiB', target: 1.1 } as const
  const many = MANY.toLocaleString('en')
  return [
    {
      ...row,
      measured: `the page's memory after ${many} changes of the chat, beside ${FEW}`,
      figure,
      floor,
    },
    {
      ...row,
      measured: `the page's memory after ${many} keys, beside ${FEW}`,
      figure: afterMany,
      floor: afterFew,
    },
  ]
}
